/* Adds variables to the links and forms of the page that a script prints: one set for the session's id, one for the script's own
   (qel_url_scanner_add_var and qel_url_scanner_reset_vars are in main/services.h). With `encode`, names and values are encoded for their
   place; else they go in as they are. */
#pragma once

#include "Vorn/api/module.h"
#include "main/services.h"

VORN_API int qel_url_scanner_add_session_var(const char* name, size_t name_length, const char* value, size_t value_length, int encode);
VORN_API int qel_url_scanner_reset_session_vars(void);
/* Remove one; -1 when it is not there. */
VORN_API int qel_url_scanner_reset_var(vorn_string* name, int encode);
VORN_API int qel_url_scanner_reset_session_var(vorn_string* name, int encode);
/* A single URL with one more variable, in request memory. The length may be null. */
VORN_API char* qel_url_scanner_adapt_single_url(
    const char* url, size_t url_length, const char* name, const char* value, size_t* new_length, int encode);

int url_rewriter_minit(int type, int module_number);
int url_rewriter_rinit(int type, int module_number);
int url_rewriter_rshutdown(int type, int module_number);
