/* The parser of command-line options, which both programs use. It walks the arguments from outside: each call gives one option.

   Short options may share an argument ("-hv"), so the place inside it is kept between calls, until a call names another variable
   for the value: that is somebody else, who starts afresh. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "main/globals.h"

int32_t qel_optidx = -1;

namespace {

enum class fault { colon_in_flags, no_such_option, no_value };

struct place {
    int position; // in the current argument; 0: at its start
    bool in_bundle;
    char** caller;
} at;

int fail(fault what, int argument, int position, char character, bool show)
{
    if (!show) return -2;
    fprintf(stderr, "Error in argument %d, char %d: ", argument, position + 1);
    switch (what) {
    case fault::colon_in_flags: fprintf(stderr, ": in flags\n"); break;
    case fault::no_such_option: fprintf(stderr, "option not found %c\n", character); break;
    case fault::no_value: fprintf(stderr, "no argument for option %c\n", character); break;
    }
    return -2;
}

const qel_option* find_long(const qel_option* options, const char* name, size_t length)
{
    for (; options->character != '-'; options++)
        if (options->name && strlen(options->name) == length && memcmp(options->name, name, length) == 0) return options;
    return nullptr;
}

const qel_option* find_short(const qel_option* options, char character)
{
    for (; options->character != '-'; options++)
        if (options->character == character) return options;
    return nullptr;
}

void next_argument(int* index)
{
    at.position = 0;
    at.in_bundle = false;
    ++*index;
}

} // namespace

int qel_getopt(int argc, char* const* argv, const qel_option* options, char** value, int* index, int show_errors, int)
{
    qel_optidx = -1;
    if (at.caller != value) at = { 0, false, value };
    if (*index >= argc) return -1;
    const int argument = *index;
    char* text = argv[argument];
    const qel_option* option;
    char* rest; // what may be the value, in the same argument

    if (!at.in_bundle && (text[0] != '-' || !text[1])) return -1;
    if (!at.in_bundle && text[1] == '-') {
        char* equals = strchr(text + 2, '=');
        const size_t length = equals ? size_t(equals - text) - 2 : strlen(text + 2);
        option = find_long(options, text + 2, length);
        if (!text[2] || !option) next_argument(index);
        if (!text[2]) return -1; // "--" ends the options
        if (!option) {
            if (show_errors) fprintf(stderr, "Error in argument %d: option not found %.*s\n", argument, int(length) + 2, text);
            return -2;
        }
        rest = equals ? equals + 1 : nullptr;
    } else {
        if (!at.in_bundle) at.position = 1;
        at.in_bundle = true;
        const int position = at.position++;
        const char character = text[position];
        const bool is_last = !text[at.position];
        option = character == ':' ? nullptr : find_short(options, character);
        if (character == ':' || (is_last && (!option || option->argument == QEL_OPTION_FLAG))) next_argument(index);
        if (!option) return fail(character == ':' ? fault::colon_in_flags : fault::no_such_option, argument, position, character, show_errors);
        if (option->argument == QEL_OPTION_FLAG) {
            qel_optidx = int32_t(option - options);
            return option->character;
        }
        rest = is_last ? nullptr : text + at.position + (text[at.position] == '=');
    }

    const int position = at.in_bundle ? at.position - 1 : 0;
    next_argument(index);
    if (option->argument != QEL_OPTION_FLAG && rest)
        *value = rest;
    else if (option->argument == QEL_OPTION_VALUE) {
        if (*index >= argc) return fail(fault::no_value, argument, position, text[position], show_errors);
        *value = argv[(*index)++];
    }
    qel_optidx = int32_t(option - options);
    return option->character;
}

char* qel_option_as_setting(const char* argument)
{
    char* line;
    size_t length;
    FILE* text = open_memstream(&line, &length);
    const char* value = strchr(argument, '=');
    const char first = value ? *++value : '1';
    const bool is_plain = !first || strchr("\"'", first) || (first >= '0' && first <= '9') || ((first | 0x20) >= 'a' && (first | 0x20) <= 'z');
    if (is_plain)
        fprintf(text, "%s%s", argument, value ? "" : "=1");
    else {
        // The configuration syntax would not take it as it is.
        fprintf(text, "%.*s\"", int(value - argument), argument);
        for (const char* c = value; *c; c++) {
            if (*c == '"') fputc('\\', text);
            fputc(*c, text);
            if (*c == '\\' && c[1]) fputc(*++c, text);
        }
        fputc('"', text);
    }
    fputc('\n', text);
    fclose(text);
    return line;
}
