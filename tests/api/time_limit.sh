# The limit counts CPU time, cannot be caught, and leaves the shutdown functions their turn. What ignores it is killed by the hard limit.
run() {
    (ulimit -t 100; "$QEL" -n "$@" 2>&1)
    echo " status $?"
}
run -r 'register_shutdown_function(function () { echo error_get_last()["type"], " afterwards"; });
set_time_limit(1);
usleep(1100000);
echo "slept\n";
try { array_map(function () { while (true); }, [1]); } catch (Throwable $error) { echo "caught"; } finally { echo "finally"; }'
run -d max_execution_time=1 -d hard_timeout=1 -r 'similar_text(str_repeat("a", 300000), str_repeat("b", 300000));'
for endless in 'iterator_count($endless)' '(new LimitIterator($endless, 1 << 60))->rewind()' 'iterator_count(new DatePeriod(new DateTime("@0"), new DateInterval("PT1S"), new DateTime("@999999999999")))'; do
    run -d max_execution_time=1 -r 'register_shutdown_function(fn() => print "afterwards"); $endless = new InfiniteIterator(new ArrayIterator([1])); '"$endless;"
done
