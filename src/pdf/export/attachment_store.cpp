/*
 * Copies picked files into the attachments folder, finds them again from their entries, and tells
 * what stands in the way of using them in a PDF. `keep_attachment` makes the entry that
 * `attachment_path` later resolves; the label and the concerns build on that path. Pictures of
 * specifications get only a new path here, and writing them is left to the caller.
 */
#include "pdf/export/attachment_store.h"

#include "foundation/files/file_copy.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "pdf/files/verapdf.h"
#include "pdf/letter/specification_page.h"
#include "pdf/render/attachment_files.h"
#include "sales/files/picked_files.h"
#include "sales/files/stored_name.h"
#include "sales/form/form_load.h"

namespace orvedo::pdf {

namespace fs = std::filesystem;

namespace {

const Logger LOG("document_attachments");

constexpr const char* KEPT_FOLDER = "editor";
constexpr const char* DEFAULT_SPEC_TITLE = "Excel-Spezifikation";
constexpr std::chrono::seconds CHECK_TIME(15);

constexpr const char* NOT_A_PDF
    = "Im Modus MERGE sind für ZUGFeRD/PDF-A nur PDF-Anhänge geeignet. Bitte wählen Sie im Dokumenteditor "
      "als Anhangmethode 'SEPARATE'.";
constexpr const char* NOT_PDFA
    = "Der gewählte MERGE-PDF-Anhang ist voraussichtlich nicht PDF/A-konform. Bitte wählen Sie im "
      "Dokumenteditor als Anhangmethode 'SEPARATE' oder verwenden Sie einen PDF/A-konformen PDF-Anhang.";

// Most files keep their name, which stands in the letter.
fs::path name_for(const fs::path& picked)
{
    // Counted in code points, not bytes, so an umlaut counts once. A name of 100 is kept, one of
    // 101 is replaced.
    constexpr size_t LONGEST = 100;
    return to_code_points(from_path(picked.filename())).size() <= LONGEST
        ? picked.filename()
        : to_path(sales::stored_stem(picked) + sales::stored_extension(picked));
}

void check_attachment(AttachmentConcerns& concerns, const fs::path& path)
{
    // A file is listed once at most: only one that exists is asked whether it is foreign.
    if (!is_file(path))
        concerns.missing.push_back(from_path(path));
    else if (!is_inside(path, get_document_attachments_root()))
        concerns.foreign.push_back(from_path(path));
}

}

Json keep_attachment(const fs::path& picked)
{
    // The random folder lets two picked files of the same name stand side by side without either
    // being renamed.
    const auto relative = fs::path(KEPT_FOLDER) / random_uuid() / name_for(picked);
    const auto target = get_document_attachments_root() / relative;
    // Noted before the copy, so the path is already noted if copying throws.
    sales::note_picked_file(target);
    copy_file_atomic(picked, target);
    auto entry = sales::normalize_attachment_item(from_path(relative));
    // Taken from the copy, which is the file used later; empty when no hash can be had.
    entry["hash"] = sha256_file(target).value_or("");
    entry["rel_path"] = relative.generic_string();
    return entry;
}

fs::path attachment_path(const Json& entry)
{
    // One entry is wrapped as a whole attachment list, so it is resolved by the same function that
    // resolves a document's list.
    const auto files = attachment_files({{"items", Json::array({entry})}});
    return files.empty() ? fs::path() : files.front().path;
}

std::string attachment_label(const Json& entry)
{
    const auto path = attachment_path(entry);
    return is_inside(path, get_document_attachments_root()) ? from_path(path.filename())
                                                            : sales::attachment_display_text(entry);
}

AttachmentConcerns attachment_concerns(const sales::EditorForm& form)
{
    AttachmentConcerns concerns;
    // Web addresses have no file to look for. The mode "NONE" skips the attachments but not the
    // specification below.
    if (form.attachments_mode != "NONE")
        for (const auto& entry : form.attachments_list)
            if (!sales::is_web_address(entry))
                check_attachment(concerns, attachment_path(entry));
    const Json document = {{"excel_spec", {{"has_spec", true}, {"path", form.excel_spec_path}}}};
    if (form.has_excel_spec && find_specification(document).empty())
        concerns.missing.push_back(form.excel_spec_path);
    return concerns;
}

std::string merge_warning(const fs::path& attachment)
{
    // The cheap test comes first, and ".PDF" passes it as well.
    if (to_lower(from_path(attachment.extension())) != ".pdf")
        return NOT_A_PDF;
    const auto result = PdfaValidationService().validate_pdf(attachment, CHECK_TIME);
    // Anything but a pass gives a warning, whatever kept the check from passing.
    if (result.passed())
        return {};
    LOG.info("PDF/A-Prüfung eines Anhangs: {}", result.error_code);
    return result.first_violation.empty()
        ? NOT_PDFA
        : fmt::format("{} Kurzursache: {}", NOT_PDFA, result.first_violation);
}

fs::path spec_image_path(const std::string& title)
{
    std::u32string name;
    // Title "A/B: 1" becomes "A_B_ 1.png". Separators and dots are replaced too, so the title
    // stays a single file name. A blank title takes the default.
    for (const char32_t letter : to_code_points(trimmed(title).empty() ? DEFAULT_SPEC_TITLE : title))
        name += is_letter_or_digit(letter) || letter == U' ' || letter == U'-' ? letter : U'_';
    auto path = specification_folder() / random_uuid() / to_path(trimmed(from_code_points(name)) + ".png");
    sales::note_picked_file(path);
    return path;
}

}
