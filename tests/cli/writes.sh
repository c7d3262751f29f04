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
