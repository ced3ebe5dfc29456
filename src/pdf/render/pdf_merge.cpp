/*
 * Puts the attachments of a document where its mode wants them: "MERGE" appends their pages to the
 * finished PDF, "SEPARATE" copies the files into a folder beside it. Each public function does
 * nothing in another mode, so both can be called in turn. Both sort out unusable files through
 * `existing_files` and return the names of those that did not make it, so that a failed attachment
 * does not cost the document.
 */
#include "pdf/render/pdf_merge.h"

#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/system_error.h"
#include "foundation/text.h"
#include "pdf/render/attachment_files.h"
#include "pdf/render/foreign_pdf.h"
#include "platform/file.h"

#include <fmt/format.h>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFPageDocumentHelper.hh>
#include <qpdf/QPDFWriter.hh>

namespace orvedo::pdf {

namespace {

namespace fs = std::filesystem;

const Logger LOG("pdf_attachments");

// An attachment without a path can only be reported by the name it was given.
std::string name_of(const AttachmentFile& file)
{
    return file.path.empty() ? file.name : from_path(file.path.filename());
}

// The attached files that exist and are not the document itself.
std::vector<AttachmentFile> existing_files(
    const Json& attachments, const fs::path& target, MissingAttachments& missing, const char* step)
{
    // Sorts each file into one of three fates: the output itself is skipped and not reported, a
    // file that is not there goes into `missing`, and the rest is returned in its old order.
    std::vector<AttachmentFile> files;
    std::error_code error;
    for (auto& file : attachment_files(attachments)) {
        // Canonical paths are compared so that two spellings of one file match; otherwise a
        // document could be attached to itself.
        if (platform::canonical_path(file.path) == platform::canonical_path(target))
            LOG.warning("{} skip output path: {}", step, from_path(file.path));
        else if (file.path.empty() || !fs::is_regular_file(file.path, error)) {
            LOG.warning("{} not found: {}", step, from_path(file.path));
            missing.push_back(name_of(file));
        } else {
            files.push_back(std::move(file));
        }
    }
    return files;
}

// Goes by the extension alone, in either case. Whether the content is a PDF shows when it is
// opened for merging.
bool is_pdf(const AttachmentFile& file)
{
    return to_lower(from_path(file.path.extension())) == ".pdf";
}

// Appends the files in order and replaces `document` with the result. An attachment that cannot be
// read is noted in `missing` and the next one follows; trouble with the document itself or with
// writing is thrown to the caller.
void write_merged(const fs::path& document, const std::vector<AttachmentFile>& files,
    MissingAttachments& missing, const std::function<bool()>& cancelled)
{
    QPDF merged;
    merged.processFile(from_path(document).c_str());
    QPDFPageDocumentHelper pages(merged);
    std::vector<std::unique_ptr<ForeignPdf>> sources; // pages refer to them until everything is written
    for (const auto& file : files) {
        try {
            auto& source = *sources.emplace_back(std::make_unique<ForeignPdf>(file.path, cancelled));
            // The false places the page after the last one, which keeps the attachments in their
            // order.
            for (auto& page : QPDFPageDocumentHelper(source.document()).getAllPages())
                pages.addPage(page, false);
        } catch (const std::exception& error) {
            LOG.warning("PDF merge failed for attachment: {} ({})", from_path(file.path), error.what());
            missing.push_back(name_of(file));
        }
    }

    // A classic cross-reference table, and line ends before `endstream` as PDF/A asks for.
    QPDFWriter writer(merged);
    // The result is built in memory because `document` is still being read as the source while the
    // writer works.
    writer.setOutputMemory();
    writer.setObjectStreamMode(qpdf_o_disable);
    writer.setNewlineBeforeEndstream(true);
    writer.write();
    const auto content = writer.getBufferSharedPointer();
    merged.closeInputSource(); // Windows replaces no file that is open
    platform::write_file_atomic(
        document, {reinterpret_cast<const char*>(content->getBuffer()), content->getSize()});
}

// Never picks a name that is taken: a second "plan.pdf" becomes "plan__2.pdf", a third
// "plan__3.pdf".
fs::path free_name(const fs::path& folder, const fs::path& name)
{
    auto candidate = folder / name;
    for (int count = 2; fs::exists(candidate); ++count)
        candidate = folder
            / to_path(fmt::format("{}__{}{}", from_path(name.stem()), count, from_path(name.extension())));
    return candidate;
}

// Answers its line in the list of copies.
std::string copy_file(const AttachmentFile& file, const fs::path& folder)
{
    // Made only when there is something to copy, so a document without usable attachments gets no
    // empty folder.
    fs::create_directories(folder);
    const auto target = free_name(folder, file.path.filename());
    platform::copy_file_with_time(file.path, target);
    return fmt::format("{} -> {}", from_path(file.path), from_path(target));
}

// The system's reason is one that the user can mend, such as a full disk.
std::string with_reason(const std::string& name, const std::exception& error)
{
    const auto* of_system = dynamic_cast<const std::system_error*>(&error);
    return of_system ? fmt::format("{} ({})", name, describe_system_error(of_system->code())) : name;
}

}

// `document` is the file that gets changed; `target` serves only to recognise the output among the
// attachments. Files that are no PDF cannot be merged and are reported as missing.
MissingAttachments merge_pdf_attachments(const Json& attachments, const fs::path& document,
    const fs::path& target, const std::function<bool()>& cancelled)
{
    MissingAttachments missing;
    if (attachment_mode(attachments) != "MERGE")
        return missing;
    std::vector<AttachmentFile> files;
    for (auto& file : existing_files(attachments, target, missing, "[PDF-MERGE]")) {
        if (is_pdf(file))
            files.push_back(std::move(file));
        else
            missing.push_back(name_of(file));
    }
    // Without a PDF to append, the document is not rewritten at all.
    if (files.empty())
        return missing;
    try {
        write_merged(document, files, missing, cancelled);
        LOG.info("PDF merge completed: {} attachment(s) appended.", files.size());
    } catch (const std::exception& error) {
        LOG.error("PDF merge failed: {}", error.what());
        // After such a failure no attachment is in the document, so the partial list is dropped
        // and every attached file is reported, with the system's reason if there is one.
        missing.clear();
        for (const auto& file : attachment_files(attachments))
            missing.push_back(with_reason(name_of(file), error));
    }
    return missing;
}

MissingAttachments export_separate_attachments(const Json& attachments, const fs::path& target)
{
    MissingAttachments missing;
    if (attachment_mode(attachments) != "SEPARATE")
        return missing;
    const auto* step = target.extension() == ".xml" ? "[XML-ATTACH]" : "[PDF-SEPARATE]";
    // For "out/R1.pdf" the copies go to "out/R1_attachments". The path is made absolute first,
    // since a bare file name has no parent folder.
    const auto folder
        = platform::absolute_path(target).parent_path() / to_path(from_path(target.stem()) + "_attachments");
    std::vector<std::string> copies;
    // Each copy has its own try block, so one failure does not keep the following files from being
    // copied.
    for (const auto& file : existing_files(attachments, target, missing, step))
        try {
            copies.push_back(copy_file(file, folder));
        } catch (const std::exception& error) {
            LOG.warning("{} copy failed: {} ({})", step, from_path(file.path), error.what());
            missing.push_back(with_reason(name_of(file), error));
        }
    try {
        // The copies are complete without their list, so a failure here is only logged and adds
        // nothing to `missing`.
        if (!copies.empty())
            platform::write_file_atomic(folder / "attachments_manifest.txt", join(copies, "\n"));
    } catch (const std::exception& error) {
        LOG.warning("{} no list of the copies: {}", step, error.what());
    }
    LOG.info("{} copied={} dir={}", step, copies.size(), from_path(folder));
    return missing;
}

}
