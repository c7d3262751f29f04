# The reference holds everything that the programs have, as they have it, and nothing else. What differs is named with its place, what is missing with
# one where it may belong.
export PYTHONPATH=$PWD/../ruk PYTHONDONTWRITEBYTECODE=1
here=$PWD
cp inventory.part "$SCRATCH/inventory.qel"
cd "$SCRATCH"
"$QEL" -n inventory.qel > qel.json
: > log
"$QEL" -n -S 127.0.0.2:0 inventory.qel > log 2>&1 &
until address=$(sed -n 's/.*(http:..\(.*\)) started/\1/p' log); [ "$address" ]; do sleep 0.05; done
"$QEL" -n -r "copy('http://$address/', 'server.json');"
kill $!; wait $!
timeout 280 python3 > qel-ruk.json -c "
from fastcgi import Manager
with Manager('pm = static\npm.max_children = 1') as manager:
    print(manager.request('inventory.qel')[0].split('\r\n\r\n', 1)[1])"
"$QEL" -n "$here/reference.part" "$here/../../docs/reference"
