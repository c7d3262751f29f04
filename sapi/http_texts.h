/* Texts of the HTTP protocol: what a status means, and what kind of file an extension stands for. */
#pragma once

#include <string_view>

const char* http_status_text(int code, const char* unknown = "Unknown Status Code");
/// Null for an unknown extension. Upper and lower case are the same.
const char* http_mime_type(std::string_view extension);
