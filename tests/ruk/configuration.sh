# The configuration file: sections, includes, values, what options demand of each other. Each case is a file that -t or -tt looks at.
export PYTHONPATH=$PWD PYTHONDONTWRITEBYTECODE=1
cd "$SCRATCH" && exec timeout 280 python3 - <<'EOF'
import os
import re
import subprocess
from fastcgi import write

pool = '[www]\nlisten = 9000\npm = static\npm.max_children = 2\n'
dynamic = pool.replace('static', 'dynamic')
refused = {
    'no pool': '[global]\n',
    'no file': 'include = {here}/itself.conf',
    'unknown': 'pm = static',
    'unknown in pool': pool + 'pid = x',
    '$pool': '[global]\nerror_log = /$pool',
    'time': pool + 'request_terminate_timeout = 5M',
    'number': pool + 'pm.max_children = 5a',
    'greater number': pool + 'pm.max_children = 4294967298',
    'negative time': pool + 'request_terminate_timeout = -5s',
    'flag': pool + 'clear_env = maybe',
    'array': pool + 'env[] = 1',
    'array name': pool + 'values[a] = 1',
    'syntax': pool + 'user = "open',
    'log_limit': pool + '[global]\nlog_limit = 511',
    'facility': pool + '[global]\nsyslog.facility = security',
    'events': pool + '[global]\nevents.mechanism = kqueue',
    'ondemand': pool.replace('static', 'ondemand') + '[global]\nevents.mechanism = POLL',
    'negative': pool + 'pm.max_children = -5',
    'spare': dynamic + 'pm.min_spare_servers = 1\npm.max_spare_servers = 3',
    'start': dynamic + 'pm.min_spare_servers = 1\npm.max_spare_servers = 2\npm.start_servers = 3',
    'status': pool + 'pm.status_path = /',
    'ping': pool + 'ping.path = /a?b',
    'slowlog': pool + 'request_slowlog_timeout = 1',
    'limits': pool + 'slowlog = {here}/slow.log\nrequest_slowlog_timeout = 60\nrequest_terminate_timeout = 30s',
    'jail': pool + 'chroot = jail/$prefix',
    'folder': pool + 'chdir = /no/such/folder',
    'same address': pool + pool.replace('www', 'shop'),
    'access.format': pool + 'access.log = {here}/access.log\naccess.format = %Z',
    'mode': pool + 'listen.mode = 0999',
    'owner': pool.replace('9000', '{here}/sock') + 'listen.owner = no one',
    'folder of the socket': pool.replace('9000', '{here}/none/sock'),
    'foreign address': pool.replace('9000', '192.0.2.1:9000'),
    'clients': pool + 'listen.allowed_clients = 10.0.0.5, 10.0.0',
    'port': pool.replace('9000', 'localhost:0'),
    'folder of the pid file': pool + '[global]\npid = {here}/none/pid',
}
accepted = {
    'values': '''[global]
process_control_timeout = 2m
log_limit = 512
include = {here}/pools/*.conf
[GLOBAL]
process.max = 7
include = {here}/pools/*.none
include = {here}/none/*.conf
''',
}
write('itself.conf', f'include = {os.getcwd()}/itself.conf')
write('pools/shop.conf', '''[shop]
listen = /run/$pool-$pool.sock
pm = dynamic
pm.max_children = 9
pm.min_spare_servers = 2
pm.max_spare_servers = 7
env[A] = first
env[A] = $HOME
qel_flag[display_errors] = off
qel_admin_value[error_log] = logs/errors
chdir = /
prefix = /usr
qel_value[no.such.setting] = 1
listen.acl_users = root, daemon
''')
write('pools/soap.conf', '''[SHOP]
request_slowlog_trace_depth = 0
ping.response = unused
[status]
listen = 127.0.0.1:9001
pm = ondemand
pm.max_children = 1
pm.status_listen = 9002
listen.backlog = 128
request_terminate_timeout = 1.5h
access.log =
''')


def start(text, level):
    name = f'{len(os.listdir())}.conf'
    write(name, f'[global]\nerror_log = {os.getcwd()}/{name}.log\n' + text.replace('{here}', os.getcwd()))
    return subprocess.Popen([os.environ['QEL_RUK'], '-n', '-R', level, '-y', name], stderr=subprocess.PIPE, text=True)


def messages(process):
    text = re.sub(r'^\[.*?\] ([A-Z]+): ', r'\1: ', process.communicate()[1], flags=re.M).replace(os.getcwd(), '')
    return [re.sub(r'\d+\.conf', 'FILE', line) for line in text.splitlines() if line.strip(' ')]


running = [(label, start(text, '-t')) for label, text in refused.items()]
for label, process in running:
    print(f'{label} ({{}}):'.format(process.returncode or process.wait()), *[line for line in messages(process)
          if 'post process' not in line and 'initialization failed' not in line and 'failed to load' not in line], sep='\n  ')
wanted = r'\[|WARN|ERROR|include|start_servers|process\.max|process_control|log_limit|listen =|env|qel_|trace|ping|backlog|terminate_timeout =|success'
for label, text in accepted.items():
    process = start(text, '-tt')
    print(f'{label}:', *[line for line in messages(process) if re.search(wanted, line)], process.returncode, sep='\n  ')
write('open.conf', f'[global]\nerror_log = {os.getcwd()}/open.log\n{pool}')
with open('open.conf') as file:  # as a shell hands over what another program writes
    command = [os.environ['QEL_RUK'], '-n', '-R', '-t', '-y', f'/dev/fd/{file.fileno()}']
    print('open already:', subprocess.run(command, pass_fds=[file.fileno()], stderr=subprocess.DEVNULL).returncode)
EOF
