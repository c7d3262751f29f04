/* What browsers can do, from the file that the "browscap" directive names (its handler is in main/services.h). */
#pragma once

int browscap_minit(int type, int module_number);
int browscap_rshutdown(int type, int module_number);
int browscap_mshutdown(int type, int module_number);
