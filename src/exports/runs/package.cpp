/*
 * Builds a package as a ZIP file or as a folder behind one Writer interface. Package is a light
 * handle: below gives another with a longer prefix and the same writer, which keeps the list of
 * files with their sizes and hashes. A text can be made from that list and sees only what was
 * added before it, so checksums and manifests belong at the end. The ZIP form makes its texts
 * while finish writes, the folder form at once.
 */
#include "exports/runs/package.h"

#include "exports/runs/file_names.h"
#include "foundation/files/archive.h"
#include "foundation/files/file_copy.h"
#include "foundation/files/zip_writer.h"
#include "foundation/hash.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <algorithm>
#include <optional>
#include <span>

namespace orvedo::exports {

namespace {

namespace fs = std::filesystem;

constexpr const char* PACKING = "Dateien werden gepackt";

ExportError unreadable(const fs::path& file)
{
    return ExportError("Die Datei „" + from_path(file) + "“ kann nicht gelesen werden.");
}

PackedFile measure(const std::string& path, const fs::path& source)
{
    const auto digest = sha256_file(source);
    std::error_code error;
    const auto size = fs::file_size(source, error);
    if (!digest || error)
        throw unreadable(source);
    return {path, size, *digest};
}

// Folders before their neighbours' longer names: "a/z" stands before "a-b/c".
std::string sort_key(const std::string& path)
{
    // A slash would sort behind "-" and "."; the control character sorts before both.
    return replace_all(fold(path), "/", "\x01");
}

}

class Package::Writer {
public:
    explicit Writer(const ExportJob& job) : job_(job) { }
    virtual ~Writer() = default;

    virtual void add_file(const std::string& path, const fs::path& source) = 0;
    virtual void add_text(const std::string& path, std::function<std::string()> make) = 0;
    virtual fs::path finish() = 0;

    size_t size() const { return files_.size(); }

    std::vector<PackedFile> files(const std::string& prefix) const
    {
        std::vector<std::pair<std::string, const PackedFile*>> below;
        for (const auto& file : std::span(files_).first(turn_.value_or(files_.size())))
            if (file.path.starts_with(prefix))
                below.emplace_back(sort_key(file.path), &file);
        std::ranges::sort(below);
        std::vector<PackedFile> found;
        for (const auto& [key, file] : below)
            found.push_back({file->path.substr(prefix.size()), file->size, file->sha256});
        return found;
    }

protected:
    // The text of the file at that index, which sees only what stands before it.
    std::string make_text(size_t index, const std::function<std::string()>& make)
    {
        job_.check_cancelled();
        // Has to be set before make, which may ask for files. Size and hash follow after it, so a
        // text cannot list itself.
        turn_ = index;
        auto text = make();
        turn_.reset();
        files_[index].size = text.size();
        files_[index].sha256 = sha256_hex(text);
        return text;
    }

    // Held by reference: the job must outlive the package.
    const ExportJob& job_;
    std::vector<PackedFile> files_;
    std::optional<size_t> turn_;
};

class Package::ZipPackage final : public Package::Writer {
public:
    ZipPackage(const fs::path& target, const ExportJob& job) : Writer(job), target_(target), zip_(target) { }

    void add_file(const std::string& path, const fs::path& source) override
    {
        job_.check_cancelled();
        files_.push_back(measure(path, source));
        zip_.add_file(path, source);
    }

    void add_text(const std::string& path, std::function<std::string()> make) override
    {
        // The entry takes its place now, and size and hash are filled in when the text is made.
        // The index stays right while files_ grows, which a pointer would not.
        files_.push_back({.path = path});
        zip_.add_text(path,
            [this, index = files_.size() - 1, make = std::move(make)] { return make_text(index, make); });
    }

    fs::path finish() override
    {
        const auto progress = [&](double share) {
            if (job_.progress)
                job_.progress(PACKING, share);
        };
        if (!zip_.write({.progress = progress, .cancelled = job_.cancelled}))
            throw ExportCancelled();
        return target_;
    }

private:
    fs::path target_;
    ZipWriter zip_;
};

class Package::FolderPackage final : public Package::Writer {
public:
    // The temporary folder lies beside the target, so the final move stays within one parent
    // folder. Random digits keep simultaneous exports to the same target apart.
    FolderPackage(const fs::path& target, const ExportJob& job)
        : Writer(job), target_(target),
          temporary_(target.parent_path()
              / to_path("." + from_path(target.filename()) + "." + to_hex(random_bytes(4))))
    {
        fs::create_directories(temporary_);
    }

    ~FolderPackage() override
    {
        std::error_code ignored;
        if (!finished_)
            fs::remove_all(temporary_, ignored);
    }

    void add_file(const std::string& path, const fs::path& source) override
    {
        job_.report(PACKING, 0, 0);
        if (!is_file(source))
            throw unreadable(source);
        const auto copy = place(path);
        copy_file_atomic(source, copy);
        // Measured from the copy, so that the hash is that of the bytes in the package.
        files_.push_back(measure(path, copy));
    }

    void add_text(const std::string& path, std::function<std::string()> make) override
    {
        files_.push_back({.path = path});
        platform::write_file_atomic(place(path), make_text(files_.size() - 1, make));
    }

    fs::path finish() override
    {
        job_.check_cancelled();
        // Looked up only now, as the name may have been taken while files were copied. The folder
        // can end up as "Paket_2", so callers must go by the path returned.
        const auto free = free_path(target_);
        platform::replace_file(temporary_, free);
        // Set after the move: if that throws, the destructor still clears the temporary folder.
        finished_ = true;
        return free;
    }

private:
    fs::path place(const std::string& path) const
    {
        const auto inside = resolve_inside(temporary_, path);
        // Besides paths that resolve_inside turns down, this refuses a second entry of the same
        // path, which would otherwise replace the first while both stay listed.
        if (!inside || fs::exists(*inside))
            throw ExportError("Eintrag „" + path + "“ passt nicht in das Paket.");
        return *inside;
    }

    fs::path target_;
    fs::path temporary_;
    bool finished_ = false;
};

Package::Package(Form form, const fs::path& target, const ExportJob& job)
{
    if (form == Form::zip)
        writer_ = std::make_shared<ZipPackage>(target, job);
    else
        writer_ = std::make_shared<FolderPackage>(target, job);
}

Package::Package(std::shared_ptr<Writer> writer, std::string prefix)
    : writer_(std::move(writer)), prefix_(std::move(prefix))
{
}

Package Package::below(const std::string& folder) const
{
    return {writer_, prefix_ + folder + "/"};
}

void Package::add_file(const std::string& name, const fs::path& source) const
{
    writer_->add_file(prefix_ + name, source);
}

void Package::add_text(const std::string& name, std::string text) const
{
    add_text(name, [text = std::move(text)] { return text; });
}

void Package::add_text(const std::string& name, std::function<std::string()> make) const
{
    writer_->add_text(prefix_ + name, std::move(make));
}

// Listed paths are relative to this handle: below "a", the file "a/x.pdf" is listed as "x.pdf".
void Package::add_listing(const std::string& name, Listing make) const
{
    // The writer is held by a plain pointer, because the ZIP form stores this function: with a
    // shared_ptr in it the writer would own itself and never be freed.
    add_text(name, [make = std::move(make), prefix = prefix_, writer = writer_.get()] {
        return make(writer->files(prefix));
    });
}

size_t Package::size() const
{
    // Counts the files of the whole package, whichever handle is asked.
    return writer_->size();
}

fs::path Package::finish() const
{
    return writer_->finish();
}

std::string render_checksums(const std::vector<PackedFile>& files)
{
    std::string text;
    for (const auto& file : files)
        text += file.sha256 + " *" + file.path + "\n";
    return text;
}

// The manifest is first rendered with null for its files, and the entries are then written one by
// one in that place, so no JSON tree of all files is built. Keys that follow go into rest. The
// manifest must be an object and to_pretty_json must indent by two blanks, or KEY is not found.
std::string manifest_text(const Json& manifest, const std::vector<PackedFile>& files,
    const std::function<Json(const PackedFile&)>& entry)
{
    constexpr std::string_view KEY = "\n  \"files\": "; // only a key of the first level stands there
    constexpr std::string_view NONE = "null";
    constexpr size_t USUAL_ENTRY = 400;
    auto head = manifest;
    head["files"] = nullptr;
    auto text = to_pretty_json(head);
    const auto place = text.find(KEY) + KEY.size();
    const auto rest = text.substr(place + NONE.size());
    text.resize(place);
    text.reserve(place + files.size() * USUAL_ENTRY + rest.size());
    text += '[';
    for (const auto& file : files) {
        text += &file == &files.front() ? "\n    " : ",\n    ";
        // JSON escapes line breaks within strings, so only those of the layout are indented.
        text += replace_all(to_pretty_json(entry(file)), "\n", "\n    ");
    }
    text += files.empty() ? "]" : "\n  ]";
    text += rest;
    return text;
}

}
