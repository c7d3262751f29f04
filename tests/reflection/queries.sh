# The questions of the command line that the module answers.
for query in '--rf ctype' '--rf strrev' '--rf Countable::count' '--rc nope' '--rc Reflector' '--re nope' '--rz nope' '--ri Reflection' '--ri nope'; do
    echo "$query"
    answer=$("$QEL" -n $query 2>&1)
    status=$?
    head -8 <<< "$answer"
    echo "= $status"
done
