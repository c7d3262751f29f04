# LOG_PERROR shows on standard error what goes to the log. Every line is a record.
"$QEL" -r 'openlog("app", LOG_PERROR, LOG_LOCAL0); syslog(LOG_WARNING, "a\nb"); closelog(); openlog("other", LOG_PERROR, LOG_USER); syslog(LOG_INFO, "100%s");' 2>&1
"$QEL" -n -d log_errors=1 -d error_log=syslog -d display_errors=0 -r 'openlog("app", LOG_PERROR, LOG_USER); trigger_error("an error"); error_log("a line");' 2>&1
# A script's own messages: as they are at the end of a file, behind the time in the log, and where errors show.
cd "$SCRATCH"
"$QEL" -n -d error_log=log -r '
    echo json_encode([error_log("one, ", 3, "mine"), error_log("two\n", 3, "mine"), @error_log("lost", 3, "none/mine"), error_log("logged"), error_log("seen", 4)]), "\n";' 2>&1
echo "file: $(cat mine)"
sed 's/^\[[^]]*\]/log: [time]/' log
