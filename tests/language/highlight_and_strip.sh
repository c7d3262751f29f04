# Broken source is shown as far as it goes; what is stripped stays the same program.
cat > "$SCRATCH/a.qel" <<'X'
<p>A	&amp; <b>
<?qel // note ?>
<?= __LINE__, "$x[k]" . 'a' . 1.5 /* unclosed: */ . f( ;
X
"$QEL" -n -s "$SCRATCH/a.qel"; echo
printf '<?qel\nfunction f ( $a ) { return/**/$a  -  /* x */-1; }\n# note\n$t = <<<E\n  two  words\n  E . f(1) /** doc */ ; /* c */ echo $t,"{$t[0]}  /* no comment */\\n"; ?>\n  text /* stays */\n' > "$SCRATCH/b.qel"
"$QEL" -n -w "$SCRATCH/b.qel" > "$SCRATCH/c.qel"; cat "$SCRATCH/c.qel"; echo ---
"$QEL" -n "$SCRATCH/b.qel"; "$QEL" -n "$SCRATCH/c.qel"
printf '<?qel f ( );  __halt_compiler ( ) ; /* all  of\n  this */' > "$SCRATCH/d.qel"; "$QEL" -n -w "$SCRATCH/d.qel"
