# A module in C++ uses the typed functions and classes that the program itself is written with.
g++ -std=gnu++20 -Wall -Wextra -Werror -Wno-missing-field-initializers -shared -fPIC -I../../include -I../.. native.cpp -o "$SCRATCH/native.so" || exit
"$QEL" -n -d "extension=$SCRATCH/native.so" -r '
foreach ([[4], ["5"], ["x"], []] as $arguments)
    try { echo twice(...$arguments), "\n"; } catch (Error $error) { echo $error->getMessage(), "\n"; }
echo first_word("two words", $length), $length, apply("max", 3, NATIVE_LIMIT), "\n";
$shared = "old";
publish("shared", "new");
publish("made", " too");
echo $shared, $made, "\n";
$meter = new Meter;
$meter->add(3);
$meter->add("4");
echo count($meter), Meter::UNIT, "\n";'
