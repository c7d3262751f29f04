# Printing is unbuffered, but texts and numbers that follow each other are one write. A datagram socket shows each by itself.
cd "$SCRATCH"
cat > writes.py <<'END'
import os, socket, subprocess
near, far = socket.socketpair(socket.AF_UNIX, socket.SOCK_DGRAM)
subprocess.run([os.environ['QEL'], '-n', 'writes.qel'], stdout=far)
far.close()
near.settimeout(0)
while True:
    try:
        text = near.recv(65536)
    except OSError:
        break
    print(text if len(text) < 100 else len(text))
END
cat > writes.qel <<'END'
<?qel
echo 'first', "\n";
for ($i = 1; $i <= 2; $i++) echo $i, "\n";
echo "text $i", ' ', true, null, '', "\n", str_repeat('long', 500), 'short', "\n";
ob_start(fn($text) => $text . '|', 2);
echo 'a', 'bc', 'd', "\n";
ob_end_flush();
echo 'last', 0, "\n";
END
python3 writes.py

# A signal that the script handles cuts off nothing while a slow reader keeps it waiting, whether or not its output blocks.
cat > signals.py <<'END'
import os, signal, subprocess, time
code = '''
    pcntl_async_signals(true);
    pcntl_signal(SIGUSR1, function () { $GLOBALS["signals"]++; }, false);
    $signals = 0;
    stream_set_blocking(STDOUT, (bool)$argv[1]);
    for ($i = 0; $i < 300; $i++) echo str_repeat("x", 1000);
    echo $signals ? "handled" : "no signal";'''
for blocking in '1', '':
    program = subprocess.Popen([os.environ['QEL'], '-n', '-r', code, blocking], stdout=subprocess.PIPE)
    program.stdout.read(1)
    for _ in range(3):
        time.sleep(0.1)
        program.send_signal(signal.SIGUSR1)
    text = program.stdout.read()
    print(len(text), text[-10:], program.wait())
END
python3 signals.py

# A full disk would only show as a shorter file.
"$QEL" -n -r 'echo "lost";' 2>&1 > /dev/full; echo "status $?"
