# For people in a hurry: each target installs what is missing, builds what has changed, and does what it says.
# For more, use the presets directly: cmake --preset NAME && cmake --build --preset NAME.

# $(call build,PRESET[,TARGET])
build = @scripts/install-dependencies
build += && { [ -e build/$(1)/build.ninja ] || cmake --preset $(1); }
build += && cmake --build --preset $(1) $(if $(2),--target $(2))

check = ctest --preset $(1) --parallel $$(nproc)

.PHONY: run test asan tsan bench try-definitions format lint

run:
	$(call build,release,client_program server_program)
	@exec build/tarvel/client

test:
	$(call build,release)
	@$(call check,release)

asan tsan:
	$(call build,$@)
	@$(call check,$@)

bench:
	@scripts/install-dependencies nginx-light wrk
	$(call build,release,benchmarks)
	@for program in build/release/bench/*; do echo "== $${program##*/}"; $$program || exit; done

try-definitions:
	@scripts/install-dependencies mediawiki php-cli php-sqlite3
	$(call build,debug,test_client_downloader)
	@scripts/try-definitions build/debug/tests/test_client_downloader --gtest_filter='DefaultDefinitions*'

format:
	@scripts/install-dependencies
	@git ls-files '*.h' '*.cpp' | xargs clang-format-19 -i

lint:
	@scripts/install-dependencies clang-tidy-19
	$(call build,debug)
	@scripts/lint $(BASE)
