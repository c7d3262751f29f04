# Thin fronts of the CMake presets. `make run` and `make test` are all that a newcomer needs.
PREFIX ?= /usr/local

.PHONY: all run test check clang bench format install setup clean

all: setup
	@cmake --preset release >/dev/null
	@cmake --build --preset release

run: all
	@build/release/qel examples/tour.qel

test: all
	@tests/run --qel build/release/qel

check: setup
	@cmake --preset check >/dev/null
	@cmake --build --preset check
	@tests/run --qel build/check/qel

# Only clang refuses a handler that does not end in a jump.
clang:
	@tools/setup clang
	@cmake --preset clang >/dev/null
	@cmake --build --preset clang

bench: all
	@tools/setup libjson-xs-perl lua5.4 luajit ruby nodejs
	@bench/run --qel build/release/qel

format:
	@tools/setup clang-format
	@git ls-files '*.cpp' '*.h' | xargs clang-format -i

# A folder of its own: the program knows where it is installed, and the tests expect the ordinary build's paths.
install: setup
	@cmake --preset release -B build/install -DCMAKE_INSTALL_PREFIX="$(PREFIX)" >/dev/null
	@cmake --build build/install --target qel qel-ruk
	@DESTDIR="$(DESTDIR)" cmake --install build/install

setup:
	@tools/setup

clean:
	@rm -rf build
