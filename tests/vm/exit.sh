# exit ends the script wherever it stands: what was on its way is given up, no catch or finally block runs any more, shutdown functions do.
while IFS= read -r code; do
    [ -n "$code" ] || continue
    "$QEL" -n -r "class Ends { function __destruct() { echo 'exits '; exit(4); } }
        function fails() { throw new Exception('lost'); }
        function unfinished() { try { yield 1; } finally { echo 'closing '; exit(4); } }
        register_shutdown_function(function () { echo 'shutdown '; });
        try { $code } catch (Throwable \$e) { echo 'caught'; } finally { echo 'finally'; }" 2>&1
    echo "$?"
done <<'C'
(function () { $ends = new Ends; fails(); })();
(function () { $generator = unfinished(); $generator->current(); fails(); })();
try { var_dump(new Ends, fails()); } finally { echo 'finally'; }
try { $x = [new Ends, fails()]; } catch (Exception $e) { echo 'caught'; } finally { echo 'finally'; }
foreach ([1] as $x) try { $x = [new Ends, fails()]; } finally { echo 'finally'; }
$g = (function () { try { var_dump(new Ends, yield 1); } finally { echo 'finally'; } })(); $g->current(); unset($g); echo 'went on';
C
