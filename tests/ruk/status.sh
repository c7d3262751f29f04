# What a pool tells about itself: ping, status in its formats, the array that scripts get, the access log. What the service manager hears. Peers that may not connect.
export PYTHONPATH=$PWD PYTHONDONTWRITEBYTECODE=1
cd "$SCRATCH" && exec timeout 280 python3 - <<'EOF'
import json
import os
import re
import xml.etree.ElementTree
from fastcgi import *

write('status.qel', '''<?qel
header('X-Of-Script:yes');
header('Status: 202 Accepted');
$status = ruk_get_status();
echo $status['pool'], ' ', $status['process-manager'], ' ', count($status['procs']);
foreach ($status['procs'] as $worker) if ($worker['pid'] == getmypid()) echo ' ', $worker['state'], ' ', $worker['request-uri'], ' ', $worker['query-string'];
''')
write('late.qel', '<?qel ob_start(); register_shutdown_function(function () { http_response_code(503); echo "sorry"; });')
settings = '''pm = static
pm.max_children = 2
pm.status_path = /status
ping.path = /ping
ping.response = pong
access.log = access.log
access.format = "%m %r%Q%q %s %{x-of-script}o %{content-type}o %{HTTP_HOST}e %u %n %l %{kilo}M %{mili}d %{%Y}t %% %f"
prefix = ''' + os.getcwd()


def page(manager, uri, query='', method='GET'):
    """The pages need no script: the web server may send any path."""
    return manager.request('none', SCRIPT_FILENAME='/none', SCRIPT_NAME=uri, QUERY_STRING=query, REQUEST_METHOD=method)[0].split('\r\n\r\n', 1)


with Manager(settings) as manager:
    print('ping:', page(manager, '/ping'), page(manager, '/ping', method='HEAD')[1:])
    print('script:', manager.request('status.qel', b'b=1', CONTENT_LENGTH='', QUERY_STRING='a=1', HTTP_HOST='example',
                                     HTTP_AUTHORIZATION='Basic YWxpY2U6eA==')[0].split('\r\n\r\n')[1])
    manager.request('late.qel')
    text = page(manager, '/status')[1]
    print(re.sub(r'\d+/\w+/\S+ \S+', 'TIME', re.sub(r'(start since|accepted conn|idle processes|active processes|total processes): +\d+', r'\1: N', text)))
    page(manager, '/status', '"\\<b>&')
    page(manager, '/status', 'a\nforged')
    full = json.loads(page(manager, '/status', 'full&json')[1])
    print(list(full)[:3], len(full['processes']), 'Running' in [worker['state'] for worker in full['processes']])
    root = xml.etree.ElementTree.fromstring(page(manager, '/status', 'f&xml&a="<b>')[1])
    print('xml:', root.findtext('pool'), [worker.findtext('request-uri') for worker in root.iter('process') if worker.findtext('state') == 'Running'])
    for query in ['xml&f&\u00e9', 'xml&f&' + '\u00e9' * 300, 'json&f&' + '\u00e9' * 300]:  # the longer ones are cut within a letter
        text = page(manager, '/status', query)[1]
        print('letters:', '\u00e9' in text and (xml.etree.ElementTree.fromstring if 'xml' in query else json.loads)(text) is not None)
    print('html:', 'a=&lt;b&gt;' in page(manager, '/status', 'full&html&a=<b>')[1])
log = open('access.log', errors='replace').readlines()
print('own lines:', [line for line in log if line.startswith('forged')])
for line in log:
    if '.qel' in line:
        print(re.sub(r'\d+ \d+\.\d{3} 20\d\d', 'MEMORY TIME YEAR', line).replace(os.getcwd(), ''), end='')

with Manager(settings) as manager:
    kept = Connection(manager.address)
    for uri in ['/ping'] * 9 + ['/status']:
        text = kept.request(dict(REQUEST_METHOD='GET', SCRIPT_FILENAME='/none', SCRIPT_NAME=uri), keep=True)[0]
    print('over one connection:', *re.findall(r'(?:conn|active processes): +\d+', text))

with Manager('pm = static\npm.max_children = 1\npm.max_requests = 1\npm.status_path = /status') as manager:
    for _ in range(4):
        text = page(manager, '/status')[1]
    print('one after the other:', *re.findall(r'active processes: +\d+', text))

# Whoever can connect to the status page's own address can do nothing but read it.
write('site/runs.qel', '<?qel echo "runs";')
write('site/.user.ini', 'default_charset = other')
with Manager(f'pm = static\npm.max_children = 1\npm.status_path = /status\npm.status_listen = {os.getcwd()}/status.sock') as manager:
    manager.address = os.path.abspath('status.sock')
    for uri in ['/status', '/runs.qel']:
        answer = manager.request('site/runs.qel', SCRIPT_NAME=uri, DOCUMENT_ROOT=os.getcwd(), QEL_VALUE='default_charset=other',
                                 QEL_ADMIN_VALUE='default_charset=other')[0]
        print('own address:', *re.findall(r'charset=\S+|pool: +\w+|File.*|runs', answer))

# The service manager hears that the master is ready and, as often as it wants to know, that it is alive.
heard = socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM)
heard.bind('notify')
heard.settimeout(100)
os.environ.update(NOTIFY_SOCKET=os.path.abspath('notify'), WATCHDOG_USEC='2002000')
with Manager('pm = static\npm.max_children = 1') as manager:
    for what in ['ready', 'alive']:
        print(f'{what}:', re.sub('active.*', '...', heard.recv(1000).decode().replace(str(manager.process.pid), 'PID')).split('\n'))
del os.environ['NOTIFY_SOCKET'], os.environ['WATCHDOG_USEC']

with Manager('pm = static\npm.max_children = 1\nlisten.allowed_clients = 10.9.8.7,nonsense\ncatch_workers_output = yes', tcp=True) as manager:
    print('refused:', Connection(manager.address).record())
log = open('error.log').read() + open('stderr.log').read()
print(*sorted({re.sub('^.*?(ERROR|NOTICE): ', '', line) for line in log.splitlines() if 'IP address' in line}), sep='\n')
EOF
