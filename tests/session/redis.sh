# examples/redis_sessions.qel: requests that come together, one that is killed, ids that nobody has given out, Redis away.
command -v redis-server > /dev/null || { echo 'redis-server is missing'; exit 77; }
export EXAMPLE=$PWD/../../examples/redis_sessions.qel REDIS=unix://$SCRATCH/redis REDIS_PASSWORD='a secret'
cd "$SCRATCH"
redis-server --port 0 --unixsocket "$SCRATCH/redis" --requirepass "$REDIS_PASSWORD" --save '' > log &
until [ -S redis ]; do sleep 0.05; done
request() { "$QEL" -n -d session.use_strict_mode="${2:-0}" -r "require getenv('EXAMPLE'); session_id('visitor'); session_start(); $1"; }
for strict in 0 1 1 1 1 1 1 1; do # the others come while the first is at work and has stored nothing yet
    request '$n = $_SESSION["n"] ?? 0; touch("begun"); usleep(50000); $_SESSION["n"] = $n + 1;' $strict & requests+=($!)
    until [ -e begun ]; do sleep 0.01; done
done
wait "${requests[@]}"
request 'exec("kill -9 " . getmypid());' 2> /dev/null
request 'session_regenerate_id(true); echo "after eight and a killed one: ", json_encode($_SESSION), "\n";'
request 'echo "an old id: ", session_id() === "visitor" ? "taken" : "replaced", json_encode($_SESSION), "\n";' 1
kill %1; wait %1
request '' | grep -o 'No connection to Redis'
