#pragma once

#include <exception>
#include <filesystem>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>

struct zip;
struct zip_source;

namespace orvedo {

struct ZipError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Collects entries and writes them in one go, beside the target and then over it: whatever happens before the
// end, an older file stays as it was and no new one is left. Failures throw ZipError with the German message.
class ZipWriter {
public:
    // Entries carry their file's time, or all the same one: then equal content gives equal bytes.
    enum class Times { real, fixed };

    explicit ZipWriter(std::filesystem::path target, Times times = Times::real);
    ~ZipWriter();
    ZipWriter(const ZipWriter&) = delete;
    ZipWriter& operator=(const ZipWriter&) = delete;

    // Names are folders and file separated by "/". The file is read by `write` and must live until then.
    void add_file(const std::string& name, const std::filesystem::path& source);
    void add_text(const std::string& name, std::string text);
    // Made when its turn comes and forgotten after it: thousands of texts need no memory together.
    void add_text(const std::string& name, std::function<std::string()> make);

    struct Run {
        std::function<void(double share_done)> progress; // from 0 to 1
        std::function<bool()> cancelled;
    };
    // Called once. False when it was cancelled. What a text's maker throws comes out here.
    bool write(const Run& run = {});

private:
    void add(const std::string& name, zip_source* source);

    std::filesystem::path target_;
    Times times_;
    std::exception_ptr failure_;
    std::unique_ptr<zip, void (*)(zip*)> zip_;
};

}
