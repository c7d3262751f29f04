# A pool's user is no friend: what he puts into his folders, sends to his pool or writes into the shared memory gives him no rights.
grep -q 'CapEff.*[89a-f]....$' /proc/self/status || { echo 'which needs root with CAP_SYS_PTRACE'; exit 77; }
export PYTHONPATH=$PWD PYTHONDONTWRITEBYTECODE=1
cd "$SCRATCH" && chmod 755 . && exec timeout 280 python3 - <<'EOF'
import ctypes
import os
import re
import subprocess
from fastcgi import *

here, user = os.getcwd(), 12345


def workers(manager):
    return subprocess.run(['pgrep', '-P', str(manager.process.pid)], capture_output=True, text=True).stdout.split()


def body(answer):
    return answer[0].split('\r\n\r\n')[-1].split('\0')[0]


pool = f'user = {user}\ngroup = {user}\nlisten.owner = {user}\npm = static\npm.max_children = 2\n'
write('jail/etc/group', f'root:x:0:{user}\n')
write('jail/hello.qel', '<?qel echo "hello";')
os.mkdir('log')
os.chmod('log', 0o775)  # like /var/log on some systems
os.mkdir('disk')
os.symlink(f'{here}/disk', 'log/shop')
with Manager(pool + f'chroot = {here}/jail\naccess.log = {here}/log/shop/access.log\naccess.format = %r') as manager:
    print('jail:', body(manager.request('', SCRIPT_FILENAME='/hello.qel', SCRIPT_NAME='/hello.qel')))
    print('log on another disk:', open('disk/access.log').read().strip())
    os.chmod('.', 0o1777)  # like /tmp
    print('a second master:', subprocess.run([os.environ['QEL_RUK'], '-n', '-D', '-y', 'ruk.conf'], stderr=subprocess.DEVNULL).returncode)
    os.chmod('.', 0o755)
    print(*re.findall('(?:Uid|Groups):.*', open(f'/proc/{workers(manager)[0]}/status').read()), sep='\n')

write('container.conf', '[global]\nerror_log = /proc/self/fd/2\n[www]\nuser = 0\nlisten = 9000\npm = static\npm.max_children = 1\n')
subprocess.run(['install', os.environ['QEL_RUK'], '.'])  # the user may not enter the folder that it lies in when that is /root
test = 'unshare -r true && root="unshare -r"; $root ./qel-ruk -n -t -R -y container.conf 2>&1 | grep -om1 "test is.*"'
print('root in a container:', subprocess.run(test, shell=True, user=user, capture_output=True, text=True).stdout.strip())

write('precious', '')
write('site/slow\n* * * * *.qel', '<?qel sleep(1000);')
write('site/logs/slow.log', '')
os.symlink(f'{here}/precious', 'site/slow.log')
os.symlink(f'{here}/precious', 'site/backup')  # root's own link
os.symlink('logs', 'site/current')
os.symlink('current', 'site/latest')  # root's, too
reader = subprocess.Popen(['sleep', '1000'], stdin=open('precious'), user=user)
os.symlink(f'/proc/{reader.pid}/fd/0', 'site/open.log')
for name in ['site', 'site/logs', 'site/slow.log', 'site/open.log', 'site/current']:
    os.chown(name, user, user, follow_symlinks=False)
for log, told in {
    'slow.log': ('error.log', 'unable to open slowlog'),
    'open.log': ('error.log', f'unable to open slowlog ({here}/site/open.log)'),
    'backup': ('error.log', f'unable to open slowlog ({here}/site/backup)'),
    'latest/slow.log': ('site/logs/slow.log', 'sleep'),
}.items():
    os.rename(f'site/{log}', 'site/link')
    with Manager(pool + f'request_slowlog_timeout = 1\nslowlog = {here}/site/{log}') as manager:
        os.rename('site/link', f'site/{log}')
        slow = manager.ask('site/slow\n* * * * *.qel')
        until(lambda: told[1] in open(told[0]).read())
reader.kill()
print('precious:', open('precious').read())
print('slow log:', re.sub(r'pid \d+|\[[^]]*\]', '[]', open('site/logs/slow.log').read()).replace(here, ''))

# A user who spoils what his pools need keeps no other pool from starting, and leaves no jail by a link.
write('site/taken/x', '')
write('mounted/pool.sock/x', '')  # in the way even where nothing can be mounted
os.mkdir('shared')
os.chmod('shared', 0o1777)
os.rename('site/backup', 'shared/log')
taken = socket.create_server('shared/taken', family=socket.AF_UNIX)
os.chown('shared/taken', user + 1, user)
os.mkdir('closed', 0o700)
os.symlink(f'{here}/closed', 'site/away')
os.symlink('/', 'site/out')
os.symlink(f'{here}/site/gone', 'home')  # root's own link
for name in ['site/taken', 'mounted', 'site/away', 'site/out']:
    os.chown(name, user, user, follow_symlinks=False)
system = ctypes.CDLL(None)
system.unshare(0x20000)  # mounts of its own, which end with the test
system.mount(None, b'/', None, 0x44000, None)
options = f'fd={system.open(b"/dev/fuse", os.O_RDWR)},rootmode=40000,user_id={user},group_id={user}'
system.mount(b'fuse', b'mounted', b'fuse', 0, options.encode())  # the user's: root may not look
others = ''.join(f'[{name}]\n{pool}{setting}\n' for name, setting in {
    'no socket': f'listen = {here}/site/taken',
    'no place': f'listen = {here}/shared/taken\naccess.log = {here}/shared/log',
    'no folder': f'listen = {here}/home/pool.sock',
    'no sight': f'listen = {here}/mounted/pool.sock',
    'no jail': f'listen = {here}/none.sock\nchroot = {here}/site/none',
    'no way': f'listen = {here}/away.sock\nchdir = {here}/site/away',
    'out': f'listen = {here}/out.sock\nchroot = {here}/site/out',
}.items())
with Manager(pool + f'slowlog = {here}/site/taken\nrequest_slowlog_timeout = 1\naccess.log = {here}/site/taken\n{others}') as manager:
    print('among spoilt pools:', body(manager.request('jail/hello.qel')))
    spoilt = lambda: sorted(set(re.findall(r'pool (out|no \w+)\] .*?(exited with code \d+|has no socket)', open('error.log').read())))
    until(lambda: len(spoilt()) == 7)
    print(*map(': '.join, spoilt()), sep='\n')
    test = subprocess.run([os.environ['QEL_RUK'], '-n', '-t', '-y', 'ruk.conf'], stderr=subprocess.PIPE, text=True)
    print('the test tells:', test.returncode, re.findall(r'pool ([\w ]+)\] the chroot path', test.stderr))

os.chdir('closed')
with Manager(pool) as manager:
    print('away from a closed folder:', until(lambda: [os.readlink(f'/proc/{worker}/cwd') for worker in workers(manager)] == ['/', '/']))
os.chdir('..')

write('secret', 'secret')
write('site/inner.qel', '<?qel echo file_get_contents("qel://input"), @file_get_contents("../secret") ? " and all files" : " alone";')
write('site/asks.qel', r'''<?qel
function record($type, $content) { return pack('CCnnCx', 1, $type, 1, strlen($content), 0) . $content; }
$parameters = ['REQUEST_METHOD' => 'POST', 'CONTENT_LENGTH' => 4, 'SCRIPT_FILENAME' => __DIR__ . '/inner.qel',
    'QEL_ADMIN_VALUE' => 'open_basedir=/', 'REQUEST_BODY_FILE' => __DIR__ . '/../secret'];
$text = '';
foreach ($parameters as $name => $value) $text .= pack('NN', strlen($name) | 1 << 31, strlen($value) | 1 << 31) . $name . $value;
$connection = stream_socket_client('unix://' . $_SERVER['socket']);
fwrite($connection, record(1, pack('nCx5', 1, 0)) . record(4, $text) . record(4, '') . record(5, 'body') . record(5, ''));
echo stream_get_contents($connection);
''')
write('site/spoils.qel', r'''<?qel
foreach (file('/proc/self/maps') as $line) if (strpos($line, 'rw-s') && strpos($line, 'zero')) $at = hexdec(strstr($line, '-', true));
$memory = fopen('/proc/self/mem', 'r+');
fseek($memory, $at + 48); // behind the lock and the name
echo fwrite($memory, str_repeat("\x7f", 80));
''')
with Manager(pool + f'process.dumpable = yes\nqel_admin_value[open_basedir] = {here}/site:/proc:{here}/pool.sock') as manager:
    print('a script asks its own pool:', body(manager.request('site/asks.qel', socket=manager.address)))
    print('the web server does:', body(manager.request('site/inner.qel', b'body', QEL_ADMIN_VALUE='open_basedir=/')))
    ignored = lambda: re.findall('has ignored.*', open('error.log').read())
    until(ignored)
    print(*ignored())
    print('spoilt:', body(manager.request('site/spoils.qel')))
    for worker in (killed := workers(manager)):
        os.kill(int(worker), signal.SIGKILL)
    until(lambda: not set(killed) & set(workers(manager)))
    print('the master goes on:', manager.process.poll() is None, until(lambda: len(workers(manager)) == 2))
EOF
