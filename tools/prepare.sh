# Sourced by run.sh and test.sh: installs what is missing and builds.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."

packages=(
    g++ cmake ninja-build ccache mold pkg-config
    qt6-base-dev qt6-pdf-dev libqt6svg6-dev libqt6svg6 qt6-image-formats-plugins qt6-translations-l10n
    libsqlitecpp-dev libsqlite3-dev nlohmann-json3-dev libfmt-dev libboost-dev libicu-dev libssl-dev
    libxml2-dev libxslt1-dev libzip-dev libqpdf-dev libqrencode-dev libpng-dev libhpdf-dev libxlsxwriter-dev
    libgtest-dev libgmock-dev libbenchmark-dev
    weasyprint hyphen-de fonts-lato fonts-vollkorn fonts-inter fonts-noto-color-emoji python3-fonttools
    default-jre-headless libsaxonhe-java libfop-java
)

install_missing() {
    local missing=()
    for package in "$@"; do
        [ "$(dpkg-query -W -f='${db:Status-Status}' "$package" 2>/dev/null)" = installed ] || missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0
    local as_root=()
    [ "$(id -u)" = 0 ] || as_root=(sudo)
    echo "Installing: ${missing[*]}"
    "${as_root[@]}" apt-get update -qq
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}"
}

build() {
    cmake -S . -B build -G Ninja "$@" >build.log 2>&1 || { cat build.log; exit 1; }
    rm -f build.log
    cmake --build build
}
