# Functions and classes that the configuration takes away: function names count as written, class names in any case.
run() { "$QEL" -n "$@" 2>&1; echo; }
run -d 'disable_functions=strrev, ucfirst,StrLen' -r '
function strrev($text) { return "my own"; }
echo strrev("x"), strlen("four"), (int)function_exists("ucfirst"), (int)is_callable("ucfirst");
ucfirst("x");'
run -d disable_classes=arrayobject,Nobody -r '
$object = new ArrayObject([1]);
echo (int)class_exists("ArrayObject"), count(get_class_methods($object)), count((array)$object), "\n";
$object->append(1);'
