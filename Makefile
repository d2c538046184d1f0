# make demo and make test work on a new Debian machine: they install missing packages, build, and run.
PACKAGES = g++ cmake ninja-build pkg-config libgdal-dev libproj-dev gdal-bin python3-gdal python3-numpy libgtest-dev \
           nlohmann-json3-dev libpugixml-dev libopencv-core-dev libopencv-ml-dev libopencv-dnn-dev libeigen3-dev \
           libmd-dev libgeos-dev proj-data zlib1g-dev libminizip-dev libboost-dev python3-dev pybind11-dev \
           python3-netcdf4 libonnx-dev libprotobuf-dev
PRESET ?= release
BUILD = build/$(PRESET)
# Packages that only some builds and the checks need.
CLANG = clang libclang-rt-dev mold
PACKAGES += $(if $(filter quick asan fuzz,$(PRESET)),$(CLANG))
test readme: PACKAGES += python3-scipy python3-sklearn python3-opencv
test: PACKAGES += python3-distributed libcpp-httplib-dev libjs-leaflet
check-format format: PACKAGES += clang-format git
tidy: PACKAGES += $(CLANG) clang-tidy

.PHONY: demo readme test sanitize bench configure packages format check-format check-includes tidy

demo: configure
	@cmake --build --preset $(PRESET) --target render
	examples/demo.sh $(BUILD)/render

readme: demo
	.ci/run-readme $(BUILD)/render

test: configure
	@cmake --build --preset $(PRESET)
	ctest --preset $(PRESET) --parallel $$(nproc)

sanitize:
	$(MAKE) test PRESET=asan

bench: configure
	@cmake --build --preset $(PRESET) --target render bench_binding
	bench/run.py --render $(BUILD)/render

configure: packages
	@cmake --preset $(PRESET) -DCMAKE_CXX_COMPILER_LAUNCHER=$$(command -v ccache || true) > /dev/null

packages:
	@missing=$$(for p in $(PACKAGES); do \
	    dpkg-query -W -f='$${Status}' $$p 2>/dev/null | grep -q 'install ok' || echo $$p; done); \
	if [ -n "$$missing" ]; then \
	    sudo=$$([ $$(id -u) = 0 ] || echo sudo); \
	    $$sudo apt-get update -q && DEBIAN_FRONTEND=noninteractive $$sudo apt-get install -y -q --no-install-recommends $$missing; \
	fi

format: packages
	git ls-files '*.h' '*.cpp' | xargs clang-format -i

check-format: packages
	git ls-files '*.h' '*.cpp' | xargs -P $$(nproc) -n 50 clang-format --dry-run -Werror

check-includes: packages
	.ci/check-includes

# Checks the whole library, or some files: make tidy FILES=functions/terrain
tidy: packages
	@cmake --preset tidy > /dev/null
	run-clang-tidy -p build/tidy -quiet -j $$(nproc) $(FILES)
