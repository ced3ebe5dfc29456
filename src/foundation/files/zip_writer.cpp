/*
 * Collects ZIP entries with libzip and writes them in one closing step. Adding an entry registers
 * a source; the contents are read while `write` runs zip_close. Texts come from a callback source
 * that libzip leads through open, read and close. What a text's maker throws is parked in
 * `failure_`, which the text sources share with the writer, until `write` can rethrow it outside
 * of libzip. Without a successful `write` the archive is discarded.
 */
#include "foundation/files/zip_writer.h"

#include "foundation/safe_path.h"
#include "foundation/system_error.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <zip.h>

namespace orvedo {

namespace {

namespace fs = std::filesystem;

// One text while libzip asks for its size, reads it and lets it go.
class TextSource {
public:
    // Keeps a reference to the writer's `failure_`. That member is declared before `zip_` and so
    // outlives the sources the archive owns.
    TextSource(std::function<std::string()> make, std::exception_ptr& failure)
        : make_(std::move(make)), failure_(failure)
    {
        zip_error_init(&error_);
    }

    // Called by libzip for each step in the life of an entry's data; `self` is the object given to
    // zip_source_function. A step that fails answers -1 and leaves its reason in `error_`, which
    // libzip then fetches with ZIP_SOURCE_ERROR.
    static zip_int64_t answer(void* self, void* data, zip_uint64_t size, zip_source_cmd_t command)
    {
        auto* source = static_cast<TextSource*>(self);
        switch (command) {
        case ZIP_SOURCE_SUPPORTS:
            // Names the commands handled below; -1 ends the list.
            return zip_source_make_command_bitmap(ZIP_SOURCE_OPEN, ZIP_SOURCE_READ, ZIP_SOURCE_CLOSE,
                ZIP_SOURCE_STAT, ZIP_SOURCE_ERROR, ZIP_SOURCE_FREE, -1);
        case ZIP_SOURCE_STAT:
            return source->tell_size(static_cast<zip_stat_t*>(data));
        case ZIP_SOURCE_OPEN:
            return source->made() ? 0 : -1;
        case ZIP_SOURCE_READ:
            return source->read(static_cast<char*>(data), size);
        case ZIP_SOURCE_CLOSE:
            // Frees the text but keeps `size_`, so that a later question for the size does not
            // make the text again. A later open does.
            source->text_.reset();
            return 0;
        case ZIP_SOURCE_ERROR:
            return zip_error_to_data(&source->error_, data, size);
        case ZIP_SOURCE_FREE:
            // The one place that deletes the object created in `add_text`.
            delete source;
            return 0;
        default:
            zip_error_set(&source->error_, ZIP_ER_OPNOTSUPP, 0);
            return -1;
        }
    }

private:
    bool made()
    {
        // When the size was asked before the open, the text made for it is still here and is used
        // instead of making it twice.
        if (text_)
            return true;
        try {
            text_ = make_();
            size_ = text_->size();
            read_ = 0;
            return true;
        } catch (...) {
            failure_ = std::current_exception(); // none may pass through libzip
            zip_error_set(&error_, ZIP_ER_READ, 0);
            return false;
        }
    }

    zip_int64_t tell_size(zip_stat_t* stat)
    {
        if (!size_ && !made())
            return -1;
        zip_stat_init(stat);
        stat->size = *size_;
        stat->valid = ZIP_STAT_SIZE;
        return sizeof *stat;
    }

    zip_int64_t read(char* data, zip_uint64_t size)
    {
        // At the end of the text the count is 0, which tells libzip that nothing follows: 10 bytes
        // read in requests of 8 give 8, 2 and 0.
        const auto count = std::min<size_t>(size, text_->size() - read_);
        std::memcpy(data, text_->data() + read_, count);
        read_ += count;
        return static_cast<zip_int64_t>(count);
    }

    std::function<std::string()> make_;
    std::exception_ptr& failure_;
    zip_error_t error_;
    std::optional<std::string> text_;
    std::optional<size_t> size_;
    size_t read_ = 0;
};

void report_progress(zip_t*, double share, void* run)
{
    static_cast<const ZipWriter::Run*>(run)->progress(share);
}

int ask_cancelled(zip_t*, void* run)
{
    return static_cast<const ZipWriter::Run*>(run)->cancelled();
}

std::string reason_of(zip_error_t& error)
{
    // An errno is worded by `describe_system_error`; other errors have libzip's own text.
    return zip_error_system_type(&error) == ZIP_ET_SYS
        ? describe_system_error(std::error_code(zip_error_code_system(&error), std::generic_category()))
        : zip_error_strerror(&error);
}

}

ZipWriter::ZipWriter(fs::path target, Times times)
    : target_(std::move(target)), times_(times), zip_(nullptr, zip_discard)
{
    // A plain file name has an empty parent path; whatever error comes of that is passed over.
    std::error_code ignored;
    fs::create_directories(target_.parent_path(), ignored);
    // ZIP_TRUNCATE starts with an empty archive even when the target exists, so its old entries do
    // not mix with the new ones.
    zip_.reset(zip_open(from_path(target_).c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr));
    if (!zip_)
        throw ZipError("ZIP-Datei kann nicht angelegt werden: " + from_path(target_));
}

ZipWriter::~ZipWriter() = default;

void ZipWriter::add_file(const std::string& name, const fs::path& source)
{
    // The content is read only in `write`, so a missing file is reported here, while the caller
    // still knows which one it was adding.
    if (!is_file(source))
        throw ZipError("Datei für das ZIP-Archiv fehlt: " + from_path(source));
    add(name, zip_source_file(zip_.get(), from_path(source).c_str(), 0, -1));
}

void ZipWriter::add_text(const std::string& name, std::string text)
{
    // Answers a copy, so the text is still there if libzip opens the source a second time.
    add_text(name, [text = std::move(text)] { return text; });
}

void ZipWriter::add_text(const std::string& name, std::function<std::string()> make)
{
    add(name, zip_source_function(zip_.get(), TextSource::answer, new TextSource(std::move(make), failure_)));
}

void ZipWriter::add(const std::string& name, zip_source_t* source)
{
    // A name that is already in the archive is refused, as ZIP_FL_OVERWRITE is not given.
    const auto index = source ? zip_file_add(zip_.get(), name.c_str(), source, ZIP_FL_ENC_UTF_8) : -1;
    if (index < 0) {
        // libzip takes over a source only when adding succeeds, so a refused one is freed here.
        // For a null source this does nothing.
        zip_source_free(source);
        throw ZipError("Eintrag „" + name + "“ passt nicht in das ZIP-Archiv: " + zip_strerror(zip_.get()));
    }
    if (times_ == Times::fixed) {
        // A DOS date holds the day in bits 0 to 4, the month from bit 5 and the years since 1980
        // from bit 9, so this is 32 + 1 = 33 with year 0.
        constexpr zip_uint16_t FIRST_OF_JANUARY_1980 = (1 << 5) | 1;
        // Unix permissions sit in the upper 16 bits of the external attributes. One fixed value
        // keeps them from differing between archives of equal content.
        constexpr zip_uint32_t READABLE_FILE = 0644U << 16;
        const auto entry = static_cast<zip_uint64_t>(index);
        zip_file_set_dostime(zip_.get(), entry, 0, FIRST_OF_JANUARY_1980, 0);
        zip_file_set_external_attributes(zip_.get(), entry, 0, ZIP_OPSYS_UNIX, READABLE_FILE);
    }
}

bool ZipWriter::write(const Run& run)
{
    if (zip_get_num_entries(zip_.get(), 0) == 0)
        throw ZipError("Das ZIP-Archiv hätte keinen Inhalt."); // libzip would delete the target
    constexpr double STEP = 0.005;
    // libzip passes its state as a plain void pointer. The callbacks turn it back into a const
    // Run, so nothing is changed through it, and it is used only while this call lasts.
    auto* state = const_cast<Run*>(&run);
    if (run.progress)
        zip_register_progress_callback_with_state(zip_.get(), STEP, report_progress, nullptr, state);
    if (run.cancelled)
        zip_register_cancel_callback_with_state(zip_.get(), ask_cancelled, nullptr, state);
    if (zip_close(zip_.get()) == 0) {
        (void)zip_.release();
        return true;
    }
    // Both are taken before the reset, which frees the error together with the archive.
    const bool was_cancelled = zip_error_code_zip(zip_get_error(zip_.get())) == ZIP_ER_CANCELLED;
    const auto reason = reason_of(*zip_get_error(zip_.get()));
    zip_.reset();
    // The maker's own exception goes first: libzip knows it only as a read error.
    if (failure_)
        std::rethrow_exception(failure_);
    if (!was_cancelled)
        throw ZipError("ZIP-Datei konnte nicht geschrieben werden: " + reason);
    return false;
}

}
