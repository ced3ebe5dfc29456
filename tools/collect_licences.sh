#!/bin/bash
# Renews the licence texts that go along with every copy of the program, from the installed Debian packages.
# THIRDPARTY_LICENSES_INDEX.md names the file of each component.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/../resources/resources/third_party_licenses"

packages=(
    qt6-base-dev qt6-pdf-dev libqt6svg6 qt6-image-formats-plugins qt6-translations-l10n
    libsqlitecpp-dev libsqlite3-dev nlohmann-json3-dev libfmt-dev libicu-dev libssl-dev
    libxml2-dev libxslt1-dev libzip-dev libqpdf-dev libqrencode-dev libpng-dev libhpdf-dev libxlsxwriter-dev
    libsaxonhe-java libfop-java libbatik-java libxmlgraphics-commons-java libcommons-io-java libcommons-logging-java
    fonts-inter fonts-lato fonts-vollkorn weasyprint
)
# The texts to which those of the packages refer.
licences=(Apache-2.0 CC0-1.0 GPL-2 GPL-3 LGPL-2 LGPL-2.1 LGPL-3 MPL-1.1 MPL-2.0)

rm -rf texts
mkdir texts
for package in "${packages[@]}"; do
    cp "/usr/share/doc/$package/copyright" "texts/$package.txt"
done
for licence in "${licences[@]}"; do
    cp "/usr/share/common-licenses/$licence" "texts/$licence.txt"
done
# Boost's own file lists two megabytes of authors of all its libraries under this one licence.
awk 'BEGIN { RS = "" } /^License: BSL-1.0\n ./ { print; exit }' /usr/share/doc/libboost1.*-dev/copyright >texts/BSL-1.0.txt
chmod 644 texts/*
