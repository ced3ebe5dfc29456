#pragma once

#include <filesystem>
#include <fstream>
#include <string_view>

namespace orvedo::platform {

// A new file that is written piece by piece: whole once it is finished, else not there. Of a full disk the
// standard library says nothing, or that the device has failed; this throws std::system_error with the
// reason.
class WholeFile {
public:
    explicit WholeFile(std::filesystem::path path);
    ~WholeFile();
    WholeFile(const WholeFile&) = delete;
    WholeFile& operator=(const WholeFile&) = delete;

    void write(std::string_view piece);
    void finish();

private:
    void require_success() const;

    std::filesystem::path path_;
    std::ofstream stream_;
    bool is_finished_ = false;
};

}
