/* Where standard input, output and error point in master and workers; the error log; and the relay of what workers write into it. */
#pragma once

struct ruk_child;
struct ruk_event;

int ruk_stdio_init_main();
int ruk_stdio_save_original_stderr();
int ruk_stdio_restore_original_stderr(bool close_copy);
int ruk_stdio_open_error_log(bool reopen);
int ruk_stdio_redirect_stderr_to_error_log();
int ruk_stdio_silence_stderr();
int ruk_stdio_finish_start();

int ruk_stdio_setup_child(struct ruk_pool* pool);
/// Tells the master, through standard error, that an unfinished line ends here.
void ruk_stdio_mark_end_of_request();

// Around the fork of a worker, in this order: prepare, then use in both processes, or discard.
int ruk_stdio_prepare_pipes(ruk_child* child);
int ruk_stdio_parent_use_pipes(ruk_child* child);
int ruk_stdio_discard_pipes(ruk_child* child);
void ruk_stdio_child_use_pipes(ruk_child* child);
