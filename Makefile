# make run · make test · make bench · make install. Each installs what it needs first.
#   ONLY=grid    just the tests of one folder of tests/, or the benchmarks whose name begins so
#   JOBS=3       how many things are compiled or run at once
#   CACHE=/var/tmp/brindle  where libraries are built, if the home's path has a blank
#   PREFIX=~/.local  where `install` and `uninstall` work, below DESTDIR if that is given

# Libraries, precompiled headers and the compiler's cache lie outside the work tree, so that all trees share them.
CACHE ?= $(or $(XDG_CACHE_HOME),$(HOME)/.cache)/brindle
JOBS ?= $(shell nproc)
PREFIX ?= /usr/local
ONLY_NAME = $(subst /,-,$(ONLY))

configure = test -f build/$(1)/build.ninja || cmake -B build/$(1) -G Ninja -DCMAKE_CXX_COMPILER=clang++-19 \
	-DBRINDLE_CACHE=$(CACHE) $(2)
configure-release = $(call configure,release,-DCMAKE_BUILD_TYPE=Release)

.PHONY: programs run install uninstall test test-mysql bench release format check-format

run: programs
	build/release/Brindle

programs:
	dependencies/install "$(CACHE)" packages.txt
	$(configure-release)
	ninja -C build/release -j$(JOBS) programs

# Only the copying is done through sudo, and only where the user may not write.
prefix = $(patsubst ~/%,$(HOME)/%,$(PREFIX))
root = $(DESTDIR)$(prefix)
as-owner = $(shell umask 022 && mkdir -p "$(root)" 2>/dev/null && test -w "$(root)" || echo sudo)

install: programs
	rm -f build/release/install_manifest.txt # that of an earlier installation belongs to root
	umask 022 && $(as-owner) env DESTDIR="$(DESTDIR)" cmake --install build/release --prefix "$(prefix)"

uninstall:
	$(as-owner) rm -rf "$(root)/lib/brindle" "$(root)/bin/Brindle" "$(root)/share/applications/brindle.desktop" \
		"$(root)/share/icons/hicolor/scalable/apps/brindle.svg"

test:
	dependencies/install "$(CACHE)" packages.txt test-packages.txt
	$(call configure,test,-DBRINDLE_TESTS=ON)
	ninja -C build/test -j$(JOBS) $(if $(ONLY),test-$(ONLY_NAME))
	tests/support/run ctest --test-dir build/test -j$(JOBS) --output-on-failure --no-tests=error $(if $(ONLY),-R '^$(ONLY_NAME)$$')
	@tests/support/list-skipped build/test

# What `test` asks of MariaDB, asked of MySQL itself. No part of .ci/run: that server's version cannot be pinned.
test-mysql:
	dependencies/install "$(CACHE)" packages.txt test-packages.txt
	dependencies/install-mysql $(CACHE)/mysql
	for folder in engines/sql model tablemode inspectors; do \
		BRINDLE_MYSQL=$(CACHE)/mysql GTEST_FILTER='*MySQL*' $(MAKE) test ONLY=$$folder || exit; \
	done

# The program and the benchmarks, optimised.
release:
	dependencies/install "$(CACHE)" packages.txt test-packages.txt
	$(configure-release)
	cmake build/release
	ninja -C build/release -j$(JOBS)

bench: release
	dependencies/install "$(CACHE)" bench-packages.txt
	tests/support/run sh -ec 'for program in build/release/bench/$(ONLY)*; do $$program; done'

clang-format = find src tests bench -name '*.cpp' -o -name '*.h' | xargs -P$(JOBS) -n50 clang-format-19

format:
	$(clang-format) -i

check-format:
	dependencies/install "$(CACHE)" packages.txt
	$(clang-format) --dry-run --Werror
