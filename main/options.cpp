#include "main/options.h"

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "Vorn/base/characters.h"

namespace {

enum class fault { colon_in_flags, no_such_option, no_value };

int fail(const qel_option_scan* scan, fault what, int argument, int position, char character)
{
    if (!scan->shows_errors) return -2;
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

void next_argument(qel_option_scan* scan)
{
    scan->position = 0;
    scan->index++;
}

} // namespace

int qel_getopt(qel_option_scan* scan)
{
    scan->option = nullptr;
    scan->value = nullptr;
    if (!scan->index) scan->index = 1;
    if (scan->index >= scan->argc) return -1;
    const int argument = scan->index;
    char* text = scan->argv[argument];
    const qel_option* option;
    char* rest; // what may be the value, in the same argument
    int position = 0;

    if (!scan->position && (text[0] != '-' || !text[1])) return -1;
    if (!scan->position && text[1] == '-') {
        char* equals = strchr(text + 2, '=');
        const size_t length = equals ? size_t(equals - text) - 2 : strlen(text + 2);
        option = find_long(scan->options, text + 2, length);
        if (!text[2] || !option) next_argument(scan);
        if (!text[2]) return -1; // "--" ends the options
        if (!option) {
            if (scan->shows_errors) fprintf(stderr, "Error in argument %d: option not found %.*s\n", argument, int(length) + 2, text);
            return -2;
        }
        rest = equals ? equals + 1 : nullptr;
    } else {
        position = scan->position ? scan->position : 1;
        scan->position = position + 1;
        const char character = text[position];
        const bool is_last = !text[scan->position];
        option = character == ':' ? nullptr : find_short(scan->options, character);
        if (character == ':' || (is_last && (!option || option->argument == QEL_OPTION_FLAG))) next_argument(scan);
        if (!option) return fail(scan, character == ':' ? fault::colon_in_flags : fault::no_such_option, argument, position, character);
        if (option->argument == QEL_OPTION_FLAG) {
            scan->option = option;
            return option->character;
        }
        rest = is_last ? nullptr : text + scan->position + (text[scan->position] == '=');
    }

    next_argument(scan);
    if (option->argument != QEL_OPTION_FLAG && rest)
        scan->value = rest;
    else if (option->argument == QEL_OPTION_VALUE) {
        if (scan->index >= scan->argc) return fail(scan, fault::no_value, argument, position, text[position]);
        scan->value = scan->argv[scan->index++];
    }
    scan->option = option;
    return option->character;
}

char* qel_option_as_setting(const char* argument)
{
    char* line;
    size_t length;
    FILE* text = open_memstream(&line, &length);
    const char* value = strchr(argument, '=');
    const char first = value ? *++value : '1';
    const bool is_plain = !first || strchr("\"'", first) || ascii::is_alphanumeric(first);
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
