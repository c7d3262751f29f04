"""The web server's side, for the tests of the process manager: a manager with its pools, connections, requests."""
import os
import signal
import socket
import struct
import subprocess
import sys
import time

signal.signal(signal.SIGTERM, lambda *_: sys.exit('out of time'))  # so that managers end, too

BEGIN, END, PARAMS, STDIN, STDOUT, STDERR, GET_VALUES = 1, 3, 4, 5, 6, 7, 9


def until(condition):
    """Whether it becomes true; the limit is for what never does."""
    for _ in range(2000):
        if condition():
            return True
        time.sleep(0.05)
    return False


def record(kind, content=b'', padding=0):
    return struct.pack('>BBHHBB', 1, kind, 1, len(content), padding, 0) + content + bytes(padding)


def pairs(parameters):
    size = lambda text: struct.pack('>I', len(text) | 1 << 31) if len(text) > 127 else bytes([len(text)])
    texts = [(name.encode(), str(value).encode()) for name, value in parameters.items()]
    return b''.join(size(name) + size(value) + name + value for name, value in texts)


def begin(role=1, keep=False):
    return record(BEGIN, struct.pack('>HB5x', role, keep))


class Connection:
    def __init__(self, address):
        unix = isinstance(address, str)
        self.socket = socket.socket(socket.AF_UNIX if unix else socket.AF_INET)
        self.socket.settimeout(100)
        self.socket.connect(address)

    def receive(self, count):
        data = b''
        while len(data) < count:
            piece = self.socket.recv(count - len(data))
            if not piece:
                return None
            data += piece
        return data

    def record(self):
        """Type and content, or None once the other side has closed."""
        header = self.receive(8)
        if not header:
            return None
        _, kind, _, length, padding, _ = struct.unpack('>BBHHBB', header)
        return kind, self.receive(length + padding)[:length]

    def send(self, *records):
        self.socket.sendall(b''.join(records))

    def request(self, parameters, body=b'', keep=False):
        """What the script prints, and what goes to the web server's log."""
        self.ask(parameters, body, keep)
        return self.answer()

    def ask(self, parameters, body=b'', keep=False):
        blocks = [record(STDIN, body[i:i + 60000], 3) for i in range(0, len(body), 60000)]
        self.send(begin(keep=keep), record(PARAMS, pairs(parameters)), record(PARAMS), *blocks, record(STDIN))

    def answer(self):
        streams = {STDOUT: b'', STDERR: b''}
        while (got := self.record()) and got[0] != END:
            streams[got[0]] += got[1]
        return streams[STDOUT].decode(errors='replace'), streams[STDERR].decode(errors='replace')


def unused_address():
    """Nobody gets it by chance: the system hands out larger numbers."""
    for port in range(10000 + os.getpid() % 20000, 32768):
        try:
            socket.create_server(('127.0.0.1', port)).close()
            return '127.0.0.1', port
        except OSError:
            pass


class Manager:
    """with Manager('pm.max_children = 2') as manager: one pool, listening on manager.address."""

    def __init__(self, settings, tcp=False, options=()):
        self.address = os.path.abspath('pool.sock')
        if tcp:
            self.address = unused_address()
        listen = f'127.0.0.1:{self.address[1]}' if tcp else self.address
        with open('ruk.conf', 'w') as file:
            file.write(f'[global]\nerror_log = {os.getcwd()}/error.log\ndaemonize = no\n'
                       f'[www]\nuser = {os.getuid()}\ngroup = {os.getgid()}\nlisten = {listen}\n'
                       f'{settings}\n')
        self.process = subprocess.Popen([os.environ['QEL_RUK'], '-n', '-F', '-R', '-y', 'ruk.conf', *options], stderr=open('stderr.log', 'w'))

    def __enter__(self):
        until(lambda: self.listens() or self.process.poll() is not None)
        if self.process.returncode is not None:
            raise SystemExit('no start: ' + open('stderr.log').read())
        return self

    def __exit__(self, *_):
        self.process.send_signal(signal.SIGTERM)
        self.process.wait(100)

    def listens(self):
        try:
            Connection(self.address).socket.close()
            return True
        except OSError:
            return False

    def request(self, script, body=b'', **parameters):
        return self.ask(script, body, **parameters).answer()

    def ask(self, script, body=b'', **parameters):
        """The connection over which the answer will come."""
        path = os.path.abspath(script)
        base = dict(REQUEST_METHOD='POST' if body else 'GET', SCRIPT_FILENAME=path, SCRIPT_NAME='/' + script, CONTENT_LENGTH=len(body))
        base.update(parameters)
        connection = Connection(self.address)
        connection.ask(base, body)
        return connection


def write(name, text):
    os.makedirs(os.path.dirname(name) or '.', exist_ok=True)
    with open(name, 'w') as file:
        file.write(text)
