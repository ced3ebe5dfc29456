/*
 * Finds the invoice XML among the attachments of a PDF that came from outside.
 * read_embedded_invoice checks the size, opens the file and turns failures into UnreadablePdf;
 * find_invoice sorts the attachments by name, unpacks them in that order and stops at the first
 * that will do. LimitedText bounds what is unpacked, so that a small file cannot fill the memory.
 * The result owns its text and does not depend on the opened PDF.
 */
#include "pdf/files/embedded_files.h"

#include "foundation/files/xml.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "pdf/render/foreign_pdf.h"

#include <algorithm>
#include <map>
#include <qpdf/Pipeline.hh>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFEmbeddedFileDocumentHelper.hh>
#include <qpdf/QPDFExc.hh>
#include <qpdf/QPDFFileSpecObjectHelper.hh>
#include <tuple>

namespace orvedo::pdf {

namespace {

namespace fs = std::filesystem;
using Reason = UnreadablePdf::Reason;

constexpr std::string_view PREFERRED[]
    = {"factur-x.xml", "zugferd-invoice.xml", "zugferd.xml", "xrechnung.xml"};
constexpr std::string_view INVOICES[]
    = {"CrossIndustryInvoice", "Invoice", "CreditNote", "CrossIndustryDocument"};
// Ranks from 0 to 3 come from PREFERRED; 50 stays above them, and find_invoice uses it as the
// border below which the name alone is proof enough.
constexpr int ANY_XML = 50;
constexpr int XML_IN_NAME = 80;

// Lower is better; nothing for a file that is no XML.
std::optional<int> rank_of(const std::string& name)
{
    // Expects lower case, as find_invoice passes it: "zugferd.xml" gives 2, "rechnung.xml" 50,
    // "data.xml.txt" 80 and "logo.png" nothing.
    if (const auto known = std::ranges::find(PREFERRED, name); known != std::end(PREFERRED))
        return static_cast<int>(known - std::begin(PREFERRED));
    if (name.ends_with(".xml"))
        return ANY_XML;
    return name.find("xml") == std::string::npos ? std::nullopt : std::optional(XML_IN_NAME);
}

bool is_invoice(const std::string& xml)
{
    try {
        const auto document = parse_foreign_xml(xml);
        const auto name = xml_name(xmlDocGetRootElement(document.get()));
        return std::ranges::find(INVOICES, name) != std::end(INVOICES);
    } catch (const XmlError&) {
        return false;
    }
}

// Stops the unpacking at the limit.
class LimitedText final : public Pipeline {
public:
    explicit LimitedText(size_t limit) : Pipeline("limited text", nullptr), limit_(limit) { }

    void write(const unsigned char* data, size_t size) override
    {
        // Checked before appending, so the text cannot exceed the limit: with a limit of 10 and 8
        // bytes held, 2 more fit and 3 throw.
        if (text.size() + size > limit_) {
            is_too_large = true;
            throw std::length_error("attachment too large");
        }
        text.append(reinterpret_cast<const char*>(data), size);
    }
    void finish() override { }

    std::string text;
    // Tells unpack that the limit was the cause, where qpdf reports just a failed stream.
    bool is_too_large = false;

private:
    size_t limit_;
};

std::string unpack(QPDFObjectHandle stream, size_t limit)
{
    LimitedText target(limit);
    bool is_unpacked = false;
    const bool worked
        = stream.isStream() && stream.pipeStreamData(&target, &is_unpacked, 0, qpdf_dl_generalized, true);
    if (target.is_too_large)
        throw UnreadablePdf(Reason::too_large,
            "Der Anhang der PDF-Datei ist entpackt größer als 100 MB und wird nicht gelesen.");
    return worked ? std::move(target.text) : std::string();
}

std::optional<EmbeddedFile> find_invoice(QPDF& pdf, const std::function<bool()>& cancelled)
{
    // Sorted by rank, then name; a multimap keeps two attachments of the same name.
    std::multimap<std::tuple<int, std::string>, QPDFFileSpecObjectHelper> candidates;
    for (const auto& [key, spec] : QPDFEmbeddedFileDocumentHelper(pdf).getEmbeddedFiles()) {
        const auto name = to_lower(text_or(trimmed(text_or(spec->getFilename(), key)), "attachment.xml"));
        if (const auto rank = rank_of(name))
            candidates.emplace(std::tuple(*rank, name), *spec);
    }
    std::optional<EmbeddedFile> first;
    auto limit = LARGEST_RECEIVED_FILE; // for all together
    for (auto& [rank, spec] : candidates) {
        if (cancelled && cancelled())
            throw UnreadablePdf(Reason::cancelled, "Abgebrochen");
        auto content = unpack(spec.getEmbeddedFileStream(), limit);
        if (content.empty())
            continue;
        // Cannot fall below zero, since unpack returns at most that many bytes. After 60 MB in one
        // attachment, 40 MB remain for the rest.
        limit -= content.size();
        const bool is_named_so = std::get<0>(rank) < ANY_XML;
        const bool is_found = is_named_so || is_invoice(content);
        // The first one with content is kept as a stopgap and gives way to a later invoice.
        if (is_found || !first)
            first = EmbeddedFile{text_or(trimmed(spec.getFilename()), "attachment.xml"), std::move(content)};
        if (is_found)
            break;
    }
    return first;
}

}

std::optional<EmbeddedFile> read_embedded_invoice(
    const fs::path& path, const std::function<bool()>& cancelled)
{
    std::error_code error;
    const auto size = fs::file_size(path, error);
    if (error)
        throw UnreadablePdf(Reason::missing, "PDF-Datei nicht gefunden: " + from_path(path.filename()));
    if (size > LARGEST_RECEIVED_FILE)
        throw UnreadablePdf(Reason::too_large, "Die PDF-Datei ist größer als 100 MB und wird nicht gelesen.");
    try {
        ForeignPdf pdf(path, cancelled);
        return find_invoice(pdf.document(), cancelled);
    } catch (const UnreadablePdf&) {
        // UnreadablePdf is a std::exception as well; without this branch the last one would turn
        // its reason into damaged.
        throw;
    } catch (const QPDFExc& failure) {
        if (failure.getErrorCode() == qpdf_e_password)
            throw UnreadablePdf(Reason::encrypted,
                "Die PDF-Datei ist mit einem Passwort geschützt und kann nicht gelesen werden.");
        throw UnreadablePdf(Reason::damaged, "Die Datei ist keine lesbare PDF-Datei.");
    } catch (const std::exception&) {
        // A cancelled read can surface as an ordinary exception, so the callback is asked again
        // before the file is called damaged.
        if (cancelled && cancelled())
            throw UnreadablePdf(Reason::cancelled, "Abgebrochen");
        throw UnreadablePdf(Reason::damaged, "Die PDF-Datei ist beschädigt und kann nicht gelesen werden.");
    }
}

}
