# A browser's own name wins, else the pattern with the most literal characters, wherever it stands; a browser inherits from its parents, even when they lead in a circle.
cat > "$SCRATCH/browsers.ini" <<'END'
[Default Browser Capability Settings]
Browser = Default
Frames = off

[Base]
parent = "Circle"
Platform = unknown
JavaScript = yes
[Circle]
parent = "Base"
Circle = On

[Mozilla/5.0 (*Linux*)*]
parent = "Base"
Browser = Some
[Mozilla/5.0 (*Linux*) Fire+Fox/12?.0*]
parent = "Base"
Browser = "Fire Fox"
Platform = Linux
Cookies = TRUE
Frames = None
[Mozilla/5.0 (*Linux*) Fire+Fox/1?3.0*]
Browser = Later
[Exact Agent*]
Browser = Longer
[Exact Agent]
Browser = Exact
END
printf '[%070000d]\nBrowser = Too long\n' 0 >> "$SCRATCH/browsers.ini"
cat > "$SCRATCH/ask.qel" <<'END'
<?qel
foreach (['Mozilla/5.0 (X11; Linux x86_64) Fire+Fox/123.0', 'mozilla/5.0 (LINUX)', 'exact agent', 'Wget', ''] as $agent)
    echo "$agent: ", implode(', ', array_map(fn($key, $value) => "$key=$value", array_keys($found = get_browser($agent, true)), $found)), "\n";
var_dump(get_browser('exact agent'), get_browser());
$agent = &$_SERVER['HTTP_USER_AGENT'];
$agent = 'Exact Agent';
echo get_browser()->browser, "\n";
END
"$QEL" -n -d browscap="$SCRATCH/browsers.ini" "$SCRATCH/ask.qel" 2>&1 | sed "s#$SCRATCH#SCRATCH#"
"$QEL" -n -r 'var_dump(get_browser("x"));' 2>&1
ASAN_OPTIONS=detect_leaks=0 "$QEL" -n -d browscap=/nowhere/browsers.ini -r 'echo "runs";' 2>&1
