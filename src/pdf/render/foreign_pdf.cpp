#include "pdf/render/foreign_pdf.h"

#include "foundation/safe_path.h"

#include <chrono>
#include <qpdf/FileInputSource.hh>

namespace orvedo::pdf {

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds PATIENCE{20};

class PatientFile final : public FileInputSource {
public:
    PatientFile(const std::filesystem::path& path, std::function<bool()> cancelled)
        : FileInputSource(from_path(path).c_str()), cancelled_(std::move(cancelled))
    {
    }

    size_t read(char* buffer, size_t length) override
    {
        if (is_watched_)
            has_given_up_ = has_given_up_ || Clock::now() > end_ || (cancelled_ && cancelled_());
        require_patience();
        return FileInputSource::read(buffer, length);
    }

    // The library takes an object that it could not read for an empty one, and goes on.
    void require_patience() const
    {
        if (has_given_up_)
            throw std::runtime_error("reading the PDF was given up");
    }
    // What is left is copying content, which takes as long as the file is large.
    void end_watch()
    {
        require_patience();
        is_watched_ = false;
    }

private:
    std::function<bool()> cancelled_;
    Clock::time_point end_ = Clock::now() + PATIENCE;
    bool is_watched_ = true;
    bool has_given_up_ = false;
};

}

ForeignPdf::ForeignPdf(const std::filesystem::path& path, std::function<bool()> cancelled)
{
    const auto file = std::make_shared<PatientFile>(path, std::move(cancelled));
    document_.setSuppressWarnings(true);
    document_.processInputSource(file);
    document_.getAllObjects();
    file->end_watch();
}

}
