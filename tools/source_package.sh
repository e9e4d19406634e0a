# Builds libraries that this Debian release does not package, from Debian's own source packages.
# Sourced by tools/install_dependencies.sh.

cache_dir="${XDG_CACHE_HOME:-$HOME/.cache}/quillfaren"

# fetch_debian_source SUITE PACKAGE: unpacks the package's source and prints the folder.
# Works with apt's configured mirror and signature checks, in an apt state of its own: the system's sources stay as they are.
fetch_debian_source() {
    local suite=$1 package=$2
    local work="$cache_dir/source/$package"
    rm -rf "$work"
    mkdir -p "$work"/{lists/partial,cache/archives/partial,sources}
    local mirror
    mirror=$(apt-get indextargets --format '$(REPO_URI)' 'Created-By: Packages' | head -n 1)
    [ -n "$mirror" ] || { echo "apt knows no package mirror: check /etc/apt." >&2; return 1; }
    echo "deb-src $mirror $suite main" > "$work/sources/source.list"
    local options=(-o "Dir::Etc::sourcelist=/dev/null" -o "Dir::Etc::sourceparts=$work/sources"
                   -o "Dir::State::lists=$work/lists" -o "Dir::Cache=$work/cache" -o "APT::Sandbox::User=")
    (cd "$work" && apt-get "${options[@]}" -qq update && apt-get "${options[@]}" -qq source --download-only "$package") >&2 || return 1
    dpkg-source --no-check -x "$work"/*.dsc "$work/tree" >&2 || return 1
    echo "$work/tree"
}

# build_with_cmake SOURCE PREFIX [CMAKE OPTION…]: the prefix appears only once everything is installed.
build_with_cmake() {
    local source=$1 prefix=$2
    shift 2
    cmake -S "$source" -B "$source/build-here" -G Ninja -DCMAKE_BUILD_TYPE=Release -DCMAKE_INSTALL_LIBDIR=lib \
        -DCMAKE_INSTALL_PREFIX="$prefix" "$@" >&2 &&
        cmake --build "$source/build-here" >&2 &&
        DESTDIR="$source/staged" cmake --install "$source/build-here" >&2 &&
        mkdir -p "$(dirname "$prefix")" && rm -rf "$prefix" && mv "$source/staged$prefix" "$prefix"
}
