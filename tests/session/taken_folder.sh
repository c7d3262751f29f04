# Whoever has taken the name of a new user's folder, and holds that folder open, sees none of his sessions. The user's own stays.
unshare -m true 2>/dev/null || { echo 'which needs a file system that only the test sees'; exit 77; }
export FOLDER=$("$QEL" -n -r 'echo session_save_path();')
cd "$SCRATCH" && exec unshare -m bash <<'END'
there=$FOLDER
until [ -d "$there" ]; do there=$(dirname "$there"); done
mount -t tmpfs none "$there"
mkdir -p "$FOLDER/12345/kept" "$FOLDER/12346"
chown 12346 "$FOLDER/12346"
exec 5< "$FOLDER/12345" 6< "$FOLDER/12346"
echo "error_log = $SCRATCH/log" > ruk.conf
for user in 12345 12346; do
    printf '[%s]\nuser = %s\ngroup = %s\nlisten = %s\npm = static\npm.max_children = 1\n' $user $user $user "$SCRATCH/$user" >> ruk.conf
done
"$QEL_RUK" -n -F -y ruk.conf 2> /dev/null &
until [ -S 12346 ] || ! kill -0 $!; do sleep 0.05; done
stat -c '%u %a' "$FOLDER/12345"
[ "$FOLDER/12345" -ef /dev/fd/5 ]; echo $?
[ "$FOLDER/12346" -ef /dev/fd/6 ]; echo $?
kill $!; wait
END
