# Without any setting, the computer's zone counts. A setting that names no zone is reported whenever it is needed.
for zone in Europe/Berlin Asia/Shanghai Asia/Kathmandu UTC; do
    TZ=$zone "$QEL" -n -r 'echo date_default_timezone_get(), "\n";'
done
"$QEL" -n -d date.timezone=Moon/Crater -r 'echo date("T"), "\n"; ini_set("date.timezone", "Mars/Canal"); echo date_default_timezone_get(), "\n";' 2>&1
