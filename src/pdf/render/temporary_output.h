#pragma once

#include <filesystem>
#include <string>
#include <system_error>

namespace orvedo::pdf {

// A file beside its target that takes the target's place only when it is finished; otherwise it goes.
class TemporaryOutput {
public:
    // Creates the target's folder.
    explicit TemporaryOutput(const std::filesystem::path& target);
    ~TemporaryOutput();
    TemporaryOutput(const TemporaryOutput&) = delete;
    TemporaryOutput& operator=(const TemporaryOutput&) = delete;

    const std::filesystem::path& path() const { return path_; }
    void commit();

private:
    std::filesystem::path target_;
    std::filesystem::path path_;
};

// Why the file that the user wants cannot be written, and what he can do.
std::string describe_unwritten(const std::system_error& error);

}
