#pragma once

#include "foundation/files/archive.h"
#include "foundation/hash.h"
#include "foundation/text.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::test {

// Unpacks a package and checks every list of checksums in it, as `sha256sum -c` does from the folder that the
// list belongs to. Answers where the package was unpacked.
inline std::filesystem::path unpack_and_verify(
    const std::filesystem::path& zip, const std::filesystem::path& place)
{
    EXPECT_TRUE(safe_extract_zip(zip, place)) << zip;
    size_t lists = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(place)) {
        if (entry.path().filename() != "checksums.sha256")
            continue;
        ++lists;
        auto folder = entry.path().parent_path();
        if (folder.filename() == "manifest" || folder.filename() == "meta")
            folder = folder.parent_path();
        for (const auto& line : split(read_text(entry.path()), "\n")) {
            if (line.empty())
                continue;
            EXPECT_EQ(sha256_file(folder / line.substr(66)).value_or("fehlt"), line.substr(0, 64)) << line;
        }
    }
    EXPECT_GT(lists, 0U) << zip;
    return place;
}

}
