# The master: replacing workers, relaying what they write, slow requests, reloading, pools without workers, daemons.
export PYTHONPATH=$PWD PYTHONDONTWRITEBYTECODE=1 GIVEN=x
cd "$SCRATCH" && exec timeout 280 python3 - <<'EOF'
import ctypes
import fcntl
import os
import re
import signal
import subprocess
import time
from fastcgi import *

here = os.getcwd()
write('pid.qel', '<?qel echo getmypid();')
write('says.qel', '''<?qel
$errors = fopen('qel://stderr', 'w');
fwrite($errors, "a line\\nno \\0 newline");
''')
write('long.qel', '<?qel fwrite(fopen("qel://stderr", "w"), str_repeat("0123456789", 100));')
os.mkfifo('news')
write('slow.qel', '''<?qel
function wait($file) {
    echo file_get_contents($file);
}
function outer() {
    wait('news');
}
outer();
''')
write('waits.qel', '''<?qel
$file = fopen('lock', 'c');
touch('waits');
$start = microtime(true);
usleep(600000);
echo microtime(true) - $start >= 0.6 ? 'slept, ' : 'woke up, ';
$read = stream_socket_pair(STREAM_PF_UNIX, STREAM_SOCK_STREAM, 0);
$none = null;
echo stream_select($read, $none, $none, 1), ' ready, ';
var_dump(flock($file, LOCK_EX));
''')
write('slow_requests.qel', '<?qel echo ruk_get_status()["slow-requests"];')
write('forever.qel', '<?qel if ($_FILES) copy($_FILES["f"]["tmp_name"], "received"); for (;;);')
write('environment.qel', '<?qel $all = getenv(); ksort($all); unset($all["USER"], $all["HOME"]); echo json_encode($all);')


def pid(manager):
    return int(manager.request('pid.qel')[0].split()[-1])


def answers(manager):
    """Whoever is cut off by a reload gets nothing."""
    try:
        return pid(manager) > 0
    except (OSError, IndexError):
        return False


def workers(manager):
    return subprocess.run(['pgrep', '-P', str(manager.process.pid)], capture_output=True, text=True).stdout.split()


def log(pattern, name='error.log'):
    """The lines of the log that match, without what differs from run to run."""
    lines = [re.sub(r'^\[.*?\] ', '', line) for line in open(name).read().splitlines() if re.search(pattern, line)]
    return [re.sub(r'child \(?\d+\)?', 'child N', re.sub(r'\d+\.\d{6}', 'T', line)).replace(here, '').replace('\0', '<0>') for line in lines]


one = 'pm = static\npm.max_children = 1\n'
with Manager(one + f'''catch_workers_output = yes
slowlog = {here}/slow.log
request_slowlog_timeout = 1
env[GIVEN] = $GIVEN
[global]
log_limit = 512
pid = {here}/pid''') as manager:
    first = pid(manager)
    print('away from the terminal:', os.getsid(first) == first)
    os.kill(first, signal.SIGKILL)
    until(lambda: str(first) not in workers(manager))
    print('replaced:', pid(manager) != first)
    manager.request('says.qel')
    manager.request('long.qel')
    slow = manager.ask('slow.qel')
    until(lambda: 'outer()' in open('slow.log').read())
    write('news', 'written down')
    print('slow:', slow.answer()[0].split('\r\n\r\n')[1])
    slow = manager.ask('forever.qel')
    until(lambda: 'forever.qel' in open('slow.log').read())
    os.kill(int(workers(manager)[0]), signal.SIGTERM)
    print('slow requests:', manager.request('slow_requests.qel')[0].split()[-1])
    print('environment:', manager.request('environment.qel')[0].split('\r\n\r\n')[1])

    os.rename('error.log', 'old.log')
    os.kill(manager.process.pid, signal.SIGUSR1)
    print('log opened again:', until(lambda: os.path.exists('error.log') and log('re-opened')))
    before = pid(manager)
    write('ruk.conf', open('ruk.conf').read().replace('pm = static', 'pm = static\nlisten.mode = 0606'))
    os.kill(manager.process.pid, signal.SIGUSR2)
    print('reloaded:', until(lambda: log('ready to handle')), pid(manager) != before, open('pid').read() == str(manager.process.pid))
    print('rights of the socket:', oct(os.stat('pool.sock').st_mode & 0o777))
    print(*log('using inherited'), sep='\n')
    for pause in [0.005, 0.03]:
        os.kill(manager.process.pid, signal.SIGHUP)
        time.sleep(pause)
        os.kill(manager.process.pid, signal.SIGHUP)
        time.sleep(0.5)
    print('reloaded while it reloads:', until(lambda: answers(manager)))
    os.unlink('pool.sock')
    os.kill(manager.process.pid, signal.SIGUSR2)
    print('reloaded after its socket was removed:', until(lambda: answers(manager)))

    other = subprocess.run([os.environ['QEL_RUK'], '-n', '-D', '-R', '-y', 'ruk.conf'], stderr=subprocess.PIPE, text=True)
    print('second master:', other.returncode, *re.findall('Another.*', other.stderr.replace(here, '')))
print('ended:', manager.process.returncode, os.path.exists('pid'), os.path.exists('pool.sock'))
print(*log(r'child(?!.*\d{50})', 'old.log'), sep='\n')
wrapped = [line for line in open('old.log') if re.search(r'\d{50}', line)]
print('wrapped:', ''.join(re.search('"(.*)"', line)[1] for line in wrapped) == '0123456789' * 100, len(wrapped), max(map(len, wrapped)))
print(re.sub('0x[0-9a-f]{16}', 'FRAME', re.sub(r'\[\d.*pid \d+', 'TIME', open('slow.log').read())).replace(here, ''))

os.mkdir('uploads')
with Manager(one + f'request_terminate_timeout = 1\nqel_admin_value[upload_tmp_dir] = {here}/uploads') as manager:
    form = b'--x\r\nContent-Disposition: form-data; name="f"; filename="a"\r\n\r\nprivate\r\n--x--\r\n'
    manager.ask('forever.qel', form, CONTENT_TYPE='multipart/form-data; boundary=x').answer()
    manager.ask('forever.qel', b'x' * 20000, CONTENT_TYPE='application/json').answer()
    until(lambda: len(log('signal 15')) == 2)
    print(*log('terminating|signal 15'), open('received').read(), os.listdir('uploads'), sep='\n')

# Nobody can bury a worker while it is traced, as if not even SIGKILL had ended it.
with Manager(one + 'process.dumpable = yes') as manager:
    stuck = pid(manager)
    ctypes.CDLL(None).ptrace(0x4206, stuck, None, None)  # PTRACE_SEIZE
    os.kill(manager.process.pid, signal.SIGUSR2)
    until(lambda: ') Z ' in open(f'/proc/{stuck}/stat').read())
    print('reloaded without it:', pid(manager) != stuck)
    os.waitpid(stuck, 0)
    until(lambda: log('unknown'))
    print(*log('unknown'), sep='\n')

# Workers that are asked to leave while somebody waits, and one that only waits for its web server.
with Manager(one + 'access.log = access.log\nprefix = ' + here + '\n[global]\nprocess_control_timeout = 200') as manager:
    parameters = dict(REQUEST_METHOD='GET', SCRIPT_FILENAME=f'{here}/waits.qel')
    kept = Connection(manager.address)
    with open('lock', 'w') as lock:
        fcntl.flock(lock, fcntl.LOCK_EX)
        kept.send(begin(keep=True), record(PARAMS, pairs(parameters)), record(PARAMS), record(STDIN))
        until(lambda: os.path.exists('waits'))
        for _ in range(4):  # while it sleeps, waits for sockets and for the lock
            time.sleep(0.5)
            os.kill(manager.process.pid, signal.SIGUSR1)
        time.sleep(0.2)
    print('waits:', kept.answer()[0].split('\r\n\r\n')[1].strip())
    kept = Connection(manager.address)
    kept.request(dict(parameters, SCRIPT_FILENAME=f'{here}/pid.qel'), keep=True)
    print('another visitor has a turn:', pid(manager) > 0)
    kept = Connection(manager.address)
    kept.request(dict(parameters, SCRIPT_FILENAME=f'{here}/pid.qel'), keep=True)
    started = time.time()
    os.kill(manager.process.pid, signal.SIGQUIT)
    manager.process.wait()
    print('kept connection left alone:', time.time() - started < 100)

write('precious', 'data')
write('file.conf', open('ruk.conf').read().replace(f'{here}/pool.sock', f'{here}/precious'))
print('listen at a file:', subprocess.run([os.environ['QEL_RUK'], '-n', '-F', '-R', '-y', 'file.conf'], stderr=subprocess.DEVNULL).returncode, open('precious').read())

with Manager(one + f'[global]\nprocess_control_timeout = 200\npid = {here}/pid', tcp=True) as manager:
    until(lambda: os.path.exists('pid'))
    write('pid', f'{manager.process.pid}\n')  # as a shell does that has started it
    os.remove('waits')
    with open('lock', 'w') as lock:
        fcntl.flock(lock, fcntl.LOCK_EX)
        at_work = manager.ask('waits.qel')
        until(lambda: os.path.exists('waits'))
        os.kill(manager.process.pid, signal.SIGQUIT)
        print('its port refuses others while it finishes:', until(lambda: not manager.listens()), end=' ')
    print(at_work.answer()[0].split()[-1])
print('its PID file is gone:', not os.path.exists('pid'))

# A folder of scripts as the root, without files of time zones. Only root can ask for it.
write('jail/time.qel', '<?qel echo date("H", 0); date_default_timezone_set("UTC"); echo date(" e H", 0);')
with Manager(one + f'qel_value[date.timezone] = Europe/Paris\nchroot = {here}/jail') as manager:
    script = '/time.qel' if os.getuid() == 0 else f'{here}/jail/time.qel'
    print('jail:', manager.request('time.qel', SCRIPT_FILENAME=script)[0].split('\r\n\r\n')[1])

# The ways to wait for events; only the best one can start workers on demand.
with Manager('pm = ondemand\npm.max_children = 2\npm.process_idle_timeout = 1') as manager:
    until(lambda: workers(manager))
    until(lambda: not workers(manager))
    print('on demand:', pid(manager) > 0, len(workers(manager)) < 2, until(lambda: not workers(manager)), pid(manager) > 0)
    until(lambda: not workers(manager))
    os.kill(manager.process.pid, signal.SIGSTOP)  # so that both are there when it looks
    together = [Connection(manager.address) for _ in range(2)]
    for connection in together:
        connection.send(begin())
    os.kill(manager.process.pid, signal.SIGCONT)
    print('two at once:', until(lambda: len(workers(manager)) == 2), log('max_children'))
for mechanism in ['poll', 'select']:
    with Manager(f'''pm = dynamic
pm.max_children = 3
pm.min_spare_servers = 2
pm.max_spare_servers = 2
pm.start_servers = 2
catch_workers_output = yes
[global]
events.mechanism = {mechanism}''') as manager:
        busy = Connection(manager.address)
        busy.send(begin())
        more = until(lambda: len(workers(manager)) == 3)
        busy.socket.close()
        print(f'{mechanism}:', more, until(lambda: len(workers(manager)) == 2))
with Manager('pm = dynamic\npm.max_children = 2\npm.min_spare_servers = 1\npm.max_spare_servers = 2\npm.start_servers = 1') as manager:
    busy = [Connection(manager.address) for _ in range(2)]
    for connection in busy:
        connection.send(begin())
    print('all busy:', until(lambda: log('max_children')), *log('max_children'))

write('daemon.conf', open('ruk.conf').read().replace('daemonize = no', f'pid = {here}/pid').replace('select', 'epoll'))
with open('lock') as lock:
    fcntl.flock(lock, fcntl.LOCK_EX)
    done = subprocess.run([os.environ['QEL_RUK'], '-n', '-D', '-R', '-y', 'daemon.conf'], stderr=subprocess.PIPE, pass_fds=[lock.fileno()])
with open('lock') as lock:
    fcntl.flock(lock, fcntl.LOCK_EX | fcntl.LOCK_NB)  # which the daemon has not kept
print('daemon:', done.returncode, pid(manager) > 0)
os.kill(int(open('pid').read()), signal.SIGKILL)
until(lambda: not manager.listens())
done = subprocess.run([os.environ['QEL_RUK'], '-n', '-d', 'extension=missing', '-D', '-R', '-y', 'daemon.conf'], capture_output=True, text=True)
print('after it was killed:', done.returncode, pid(manager) > 0, *re.findall('Unable to load', done.stdout))
os.kill(int(open('pid').read()), signal.SIGQUIT)
print('finished:', until(lambda: not os.path.exists('pid')))
EOF
