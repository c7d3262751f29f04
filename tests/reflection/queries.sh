# The questions of the command line that the module answers.
for query in '--rf ctype' '--rf strrev' '--rf Countable::count' '--rc nope' '--rc Reflector' '--re nope' '--rz nope' '--ri Reflection' '--ri nope'; do
    echo "$query"
    "$QEL" -n $query 2>&1 | head -8
    echo "= ${PIPESTATUS[0]}"
done
