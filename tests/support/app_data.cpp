/*
 * Gives a test its own application-data folder by pointing an environment variable at a new
 * temporary folder, and puts the former value back at the end. The variable belongs to the whole
 * process, so overlapping objects must end in reverse order.
 */
#include "support/app_data.h"

#include "foundation/hash.h"
#include "platform/file.h"
#include "platform/identity.h"

#include <cstdlib>

namespace orvedo::test {

namespace {

constexpr const char* APPDATA_VARIABLE = "LOCALAPPDATA";

// Official packages have long names, and the program refuses paths that Windows could not open.
std::filesystem::path new_short_folder()
{
    constexpr size_t LONGEST = 30;
    constexpr size_t DIGITS = 8;
    // With at most 30 characters for the base, 13 for "/orvedo-test-" and 8 digits, the folder's
    // path stays within 51.
    const auto usual = std::filesystem::temp_directory_path();
    return (usual.native().size() > LONGEST ? "/tmp" : usual)
        / ("orvedo-test-" + random_uuid().substr(0, DIGITS));
}

}

TemporaryAppData::TemporaryAppData()
    : folder_(new_short_folder()), former_(platform::environment(APPDATA_VARIABLE))
{
    // This creates folder_ as well, but not root(): a test that needs it there must create it.
    std::filesystem::create_directories(scratch());
    ::setenv(APPDATA_VARIABLE, folder_.c_str(), 1);
}

TemporaryAppData::~TemporaryAppData()
{
    if (former_.empty())
        ::unsetenv(APPDATA_VARIABLE);
    else
        ::setenv(APPDATA_VARIABLE, former_.c_str(), 1);
    std::error_code error;
    // The overload with an error code reports a failed removal without throwing, which a
    // destructor must not do.
    std::filesystem::remove_all(folder_, error);
}

void write_text(const std::filesystem::path& path, const std::string& text)
{
    platform::write_file_atomic(path, text);
}

std::string read_text(const std::filesystem::path& path)
{
    return platform::read_file(path).text;
}

std::filesystem::path standards_data(const std::string& relative)
{
    const auto folder = platform::environment("ORVEDO_TEST_DATA");
    const auto root = folder.empty() ? std::filesystem::path(ORVEDO_SOURCE_DIR) / "../shared/data"
                                     : std::filesystem::path(folder);
    const auto path = std::filesystem::weakly_canonical(root / relative);
    return std::filesystem::exists(path) ? path : std::filesystem::path();
}

}
