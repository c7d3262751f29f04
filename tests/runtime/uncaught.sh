# What an exception ends that nobody catches, or an assertion that may not fail, and what is told about it.
cd "$SCRATCH"
run() { "$QEL" -n "$@" 2>&1 | sed "s,$PWD/,,"; echo "status ${PIPESTATUS[0]}"; }
cat > guard.inc <<'END'
<?qel
set_exception_handler(function ($exception) { echo 'refused: ', $exception->getMessage(), "\n"; });
if (getenv('GUARD')) throw new Exception('log in first');
END
echo '<?qel echo "page\n"; missing();' > page.qel
echo '<?qel echo "never\n";' > end.inc
GUARD=1 run -d auto_prepend_file=guard.inc page.qel
run -d auto_prepend_file=guard.inc -d auto_append_file=end.inc page.qel

cat > text.qel <<'END'
<?qel
class Unpaid extends Exception {
    function __toString() { return $GLOBALS['how'] == 'exit' ? exit : missing(); }
}
register_shutdown_function(function () { echo "the end\n"; });
$how = $argv[1];
throw new Unpaid('card refused');
END
for how in failure exit; do run text.qel $how; done
run -r 'throw new ErrorException("nowhere", 0, 1, "", 0);'
run -d assert.exception=0 -d assert.bail=1 -r 'assert(1 > 2); echo "never\n";'
