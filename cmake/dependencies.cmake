# Libraries that the distribution does not package are built by tools/install_dependencies.sh into a per-user cache.

if(DEFINED ENV{XDG_CACHE_HOME})
    set(QUILLFAREN_CACHE $ENV{XDG_CACHE_HOME}/quillfaren)
else()
    set(QUILLFAREN_CACHE $ENV{HOME}/.cache/quillfaren)
endif()
list(APPEND CMAKE_PREFIX_PATH ${QUILLFAREN_CACHE}/sdl3 ${QUILLFAREN_CACHE}/libjpeg-turbo)

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(SDL3 REQUIRED CONFIG)
find_package(libjpeg-turbo 3 REQUIRED CONFIG)
find_package(spdlog REQUIRED CONFIG)
find_package(fmt REQUIRED CONFIG)
find_package(nlohmann_json REQUIRED CONFIG)
find_package(Eigen3 REQUIRED CONFIG)
find_package(Freetype REQUIRED)
find_package(OpenGL REQUIRED COMPONENTS OpenGL)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
pkg_check_modules(LIBRAW REQUIRED IMPORTED_TARGET libraw_r)

# Buffers and their memory need Halide's runtime header alone; the runtime itself comes with the image pipelines.
find_path(HALIDE_RUNTIME_INCLUDE HalideRuntime.h PATH_SUFFIXES halide19 halide14 REQUIRED)
add_library(halide_headers INTERFACE)
target_include_directories(halide_headers SYSTEM INTERFACE ${HALIDE_RUNTIME_INCLUDE})
pkg_check_modules(HARFBUZZ REQUIRED IMPORTED_TARGET harfbuzz)
