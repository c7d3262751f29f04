/* Process titles, and the private copies of arguments and environment that make room for them.

   The kernel lets process listings read the memory that holds the argument words and, right behind them, the environment. A title is
   written over it, so everything the program goes on using is copied first. When the strings do not lie end to end, nothing is touched
   and there are no titles. */
#include <initializer_list>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "sapi/cli/cli.h"

namespace {

struct {
    char** words; // the process's own vector; null: no titles
    char* area;
    size_t size;
    int length; // of the title set
    char** environment;
    char** environment_strings; // putenv() replaces entries of `environment`: these are ours to free
    char* arguments; // from the second word on
    char* arguments_end;
} title;

/// The end of strings that lie one behind the other from `start` on, or null.
char* end_of_strings(char** strings, char* start)
{
    for (; start && *strings; strings++) start = *strings == start ? start + strlen(start) + 1 : nullptr;
    return start;
}

/// The vector with its null at the end, and with copies of its strings if wanted. Null without memory.
char** copy_vector(char** strings, bool with_strings)
{
    size_t count = 0;
    while (strings[count]) count++;
    char** copy = static_cast<char**>(calloc(count + 1, sizeof(char*)));
    for (size_t i = 0; copy && i < count; i++)
        if (!(copy[i] = with_strings ? strdup(strings[i]) : strings[i])) return nullptr;
    return copy;
}

} // namespace

char** proc_title_save_args(int count, char** words)
{
    title = {};
    if (count < 1) return words;
    title.arguments = words[0] + strlen(words[0]) + 1;
    title.arguments_end = end_of_strings(words, words[0]);
    char* end = end_of_strings(environ, title.arguments_end);
    char** copy = end ? copy_vector(words, true) : nullptr;
    char** environment = copy ? copy_vector(environ, true) : nullptr;
    char** strings = environment ? copy_vector(environment, false) : nullptr;
    if (!strings) return words;
    title.words = words;
    title.area = words[0];
    title.size = size_t(end - words[0]);
    title.environment_strings = strings;
    title.environment = environ = environment;
    for (int i = 1; i < count; i++) words[i] = end - 1;
    return copy;
}

void proc_title_release_args(char** words)
{
    if (!title.words) return;
    static char* no_environment[] = { nullptr };
    environ = no_environment;
    for (char** strings : { title.environment_strings, words }) {
        for (char** string = strings; *string; string++) free(*string);
        free(strings);
    }
    free(title.environment);
    title = {};
}

void proc_title_hide_args()
{
    if (title.arguments_end) memset(title.arguments, 0, size_t(title.arguments_end - title.arguments));
}

int proc_title_is_available()
{
    if (!title.words) return PROC_TITLE_NOT_INITIALIZED;
    return title.area ? PROC_TITLE_OK : PROC_TITLE_NOT_CONTIGUOUS;
}

int proc_title_set(const char* text)
{
    if (int failure = proc_title_is_available()) return failure;
    title.length = int(strnlen(text, title.size - 1));
    memcpy(title.area, text, size_t(title.length));
    memset(title.area + title.length, 0, title.size - size_t(title.length));
    return PROC_TITLE_OK;
}

int proc_title_get(size_t* length, const char** text)
{
    if (int failure = proc_title_is_available()) return failure;
    *length = size_t(title.length);
    *text = title.length ? title.area : "";
    return PROC_TITLE_OK;
}
