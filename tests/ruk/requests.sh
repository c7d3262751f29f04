# One worker: requests, their paths and bodies, answers, connections that stay open, records that make no sense.
export PYTHONPATH=$PWD PYTHONDONTWRITEBYTECODE=1 GIVEN=given
cd "$SCRATCH" && exec timeout 280 python3 - <<'EOF'
import os
import re
import time
from fastcgi import *

here = os.getcwd()
write('paths.qel', '''<?qel
foreach (['SCRIPT_FILENAME', 'SCRIPT_NAME', 'PATH_INFO', 'PATH_TRANSLATED', 'QEL_SELF', 'abc'] as $name)
    foreach ([$name, "ORIG_$name"] as $key)
        if (isset($_SERVER[$key])) echo " $key=", str_replace(getcwd(), '', $_SERVER[$key]);
''')
write('body.qel', '<?qel $b = file_get_contents("qel://input"); echo strlen($b), " ", md5($b), " ", $_SERVER["HTTP_X_A"] ?? "", implode(getallheaders());')
write('stored.qel', '<?qel file_put_contents("result", json_encode([copy("qel://input", "stored"), strlen(file_get_contents("qel://input")), $_POST, error_get_last()["message"]]));')
write('variables.qel', '<?qel putenv("A=1"); putenv("abc"); echo json_encode(array_intersect_key(getenv(), ["A" => 0, "abc" => 0, "argv" => 0])); isset($_SERVER["A"]);')
write('late_variables.qel', '''<?qel
$now = microtime(true);
echo json_encode([isset($_ENV['abc']), filter_input(INPUT_SERVER, 'abc'), eval('return $_SERVER["REQUEST_TIME_FLOAT"];') <= $now]);
''')
write('memory.qel', '<?qel echo @fopen("/proc/self/mem", "r+") ? "open" : "closed";')
write('late.qel', '''<?qel
if ($_SERVER['QUERY_STRING'] == 'answers first') fastcgi_finish_request();
$body = fopen('qel://input', 'r');
$result = [fseek($body, 19990), fread($body, 4), fseek($body, 0, SEEK_END), ftell($body)];
file_put_contents('result', json_encode($result));
''')
write('form.qel', '<?qel echo json_encode([$_POST, array_map(fn($file) => [$file["size"], $file["error"]], $_FILES), error_get_last()["message"] ?? null]);')
write('big.qel', '<?qel echo str_repeat("x", 100003); echo "end";')
write('answer.qel', '''<?qel
switch ($_GET['how']) {
case 'code': http_response_code((int)$_GET['code']); break;
case 'status': header('Status: 201 Created'); break;
case 'line': header('HTTP/1.1 418 Short and Stout'); break;
case 'handled': set_exception_handler(function () { http_response_code(404); }); throw new Exception;
case 'fatal': undefined();
case 'log': error_log('to the log'); break;
}
''')
write('finish.qel', '<?qel echo "first"; var_dump(fastcgi_finish_request()); echo str_repeat("late", 5000); flush(); error_log(str_repeat("x", 9000)); file_put_contents("finished", var_export(fastcgi_finish_request(), true));')
write('ini.qel', '<?qel echo ini_get("precision"), " ", var_export(ini_set("precision", "3"), true);')
write('site/deep/user.qel', '<?qel echo ini_get("serialize_precision"), " ", ini_get("user_agent");')
write('site/.user.ini', 'serialize_precision = 7\nuser_agent = outer')
write('site/deep/.user.ini', 'user_agent = inner')
write('text.txt', 'no script')
write('disabled.qel', '<?qel echo (int)function_exists("strrev"), (int)function_exists("strlen");')
write('pid.qel', '<?qel echo getmypid();')
write('finally.qel', '<?qel function one() { try { yield 1; } finally { echo "finally"; } } foreach (one() as $x) break;')
write('typo.qel', '<?qel function same() { } function same() { }')


def show(label, answer):
    print(f'{label}:', answer.replace('\r\n', '|').replace(here, ''))


with Manager('pm = static\npm.max_children = 1\nsecurity.limit_extensions = .qel\ncatch_workers_output = yes') as manager:
    print('--- paths')
    for label, parameters in {
        'plain': dict(abc='three letters'),
        'extra': dict(SCRIPT_FILENAME=f'{here}/paths.qel/extra', SCRIPT_NAME='/paths.qel/extra', PATH_INFO='/paths.qel/extra', DOCUMENT_ROOT=here),
        'known': dict(SCRIPT_FILENAME=f'{here}/paths.qel/extra', SCRIPT_NAME='/paths.qel', PATH_INFO='/extra'),
        'proxy': dict(SCRIPT_FILENAME=f'proxy:fcgi://host:9000{here}/paths.qel/x?a=1', SCRIPT_NAME='/paths.qel/x'),
        'repeated': dict(SERVER_SOFTWARE='Microsoft-IIS/10', PATH_INFO='/paths.qel/b'),
        'missing': dict(SCRIPT_FILENAME='/www/nothing/here'),
        'upwards': dict(SCRIPT_FILENAME=f'{here}/site/../paths.qel'),
        'no path': dict(SCRIPT_FILENAME=''),
        'text': dict(SCRIPT_FILENAME=f'{here}/text.txt'),
    }.items():
        show(label, manager.request('paths.qel', **parameters)[0])

    show('log', manager.request('paths.qel', SCRIPT_FILENAME='/www/nothing/here')[1])

    print('--- bodies')
    show('long', manager.request('body.qel', b'0123456789' * 20000, HTTP_X_A='a')[0])
    write('body.txt', 'from a file')
    show('file', manager.request('body.qel', CONTENT_LENGTH=11, REQUEST_BODY_FILE=f'{here}/body.txt')[0])

    show('shorter than told', manager.request('body.qel', b'0123456789', REQUEST_METHOD='PUT', CONTENT_LENGTH=50)[0])
    show('beyond all numbers', manager.request('body.qel', b'0123456789', REQUEST_METHOD='PUT', CONTENT_LENGTH='9' * 30)[0])
    for query in ['', 'answers first']:
        manager.request('late.qel', b'0123456789' * 2000, REQUEST_METHOD='PUT', QUERY_STRING=query)
        manager.request('pid.qel')  # the worker has come to the script's end
        show(f'read in any order {query}', open('result').read())
    form = ''.join(f'--x\r\nContent-Disposition: form-data; name="{name}"\r\n\r\n{text}\r\n' for name, text in [
        ('a', 'field'), ('f"; filename="f', 'file' * 5000), ('b', 'the last')]).encode() + b'--x--'
    for label, parameters in {
        'chunks': dict(CONTENT_LENGTH=-1),
        'no length': dict(CONTENT_LENGTH=''),
        'too many chunks': dict(CONTENT_LENGTH=-1, QEL_ADMIN_VALUE='post_max_size=9000'),
    }.items():
        show(label, manager.request('form.qel', form, CONTENT_TYPE='multipart/form-data; boundary=x', **parameters)[0].split('||')[-1])
    for kind, body in {
        'application/x-www-form-urlencoded': b'a=1&b=' + b'x' * 20000,
        'multipart/form-data; boundary=x': b'--x\r\nContent-Disposition: form-data; name="b"\r\n\r\n' + b'x' * 20000 + b'\r\n--x--',
    }.items():
        show('a field beyond the limit', manager.request('form.qel', body, CONTENT_TYPE=kind, CONTENT_LENGTH=-1,
            QEL_ADMIN_VALUE='post_max_size=9000\ndisplay_errors=0')[0])
    for method, body in {'PUT': b'the beginning', 'POST': b'--x\r\nContent-Disposition: form-data; name="a"\r\n\r\nthe beginning'}.items():
        visitor = Connection(manager.address)
        visitor.send(begin(), record(PARAMS, pairs(dict(REQUEST_METHOD=method, SCRIPT_FILENAME=f'{here}/stored.qel', CONTENT_LENGTH=50000,
            CONTENT_TYPE='multipart/form-data; boundary=x'))), record(PARAMS), record(STDIN, body))
        visitor.socket.close()
        show('the visitor leaves', manager.request('body.qel', b'another')[0] + ' ' + open('result').read())

    pid = manager.request('pid.qel')[0]
    for _ in range(9):
        try:
            show('more than there is room for', manager.request('pid.qel', b'a=' + b'x' * 3000000, REQUEST_METHOD='POST',
                CONTENT_TYPE='application/x-www-form-urlencoded', QEL_ADMIN_VALUE='memory_limit=3M')[0].split(' bytes')[0])
            break
        except OSError:  # on a busy machine the rest can take longer to come than the worker waits for it
            pass
    print('the same worker:', manager.request('pid.qel')[0] == pid)

    print('--- answers')
    print('big:', len(manager.request('big.qel')[0].split('\r\n\r\n')[1]))
    for query in ['how=code&code=404', 'how=code&code=299', 'how=code&code=304', 'how=status', 'how=line', 'how=fatal']:
        show(query, manager.request('answer.qel', QUERY_STRING=query)[0].split('<br')[0])
    print('log:', 'to the log' in manager.request('answer.qel', QUERY_STRING='how=log')[1])

    show('changed variables', manager.request('variables.qel', abc='x')[0])
    show('$_SERVER after $_ENV', manager.request('late_variables.qel', abc='x')[0].split('\r\n\r\n')[1])
    print("the worker's memory is closed:", os.getuid() == 0 or 'closed' in manager.request('memory.qel')[0])  # nothing is closed to root

    print('--- settings')
    for name in ['QEL_VALUE', 'QEL_ADMIN_VALUE']:
        show(name, manager.request('ini.qel', **{name: 'precision=9\nunknown.name=1'})[0])
    show('neither', manager.request('ini.qel')[0])
    show('user.ini', manager.request('site/deep/user.qel', DOCUMENT_ROOT=f'{here}/site')[0])

    print('--- connections')
    kept = Connection(manager.address)
    parameters = dict(REQUEST_METHOD='GET', SCRIPT_FILENAME=f'{here}/finish.qel', SCRIPT_NAME='/finish.qel')
    show('finished early', kept.request(parameters, keep=True)[0])
    parameters['SCRIPT_FILENAME'] = f'{here}/paths.qel'
    show('the next on it', kept.request(parameters, keep=True)[0])
    parameters['SCRIPT_FILENAME'] = f'{here}/body.qel'
    kept.request(parameters | dict(REQUEST_METHOD='PUT', CONTENT_LENGTH=3), b'more than was told', keep=True)
    show('after unread bytes', kept.request(parameters, keep=True)[0])
    kept.socket.close()
    print('second finish:', open('finished').read())
    os.remove('finished')
    manager.request('finish.qel')
    manager.request('typo.qel')
    show('after a fatal error', manager.request('finally.qel')[0])
    print('work behind a closed connection:', os.path.exists('finished'))
    parameters = pairs(dict(REQUEST_METHOD='GET', SCRIPT_FILENAME=f'{here}/paths.qel', abc='x' * 200))
    connection = Connection(manager.address)
    connection.send(begin(), *[record(PARAMS, parameters[i:i + 7]) for i in range(0, len(parameters), 7)], record(PARAMS), record(STDIN))
    print('pairs in pieces:', 'x' * 200 in connection.answer()[0])
    for label, records in {
        'version 0': [bytes(8)],
        'too long': [struct.pack('>BBHHBB', 1, BEGIN, 1, 65535, 1, 0)],
        'role 4': [begin(4)],
        'cut pair': [begin(), record(PARAMS, b'\x80\0\0\1'), record(PARAMS)],
        'other record': [record(11)],
    }.items():
        connection = Connection(manager.address)
        connection.send(*records)
        try:
            print(f'{label}:', connection.record())
        except ConnectionResetError:
            print(f'{label}: None')
    connection = Connection(manager.address)
    connection.send(record(STDIN), record(GET_VALUES, pairs({'FCGI_MPXS_CONNS': '', 'FCGI_MAX_CONNS': ''})))
    print('values:', connection.record(), connection.record())

write('middle.qel', '<?qel echo str_repeat("x", 20000);')
with Manager(f'pm = static\npm.max_children = 1\nlisten.allowed_clients = 10.9.8.7, 127.0.0.1\naccess.log = {here}/access.log', tcp=True) as manager:
    kept = Connection(manager.address)
    parameters = dict(REQUEST_METHOD='GET', SCRIPT_FILENAME=f'{here}/middle.qel')

    def seconds():
        started = time.time()
        kept.request(parameters, keep=True)
        return time.time() - started

    for _ in range(10):
        seconds()
    print('no wait inside an answer:', any(seconds() < 0.035 for _ in range(100)))  # it would be 0.04 each time
    waiting = Connection(manager.address)
    request = begin() + record(PARAMS, pairs(parameters)) + record(PARAMS) + record(STDIN)
    kept.send(request[:3])
    time.sleep(0.5)
    kept.send(request[3:])
    print('a request that comes slowly while others wait:', len(kept.answer()[0]) > 20000)
    waiting.socket.close()
    kept.socket.close()

    write('ruk.conf', open('ruk.conf').read().replace('listen = 127.0.0.1:', 'listen = '))
    starts = open('error.log').read().count('ready to handle')
    manager.process.send_signal(signal.SIGUSR2)
    until(lambda: manager.process.poll() is not None or open('error.log').read().count('ready to handle') > starts)
    print('reloaded to another address with the same port:', len(manager.request('middle.qel')[0]) > 20000)
    log = lambda: open('access.log').read()
    until(lambda: '/middle' in log())
    print('access log:', re.sub(r'\d+/\w{3}/20\d\d:\d\d:\d\d:\d\d [+-]\d{4}', 'TIME', log().splitlines()[-1]))

write('limits.qel', '<?qel fwrite(fopen("qel://stderr", "w"), "as it is\\n"); echo shell_exec("nice; ulimit -n"), getenv("GIVEN"), " ", getenv("OWN");')
write('flags.qel', '<?qel foreach (["display_errors", "log_errors", "html_errors"] as $name) echo " ", json_encode([ini_get($name), ini_set($name, "1")]);')
log_size = os.path.getsize('error.log')
with Manager('''pm = static
pm.max_children = 1
process.priority = 19
rlimit_files = 77
clear_env = no
env[OWN] = own
catch_workers_output = yes
decorate_workers_output = no
qel_admin_flag[display_errors] = off
qel_admin_flag[log_errors] = on
qel_flag[html_errors] = off
[global]
log_level = warning''') as manager:
    priority, *others = manager.request('limits.qel')[0].split('\r\n\r\n')[1].split()
    print('priority, files, variables:', priority == '19' or os.getuid() != 0, *others)  # only root can set the first
    show('flags', manager.request('flags.qel')[0].split('\r\n\r\n')[1])
    log = lambda: open('error.log').read()[log_size:]
    until(log)
    print('log:', log().strip())

write('qel.ini', f'[PATH={here}/site]\nserialize_precision = 5\n[HOST=example]\nuser_agent = of the host')
options = ['-c', 'qel.ini', '-d', 'fastcgi.error_header=HTTP/1.1 550 Broken', '-d', 'display_errors=0']
with Manager('pm = static\npm.max_children = 1\npm.max_requests = 2\nqel_admin_value[disable_functions] = strrev\ncatch_workers_output = yes', options=options) as manager:
    print('--- failures')
    show('fatal', manager.request('answer.qel', QUERY_STRING='how=fatal')[0])
    show('the next, handled', manager.request('answer.qel', QUERY_STRING='how=handled')[0])
    show('disabled', manager.request('disabled.qel')[0])
    files = lambda: os.getuid() == 0 and len(os.listdir(f'/proc/{manager.process.pid}/fd'))  # nobody else may look
    after_one = files()
    show('by folder and host', manager.request('site/deep/user.qel', SERVER_NAME='Example')[0])
    pids = [manager.request('pid.qel')[0].split()[-1] for _ in range(5)]
    print('--- two requests for each worker:', [pids.index(pid) for pid in pids])
    print('the master keeps no files of those that are gone:', until(lambda: files() <= after_one))
print('all ended well:', ' with code 0 ' in (log := open('error.log').read()) and ' with code 1 ' not in log)
EOF
