# LOG_PERROR shows on standard error what goes to the log. Every line is a record.
"$QEL" -r 'openlog("app", LOG_PERROR, LOG_LOCAL0); syslog(LOG_WARNING, "a\nb"); closelog(); openlog("other", LOG_PERROR, LOG_USER); syslog(LOG_INFO, "100%s");' 2>&1
