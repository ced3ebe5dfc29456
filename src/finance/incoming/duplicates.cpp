/*
 * Recognises a file that has been imported before by its kind and the hash of its content. The
 * constructor loads the known documents once; after that, examine describes a file, find looks it
 * up and question words the warning for a match. Since the database is not asked again, files
 * taken in during a batch have to be reported through add to be found.
 */
#include "finance/incoming/duplicates.h"

#include "database/rows.h"
#include "finance/incoming/receipts.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::finance {

namespace {

bool is_scan(const Json& document)
{
    const auto type = text_at(document, "type");
    return type == "PDF" || type == "IMAGE";
}

// As `examine` calls its file.
std::string type_of(const Json& document)
{
    // examine goes by the extension and cannot tell a scanned PDF from an e-invoice, so both share
    // a key. An image has no type there either, hence the empty one.
    const auto type = text_at(document, "type");
    return type == "PDF" ? "ZUGFERD_PDF" : type == "IMAGE" ? "" : type;
}

}

EInvoiceDuplicates::EInvoiceDuplicates(const database::SQLiteStore& store)
{
    auto db = store.conn();
    // The hash comes from the first of three places that has one, in lower case so that spelling
    // does not matter. emplace keeps the first document of a key, so the order decides which one
    // is shown: scans before e-invoices, then the newest.
    for (auto& document : database::query(db,
             "SELECT d.id, d.invoice_number, d.vendor_name_raw, d.created_at,"
             " upper(trim(d.source_type)) AS type,"
             " lower(coalesce(nullif(trim(d.source_sha256), ''), nullif(trim(d.doc_fingerprint), ''),"
             " a.sha256)) AS content FROM incoming_documents d LEFT JOIN artifacts a ON a.snapshot_id = d.id"
             " AND a.kind IN ('XR_XML', 'INCOMING_PDF_RAW', 'INCOMING_IMAGE_RAW')"
             " WHERE upper(trim(d.source_type)) IN ('EINV_XML', 'ZUGFERD_PDF', 'PDF', 'IMAGE')"
             " ORDER BY type IN ('PDF', 'IMAGE') DESC, d.created_at DESC, d.rowid DESC"))
        if (const auto content = trimmed_at(document, "content"); !content.empty())
            known_.emplace(std::pair(type_of(document), content), document);
}

EInvoiceDuplicates::File EInvoiceDuplicates::examine(const std::filesystem::path& path)
{
    const auto extension = to_lower(from_path(path.extension()));
    const char* type = extension == ".xml" ? "EINV_XML" : extension == ".pdf" ? "ZUGFERD_PDF" : "";
    // A file that cannot be read gets an empty hash. Neither the constructor nor add stores such a
    // hash, so find has no match for it.
    return {type, sha256_file(path).value_or("")};
}

std::optional<Json> EInvoiceDuplicates::find(const File& file) const
{
    const auto found = known_.find({file.source_type, file.sha256});
    return found == known_.end() ? std::nullopt : std::optional(found->second);
}

void EInvoiceDuplicates::add(const File& file)
{
    if (!file.sha256.empty())
        known_.emplace(std::pair(file.source_type, file.sha256), Json{{"id", "(current batch)"}});
}

std::string EInvoiceDuplicates::question(
    const std::filesystem::path& path, const File& file, const Json& known)
{
    const auto shown = [&](const char* key) { return text_or(trimmed_at(known, key), "—"); };
    // A match between PDFs can be a scan or an e-invoice, which the stored document's own type
    // tells apart.
    const char* what = file.source_type == "EINV_XML" ? "XRechnung XML importiert"
        : is_scan(known)                              ? "Beleg hinzugefügt"
                                                      : "ZUGFeRD-PDF importiert";
    return fmt::format("Diese Datei wurde bereits als {}.\n\nDatei: {}\nVorhandener Eintrag: {}\n"
                       "Beleg-Nr.: {}\nLieferant: {}\nImportdatum: {}\n\nNein = Abbrechen\n"
                       "Ja = Trotzdem importieren",
        what, from_path(path.filename()), shown("id"), shown("invoice_number"), shown("vendor_name_raw"),
        day_of(text_at(known, "created_at")));
}

}
