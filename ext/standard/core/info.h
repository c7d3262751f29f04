/* The information page, and the printers with which modules write their sections of it: HTML, or plain text when the front end asks. */
#pragma once

#include "Vorn/api/module.h"
#include "main/services.h"

/* Sections of the page. */
enum {
    INFO_GENERAL = 1,
    INFO_CONFIGURATION = 4,
    INFO_MODULES = 8,
    INFO_ENVIRONMENT = 16,
    INFO_VARIABLES = 32,
    INFO_LICENSE = 64,
};
enum {
    CREDITS_GROUP = 1,
    CREDITS_GENERAL = 2,
    CREDITS_SAPI = 4,
    CREDITS_MODULES = 8,
    CREDITS_DOCS = 16,
    CREDITS_FULLPAGE = 32,
    CREDITS_QA = 64,
    CREDITS_WEB = 128,
    CREDITS_ALL = -1,
};

/* Tables, rows and headers are in main/services.h. Headers are printed as they are, cells of rows are escaped. */
VORN_API void qel_info_print_table_row_ex(int count, const char* value_class, ...);
VORN_API void qel_info_print_table_colspan_header(int columns, const char* text);
VORN_API void qel_info_print_box_start(int heading);
VORN_API void qel_info_print_box_end(void);
VORN_API void qel_info_print_hr(void);
VORN_API void qel_info_print_style(void);
VORN_API void qel_info_print_css(void);
VORN_API void qel_print_info_htmlhead(void);
VORN_API vorn_string* qel_info_html_esc(const char* text);
/* 's' system, 'n' host, 'r' release, 'v' version, 'm' machine; anything else: all five. */
VORN_API vorn_string* qel_get_uname(char mode);

extern const char qel_build_date[]; /* and time */

VORN_API void qel_print_credits(int sections);
VORN_API void qel_print_packaging_credits(int sections, int on_info_page);

int info_minit(int type, int module_number);
