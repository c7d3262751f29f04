# The mail program is a script that keeps what it is given.
cat > "$SCRATCH/mailer" <<'END'
#!/bin/sh
{ echo "[$*]"; cat; } > "${0%/*}/sent"
exit $(cat "${0%/*}/status" 2>/dev/null || echo 0)
END
chmod +x "$SCRATCH/mailer"
run() { "$QEL" -n -d sendmail_path="$SCRATCH/mailer -t" "$@" 2>&1; }

cat > "$SCRATCH/good.qel" <<'END'
<?qel
function try_mail(...$arguments) {
    try { var_dump(mail(...$arguments)); } catch (Error $error) { echo get_class($error), ': ', $error->getMessage(), "\n"; }
    echo str_replace("\r", '\r', (string)@file_get_contents($_SERVER['SCRATCH'] . '/sent')), "\n";
    @unlink($_SERVER['SCRATCH'] . '/sent');
}
try_mail("you@example.org\nBcc: all@example.org", "Hi\tthere\n", "Text\n.", "From: me\r\nX-Tag: 1\r\n");
try_mail("a@example.org,\r\n b@example.org", '', 'x', ['From' => 'me', 'X-Tag' => ['1', "2\r\n folded"]], '-f me;reboot');
foreach (["Multiple: 1\n\nBody", " begins: badly", ": no name", "a\0b"] as $headers) try_mail('you', 's', 'm', $headers);
foreach ([['To' => 'x'], ['SUBJECT' => 'x'], ['x'], ['Cc' => ['a', 'b']], ['From' => 1.5], ['X' => ['k' => 'v']], ['X' => [1]], ['X y' => 'v'],
    ['X' => "a\r\nBcc: b"], ['X' => "a\nBcc: b"], ['X' => "a\r"]] as $headers) try_mail('you', 's', 'm', $headers);
END
SCRATCH=$SCRATCH run "$SCRATCH/good.qel" | sed "s#$SCRATCH#SCRATCH#g"

echo "--- status"
for status in 0 1 75; do
    echo $status > "$SCRATCH/status"
    run -r 'var_dump(mail("you", "s", "m"));'
done
rm "$SCRATCH/status"
run -d sendmail_path= -r 'var_dump(mail("you", "s", "m"));'

echo "--- forced parameters, origin, log"
run -d mail.force_extra_parameters='-f <root>' -d mail.add_x_header=1 -d mail.log="$SCRATCH/log" -d date.timezone=UTC \
    -r 'var_dump(mail("you", "s", "m", "From: me\r\nX: y", "-f other"));'
sed 's/:[0-9]*:Command/:UID:Command/; s/: [0-9]*:/: UID:/; s/\r$//' "$SCRATCH/sent"
sed 's/^\[..-...-.... ..:..:.. UTC\]/[TIME]/' "$SCRATCH/log"
run -r 'var_dump(error_log("Something is wrong", 1, "admin@example.org"));'
tr -d '\r' < "$SCRATCH/sent"
run -r 'var_dump(error_log("To nobody", 1));'

echo "--- code that the script's environment names"
printf '#!/bin/sh\necho "$LD_LIBRARY_PATH $MAIL_CONFIG" > "${0%%/*}/sent"\n' > "$SCRATCH/mailer"
LD_LIBRARY_PATH=/before run -r '
    foreach (["LD_LIBRARY_PATH", "MAIL_CONFIG"] as $name) putenv("$name=/script");
    var_dump(mail("you", "s", "m"), getenv("LD_LIBRARY_PATH"), getenv("MAIL_CONFIG"));'
cat "$SCRATCH/sent"
