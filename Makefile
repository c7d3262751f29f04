# Thin fronts of the CMake presets. `make run` and `make test` are all that a newcomer needs.
PREFIX ?= /usr/local

.PHONY: all run test check clang fuzz bench format install setup clean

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

# Another compiler finds other mistakes; only clang refuses a handler that does not end in a jump.
clang:
	@tools/setup clang
	@cmake --preset clang >/dev/null
	@cmake --build --preset clang
	@tests/run --qel build/clang/qel

# Builds build/fuzz/fuzz_TOPIC for each of tests/fuzz/.
fuzz:
	@tools/setup clang libclang-rt-dev
	@cmake --preset fuzz >/dev/null
	@cmake --build --preset fuzz

bench: all
	@tools/setup libjson-xs-perl lua5.4 luajit ruby nodejs
	@bench/run --qel build/release/qel

format:
	@tools/setup clang-format
	@git ls-files '*.cpp' '*.h' | xargs clang-format -i

# The program knows where it is installed: a few files are compiled for PREFIX, and again for the next test. As root only the copying is done;
# what there is to build belongs to the owner of this folder.
owner := $(shell stat -c %U .)
ifneq ($(owner),$(shell id -un))
as_owner = runuser -u $(owner) -- env HOME="$$(getent passwd $(owner) | cut -d: -f6)"
endif
install: setup
	@$(as_owner) cmake --preset release -DCMAKE_INSTALL_PREFIX="$(PREFIX)" >/dev/null
	@$(as_owner) cmake --build --preset release --target qel qel-ruk
	@umask 022 && DESTDIR="$(DESTDIR)" cmake --install build/release
	@rm -f build/release/install_manifest.txt

setup:
	@tools/setup

clean:
	@rm -rf build
