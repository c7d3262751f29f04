/* Records of comma-separated values, for the functions on files and strings and for file objects. */
#pragma once

#include "main/streams/stream.h"

/* Reads one record into a new array. With a stream, a field in quotes can go on over further lines, and the text is freed; without one it
   stays the caller's. Can run script code. */
VORN_API void qel_fgetcsv(qel_stream* stream, char delimiter, char enclosure, int escape, size_t length, char* text, qval* return_value);
/* Writes one record and a line end. The bytes written, or negative. Runs script code. */
VORN_API ssize_t qel_fputcsv(qel_stream* stream, qval* fields, char delimiter, char enclosure, int escape);

#ifdef __cplusplus
#include <string_view>

namespace csv {

struct format {
    char delimiter = ',', enclosure = '"';
    int escape = '\\'; // -1: none
};

/// Read the arguments that scripts give for these; false after throwing.
bool read_character(std::string_view text, uint32_t argument_number, char* character);
bool read_escape(std::string_view text, uint32_t argument_number, int* escape);

/// qel_fgetcsv with a text that stays the caller's; it ends with a NUL.
void parse(qel_stream* stream, const format& format, const char* text, size_t length, qval* return_value);

} // namespace csv
#endif
