# shellcheck shell=bash
# Builds libraries that this Debian release does not package, from Debian's own source packages, into a folder that all clones share.
# Sourced by tools/install_dependencies.sh.

cache_dir="${XDG_CACHE_HOME:-$HOME/.cache}/quillfaren"

# build_debian_source SUITE PACKAGE NAME [CMAKE OPTION…]: builds the package as that suite has it and installs it into
# $cache_dir/NAME, which appears only once everything is in it. The full output is in $cache_dir/NAME.log.
build_debian_source() {
    local suite=$1 package=$2 prefix="$cache_dir/$3" work="$cache_dir/source/$3" log="$cache_dir/$3.log"
    shift 3
    rm -rf "$work"
    mkdir -p "$work"
    if fetch_debian_source "$suite" "$package" "$work" > "$log" 2>&1 &&
        build_with_cmake "$work/tree" "$prefix" "$@" >> "$log" 2>&1; then
        rm -rf "$work" "$log"
    else
        tail -n 20 "$log" >&2
        echo "The full output is in $log." >&2
        return 1
    fi
}

# fetch_debian_source SUITE PACKAGE FOLDER: unpacks the package's source into FOLDER/tree.
# Works with apt's configured mirror and signature checks, in an apt state of its own: the system's sources stay as they are.
# The index of a suite in development expires after a week; one that a slow mirror still has serves just as well.
fetch_debian_source() {
    local suite=$1 package=$2 work=$3 mirror
    mkdir -p "$work"/{lists/partial,cache/archives/partial,sources}
    mirror=$(apt-get indextargets --format '$(REPO_URI)' 'Created-By: Packages' 'Component: main' 'Label: Debian' | head -n 1)
    [ -n "$mirror" ] || { echo "apt knows no Debian mirror: check /etc/apt." >&2; return 1; }
    echo "deb-src $mirror $suite main" > "$work/sources/source.list"
    local options=(-o "Dir::Etc::sourcelist=/dev/null" -o "Dir::Etc::sourceparts=$work/sources"
                   -o "Dir::State::lists=$work/lists" -o "Dir::Cache=$work/cache" -o "APT::Sandbox::User="
                   -o "Acquire::Check-Valid-Until=false")
    (cd "$work" && apt-get "${options[@]}" -qq update && apt-get "${options[@]}" -qq source --download-only "$package") &&
        dpkg-source --no-check -x "$work"/*.dsc "$work/tree"
}

# build_with_cmake SOURCE PREFIX [CMAKE OPTION…]
build_with_cmake() {
    local source=$1 prefix=$2
    shift 2
    cmake -S "$source" -B "$source/build-here" -G Ninja -DCMAKE_BUILD_TYPE=Release -DCMAKE_INSTALL_LIBDIR=lib \
        -DCMAKE_INSTALL_PREFIX="$prefix" "$@" &&
        cmake --build "$source/build-here" &&
        DESTDIR="$source/staged" cmake --install "$source/build-here" &&
        rm -rf "$prefix" && mv "$source/staged$prefix" "$prefix"
}
