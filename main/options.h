/* The options of a command line, read one at a time. Both programs go through theirs this way, and getopt() through a script's. */
#pragma once

#include "Vorn/base/value.h"

typedef struct qel_option {
    int32_t character; /* '-' ends the table */
    int32_t argument; /* QEL_OPTION_… */
    const char* name; /* of the long form */
} qel_option;
enum { QEL_OPTION_FLAG = 0, QEL_OPTION_VALUE = 1, QEL_OPTION_OPTIONAL_VALUE = 2 };

/* A way through the arguments. It begins with the first group set, and the rest 0. */
typedef struct qel_option_scan {
    int argc;
    char* const* argv; /* the first one is the program's name */
    const qel_option* options;
    uint8_t shows_errors;

    const qel_option* option; /* the last one found, or null */
    char* value; /* its value, or null */
    int index; /* of the argument after it */
    int position; /* short options may share an argument ("-hv"): the next one's place in it, or 0 */
} qel_option_scan;

/* The next option's character; -1 at the end, -2 for an error. */
VORN_API int qel_getopt(qel_option_scan* scan);
/* The value of -d, "name" or "name=value", as a line of configuration, which the caller frees. */
VORN_API char* qel_option_as_setting(const char* argument);
