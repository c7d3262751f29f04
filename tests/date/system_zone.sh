# Without any setting, the computer's zone counts. A setting that names no zone is reported whenever it is needed.
for zone in Europe/Berlin Asia/Shanghai Asia/Kathmandu Europe/Berln :Australia/Brisbane /usr/share/zoneinfo/Asia/Dhaka EST5EDT UTC CET-1CEST,M3.5.0,M10.5.0/3; do
    TZ=$zone "$QEL" -n -r 'echo date_default_timezone_get(), "\n";'
done
"$QEL" -n -d date.timezone=Moon/Crater -r 'echo date("T"), "\n"; ini_set("date.timezone", "Mars/Canal"); echo date_default_timezone_get(), "\n";' 2>&1
"$QEL" -n -r 'foreach (["Asia/Tehran", "Europe/London"] as $zone) { putenv("TZ=$zone"); echo date("H:i ", 1625140800); } echo "\n";'
