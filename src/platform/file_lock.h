#pragma once

#include <cstdint>
#include <filesystem>

namespace orvedo::platform {

// Keeps other programs, and other holders in this one, out for as long as it lives. The system frees it when
// the process ends, however it ends; the file stays.
class FileLock {
public:
    explicit FileLock(const std::filesystem::path& path);
    ~FileLock();
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

    // False when somebody else holds it or the file cannot be opened.
    bool is_held() const { return handle_ != NONE; }

private:
    static constexpr std::intptr_t NONE = -1;

    std::intptr_t handle_ = NONE;
};

}
