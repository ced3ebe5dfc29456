/*
 * Builds the JSON that a letter's template is filled from. prepare_template_context copies the
 * document, brings attachments into one shape, sets the flags for optional parts, inlines the logo
 * and checks the payment code. The letter is built last, from the context prepared by then. The
 * helpers only read the document, and missing fields end up as empty texts or false flags.
 */
#include "pdf/letter/render_context.h"

#include "foundation/files/mime.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "pdf/letter/logo.h"
#include "pdf/letter/specification_page.h"
#include "platform/file.h"

#include <algorithm>

namespace orvedo::pdf {

namespace {

const Logger LOG("pdf_renderer");

std::string file_as_base64(const std::string& file)
{
    std::error_code error;
    // A missing file gives empty content, so the attachment is still listed by its name.
    if (file.empty() || !std::filesystem::is_regular_file(to_path(file), error))
        return {};
    return to_base64(platform::read_file(to_path(file)).text);
}

Json normalized_attachment(const Json& item, AttachmentContent reading)
{
    // Documents use several names for the same field; they are tried in the order given, and the
    // result carries one fixed set of names.
    const auto file = first_text(item, {"file_path", "rel_path", "path", "uri"});
    auto name = first_text(item, {"file_name", "filename"});
    if (name.empty())
        name = from_path(to_path(file).filename());
    const auto mime = first_text(item, {"mime_type", "mime"});
    // Content that the document carries itself goes first. The file is read only when there is
    // none and the caller asked for reading.
    const auto content = first_text(item, {"content_b64"});
    return {
        {"file_path", file},
        {"file_name", name},
        {"mime_type", text_or(mime, mime_type(name))},
        {"content_b64",
            content.empty() && reading == AttachmentContent::read ? file_as_base64(file) : content},
        {"sha256", first_text(item, {"sha256", "hash"})},
        {"kind", first_text(item, {"kind", "type"})},
        {"source", first_text(item, {"source"})},
        {"note", first_text(item, {"note", "description"})},
    };
}

// Takes a bare list or an object with the list under "items", and skips entries that are not
// objects.
Json normalized_attachments(const Json& attachments, AttachmentContent reading)
{
    if (attachments.is_object() && !attachments.empty() && !get(attachments, "items").is_array())
        LOG.warning("Attachments block is dict without 'items' list");
    auto result = Json::array();
    for (const auto& item : attachments.is_array() ? attachments : list_at(attachments, "items"))
        if (item.is_object())
            result.push_back(normalized_attachment(item, reading));
    return result;
}

// A house number without a street yields an empty text, so it cannot pass for an address.
std::string street_of(const Json& party)
{
    const auto street = trimmed_at(party, "street");
    return street.empty() ? street : trimmed(street + " " + trimmed_at(party, "house_no"));
}

bool has_line_adjustments(const Json& document)
{
    const auto& lines = list_at(document, "lines");
    return flag_at(document, "line_allowances") || flag_at(document, "line_charges")
        || std::any_of(lines.begin(), lines.end(), [](const Json& line) {
               return as_number(get(line, "discount_amount")) != 0
                   || as_number(get(line, "discount_percent")) != 0;
           });
}

}

// A field counts only when both sides fill it in, so a delivery without a city does not differ
// from a buyer in "Bonn", while one to "Köln" does. The first line of the delivery address is
// compared with the buyer's street and house number joined, as "Ringstr. 5".
bool has_delivery_address(const Json& document)
{
    const auto& delivery = object_at(document, "delivery");
    const auto& buyer = object_at(document, "buyer");
    const std::pair<std::string, std::string> pairs[] = {
        {trimmed(first_text(delivery, {"party_name", "name"})), trimmed_at(buyer, "name")},
        {trimmed_at(delivery, "address_line1"), street_of(buyer)},
        {street_of(delivery), street_of(buyer)},
        {trimmed(first_text(delivery, {"postcode", "postal_code"})), trimmed_at(buyer, "postcode")},
        {trimmed_at(delivery, "city"), trimmed_at(buyer, "city")},
    };
    return std::any_of(std::begin(pairs), std::end(pairs), [](const auto& pair) {
        return !pair.first.empty() && !pair.second.empty() && pair.first != pair.second;
    });
}

Json prepare_template_context(
    const Json& document, LetterKind kind, const LetterLanguage& language, AttachmentContent content)
{
    // Changes go into this copy; a document that is not an object starts out as an empty one.
    auto context = document.is_object() ? document : Json::object();
    context["lang"] = language.code();
    context["attachments"] = normalized_attachments(get(document, "attachments"), content);
    context["has_delivery_address"] = has_delivery_address(document);
    context["has_line_allowances_charges"] = has_line_adjustments(document);
    context["has_document_allowances_charges"]
        = flag_at(document, "allowances") || flag_at(document, "charges");

    // Templates get the picture itself: nothing that a document names is fetched while it is printed.
    const auto logo = logo_data_uri(document);
    set_path(context, "paths.logo", logo);
    context["logo_path"] = logo;
    context["has_logo"] = !logo.empty();
    // Only an embedded PNG may be printed as payment code. Any other URI switches the flag off,
    // and the next check then clears the URI, so the two steps must keep this order.
    if (!text_at(context, "qr_epc_data_uri").starts_with("data:image/png;base64,"))
        context["qr_epc_enabled"] = false;
    if (!flag_at(context, "qr_epc_enabled"))
        context["qr_epc_data_uri"] = "";
    // A dunning letter gets no specification page of its own.
    if (kind != LetterKind::dunning)
        context["specification"] = specification_page(document);
    // Must stay last: build_letter receives the context, not the document, and so sees the logo,
    // flags and payment code set above.
    context["letter"] = build_letter(context, kind, language);
    return context;
}

}
