/*
 * Fills the part of a letter around its text: sender, address field, information block, titles,
 * delivery line and footer. Each piece is gathered from the snapshot, with empty and repeated
 * parts dropped, and written under its own key by add_letter_head. Lengths are estimated in
 * letters, not measured, to shorten lines and to choose sizes. Later keys are derived from earlier
 * ones, so the order in add_letter_head matters.
 */
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "pdf/letter/letter_parts.h"
#include "sales/document/document_facts.h"
#include "sales/document/snapshot_model.h"
#include "sales/parties/party_forms.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

constexpr size_t LETTERS_IN_RUNNING_TITLE = 105; // one line above later pages

std::string street_line(const Json& party)
{
    return sales::render_street_line(text_at(party, "street"), text_at(party, "house_no"));
}

std::string city_line(const Json& party)
{
    // Trimming removes the blank that is left when postcode or city is missing.
    return trimmed(first_text(party, {"postcode", "zip", "postal_code"}) + " " + text_at(party, "city"));
}

// Keeps the first of equal parts: "A", "", "A" and "B" give "A, B" with a comma as separator.
std::string joined_without_gaps(const std::vector<std::string>& parts, std::string_view separator)
{
    std::vector<std::string> present;
    for (const auto& part : parts)
        if (!part.empty() && std::find(present.begin(), present.end(), part) == present.end())
            present.push_back(part);
    return join(present, separator);
}

// The same rule as joined_without_gaps, but each part stays a line of its own in an array.
Json lines_without_gaps(const std::vector<std::string>& parts)
{
    auto lines = Json::array();
    for (const auto& part : parts)
        if (!part.empty() && std::find(lines.begin(), lines.end(), part) == lines.end())
            lines.push_back(part);
    return lines;
}

// Counts code points, so no UTF-8 sequence is split. The ellipsis is included in `letters`, which
// must be at least 1, since the subtraction would wrap at 0.
std::string cut(const std::string& text, size_t letters)
{
    const auto all = to_code_points(text);
    return all.size() <= letters ? text : trimmed(from_code_points(all.substr(0, letters - 1))) + "…";
}

// The window shows one line above the address. Whoever sends the letter back needs street and town.
std::string return_address(const std::string& name, const std::vector<std::string>& place)
{
    constexpr size_t LETTERS_IN_LINE = 80; // of the smaller type
    constexpr size_t LEAST_NAME = 20;
    const auto rest = joined_without_gaps(place, ", ");
    // The two extra letters are the comma and blank before the place. The cap keeps the unsigned
    // subtraction below from wrapping. A place of 50 letters leaves 80 - 52 = 28 for the name; one
    // of 90 leaves 0, so the name gets its least 20 and the line grows longer than 80.
    const auto taken = std::min(to_code_points(rest).size() + 2, LETTERS_IN_LINE);
    return joined_without_gaps({cut(name, std::max(LEAST_NAME, LETTERS_IN_LINE - taken)), rest}, ", ");
}

bool goes_abroad(const Json& document)
{
    const auto home = to_upper(trimmed_at(document, "seller.country_code"));
    const auto there = to_upper(trimmed_at(document, "buyer.country_code"));
    // A buyer without a country counts as inland, and a seller without one as German.
    return !there.empty() && there != (home.empty() ? "DE" : home);
}

// Letters abroad name both countries.
std::string country_line(const LetterSource& source, std::string_view path)
{
    const auto code = to_upper(trimmed_at(source.document, path));
    return goes_abroad(source.document) && !code.empty() ? source.language.country(code) : std::string();
}

Json recipient(const LetterSource& source)
{
    const auto& buyer = object_at(source.document, "buyer");
    std::vector<std::string> lines;
    // These fields may hold several lines themselves; each becomes a line of the address, to be
    // counted on its own.
    for (const auto* key : {"name", "department", "contact_name", "address_addition"})
        for (const auto& line : split(trimmed_at(buyer, key), "\n"))
            lines.push_back(trimmed(line));
    // The country stands last and in capitals, and is empty for an inland letter. The final filter
    // drops it then, as it drops a contact name that repeats the name above.
    for (auto& line :
        {street_line(buyer), city_line(buyer), to_upper(country_line(source, "buyer.country_code"))})
        lines.push_back(line);
    return lines_without_gaps(lines);
}

// Texts that are too long for a line go on in the next one.
size_t printed_lines(const Json& texts, size_t letters_in_line)
{
    size_t lines = 0;
    for (const auto& entry : texts) {
        const auto text = as_text(entry);
        const auto letters = to_code_points(text).size();
        // Capitals are counted a third wider. 36 of them count as 48 letters and take two lines of
        // 40, while 36 letters in mixed case take one.
        const auto width = text == to_upper(text) ? letters * 4 / 3 : letters; // capitals are wide
        // Rounds up, so a begun line counts as a whole one; an empty text adds none.
        lines += (width + letters_in_line - 1) / letters_in_line;
    }
    return lines;
}

// The address field holds nine lines; more of them need smaller type.
std::string_view address_size(const Json& address)
{
    // Smaller type fits more into the field: 50 letters a line instead of 40, and eleven lines
    // instead of nine. What exceeds this as well is set in the smallest size.
    if (printed_lines(address, 40) <= 9)
        return "normal";
    return printed_lines(address, 50) <= 11 ? "small" : "tiny";
}

std::string delivery_line(const LetterSource& source)
{
    if (!flag_at(source.document, "has_delivery_address"))
        return {};
    const auto& delivery = object_at(source.document, "delivery");
    auto street = trimmed_at(delivery, "address_line1");
    // Street and house number stand in only when no ready address line is stored.
    if (street.empty())
        street = street_line(delivery);
    // The goods may go to another country than the letter, so the delivery country is compared
    // with the seller's own instead of asking goes_abroad, which looks at the buyer.
    const auto country = to_upper(trimmed_at(delivery, "country_code"));
    const auto home = text_or(to_upper(trimmed_at(source.document, "seller.country_code")), "DE");
    const auto place = joined_without_gaps(
        {trimmed(first_text(delivery, {"party_name", "name"})), trimmed_at(delivery, "address_line2"), street,
            city_line(delivery),
            country.empty() || country == home ? std::string() : source.language.country(country)},
        ", ");
    // Without a place the label is left out too.
    return place.empty() ? place : fmt::format("{} {}", source.t("DELIVERY_TO"), place);
}

void add_service_date(LabelledRows& rows, const LetterSource& source)
{
    const auto from
        = trimmed(first_text(source.document, {"invoice.service_period_start", "invoice.service_date"}));
    const auto to = trimmed_at(source.document, "invoice.service_period_end");
    const bool is_period = !from.empty() && !to.empty() && from != to;
    const auto delivered = source.language.date(trimmed_at(source.document, "delivery.date"));
    // The delivery date stands in when no service date is stored. Both texts are then equal, and
    // the check at the end keeps the date from being printed twice.
    const auto served = text_or(source.language.period(from, to), delivered);
    // A down payment is asked for before the work is done, or for a part that is.
    const auto last_day
        = parse_date(text_or(text_or(to, from), trimmed_at(source.document, "delivery.date")));
    const auto issued = parse_date(sales::document_date(source.document));
    // The work counts as done if its last known day is not after the document's date. Issued on
    // 2024-03-05 for a period up to 2024-03-31, it is not done. If either date is missing or
    // unreadable, it is not done either.
    const bool is_done = last_day && issued && *last_day <= *issued;
    // The planned label goes before the period label, so a down payment for a future period is
    // still shown as planned.
    const auto label = source.invoice.variant == "DOWN_PAYMENT" && !is_done ? "LABEL_SERVICE_PLANNED"
        : is_period                                                         ? "LABEL_SERVICE_PERIOD"
                                                                            : "LABEL_SERVICE_DATE";
    rows.add(label, served);
    if (delivered != served)
        rows.add("LABEL_DELIVERED", delivered);
}

void add_references(LabelledRows& rows, const LetterSource& source)
{
    struct Reference {
        std::string_view label;
        std::initializer_list<std::string_view> paths;
    };
    // The order of the entries is the order of the printed rows; within an entry the paths stand
    // in order of preference.
    static const Reference REFERENCES[] = {
        {"LABEL_PO_REF",
            {"reference.purchase_order_ref", "invoice.purchase_order_ref", "oc.customer_order_reference"}},
        {"LABEL_BUYER_REF",
            {"reference.buyer_reference", "invoice.buyer_reference", "offer.buyer_reference"}},
        {"LABEL_OUR_ORDER", {"reference.source_oc_id"}},
        {"LABEL_OUR_OFFER", {"oc.offer_number", "reference.source_offer_id"}},
        {"LABEL_PROJECT_REF", {"reference.project_reference", "invoice.project_reference"}},
        {"LABEL_CONTRACT_REF", {"reference.contract_reference", "invoice.contract_reference"}},
    };
    // E-invoices demand a buyer reference; without one they carry the buyer's electronic address.
    const auto address = trimmed_at(source.document, "buyer.endpoint_id");
    // The comparison holds for each of the references, not only for the buyer's. A stored
    // electronic address is thus not printed as if it were a reference.
    for (const auto& [label, paths] : REFERENCES)
        if (const auto reference = trimmed(first_text(source.document, paths)); reference != address)
            rows.add(label, reference);
}

// The date row has to stay first: add_letter_head takes the value of the first row as the date in
// the running title.
Json information_block(const LetterSource& source)
{
    const auto& document = source.document;
    const auto date = [&](std::initializer_list<std::string_view> paths) {
        return source.language.date(trimmed(first_text(document, paths)));
    };
    const auto issued = source.language.date(sales::document_date(document));
    LabelledRows rows(source);
    switch (source.kind) {
    case LetterKind::invoice:
        // A cancellation or credit gets the neutral date label, as it is not headed as a plain
        // invoice.
        rows.add(source.cancels() || source.credits() ? "LABEL_DATE" : "LABEL_INVOICE_DATE", issued);
        add_service_date(rows, source);
        // An invoice made from an order confirmation counts on from its number; that is no invoice.
        if (const auto number = trimmed_at(document, "invoice.preceding_number");
            number != trimmed_at(document, "reference.source_oc_id"))
            rows.add("LABEL_PRECEDING_INVOICE", number);
        rows.add("LABEL_PRECEDING_DATE", date({"invoice.preceding_date"}));
        break;
    case LetterKind::offer:
        rows.add("LABEL_OFFER_DATE", issued);
        rows.add("LABEL_VALID_UNTIL", date({"doc.valid_until", "offer.valid_until", "valid_until"}));
        break;
    case LetterKind::order_confirmation:
        rows.add("LABEL_DATE", issued);
        rows.add("LABEL_DELIVERY_DATE", date({"delivery.date"}));
        break;
    case LetterKind::dunning:
        // A dunning letter bears the date of the dunning, not the one that sales::document_date
        // finds.
        rows.add("LABEL_DATE", date({"dunning.dunning_date", "dunning.dunning_date_iso"}));
        rows.add("LABEL_DUNNING_NO", trimmed_at(document, "dunning.dunning_number"));
        break;
    }
    rows.add(
        "LABEL_CUSTOMER_NO", trimmed(first_text(document, {"buyer.customer_number", "buyer.customer_id"})));
    if (source.kind != LetterKind::dunning)
        add_references(rows, source);
    // The buyer's VAT number appears only when the buyer's country differs from the seller's.
    if (goes_abroad(document))
        rows.add("LABEL_BUYER_VAT", trimmed_at(document, "buyer.vat_id"));
    rows.add("LABEL_CONTACT", trimmed_at(document, "seller.contact_person"));
    rows.add("LABEL_PHONE", trimmed_at(document, "seller.phone"));
    return rows.take();
}

std::string title_of(const LetterSource& source)
{
    const auto& document = source.document;
    const auto number = " " + sales::document_number(document);
    switch (source.kind) {
    case LetterKind::offer:
        return source.t("TITLE_OFFER") + number;
    case LetterKind::order_confirmation:
        return source.t("TITLE_OC") + number;
    case LetterKind::dunning: {
        // The stage becomes part of the text key: stage 2 asks for TITLE_DUNNING_STAGE2.
        const auto stage
            = source.t(fmt::format("TITLE_DUNNING_STAGE{}", as_int(get_path(document, "dunning.stage"))),
                trimmed_at(document, "dunning.stage_label"));
        return fmt::format("{} {} {}", stage, source.t("DUNNING_ON_INVOICE"),
            trimmed_at(document, "dunning.invoice_number"));
    }
    case LetterKind::invoice:
        break;
    }
    // A title of the document's own is printed as written. Otherwise the variant forms the text
    // key, such as TITLE_INVOICE_DOWN_PAYMENT, so a new variant needs a matching text.
    const auto title = source.invoice.has_own_title
        ? source.invoice.title
        : source.t("TITLE_INVOICE_" + source.invoice.variant, source.invoice.title);
    return title + number;
}

std::string register_line(const Json& seller)
{
    const auto court = trimmed_at(seller, "register");
    const auto number = trimmed(first_text(seller, {"hr_no", "legal_registration_id"}));
    // The register entry often contains the number already and then stands alone. This also covers
    // a missing number, because an empty text is found in any other.
    return court.find(number) != std::string::npos ? court : joined_without_gaps({court, number}, ", ");
}

Json footer(const LetterSource& source)
{
    const auto& document = source.document;
    const auto& seller = object_at(document, "seller");
    // An empty value stays empty instead of becoming a lone label, so that lines_without_gaps can
    // drop it.
    const auto labelled = [&](std::string_view key, const std::string& value) {
        return value.empty() ? value : fmt::format("{} {}", source.t(key), value);
    };
    const auto vat_id = trimmed_at(seller, "vat_id");
    const auto iban = trimmed(first_text(document, {"payment.bank.iban", "seller.iban"}));
    auto bank = trimmed_at(document, "payment.bank.name");
    // The seller's bank name is borrowed only if the printed IBAN passes as the company's account;
    // beside another account it could name the wrong bank.
    if (bank.empty() && sales::is_company_account(iban, trimmed_at(seller, "iban")))
        bank = trimmed_at(seller, "bank_name");
    // Three columns: name and address, contact with register and tax, and the bank account. The
    // tax number is printed only when there is no VAT number.
    return Json::array({
        lines_without_gaps({trimmed_at(seller, "name"), street_line(seller), city_line(seller),
            country_line(source, "seller.country_code")}),
        lines_without_gaps({labelled("FOOT_PHONE", trimmed_at(seller, "phone")), trimmed_at(seller, "email"),
            register_line(seller),
            vat_id.empty() ? labelled("FOOT_TAX_NO", trimmed_at(seller, "tax_no"))
                           : labelled("FOOT_VAT_ID", vat_id)}),
        lines_without_gaps({bank, labelled("LABEL_IBAN", grouped_iban(iban)),
            labelled("LABEL_BIC", sales::payee_bic(document))}),
    });
}

// The sixth line of a column would stand where printers do not reach, the eighth below the sheet.
bool is_long(const Json& footer)
{
    // One column with more than five printed lines is enough. Long entries count as several lines,
    // at 33 letters each.
    return std::ranges::any_of(footer, [](const Json& column) { return printed_lines(column, 33) > 5; });
}

}

// Blanks are removed first, so it does not matter how the number was typed: "DE001 2345" becomes
// "DE00 1234 5". The no-break spaces keep it on one line.
std::string grouped_iban(const std::string& iban)
{
    std::string result;
    size_t count = 0;
    for (const char letter : replace_all(collapse_blanks(iban), " ", "")) {
        // The gap goes before a letter, not after it, so none is left at the end. `count` is kept
        // apart from the result's size, which includes the two bytes of each no-break space.
        if (count > 0 && count % 4 == 0)
            result += "\u00a0";
        result += letter;
        ++count;
    }
    return result;
}

void add_letter_head(Json& letter, const LetterSource& source)
{
    const auto& seller = object_at(source.document, "seller");
    const auto name = trimmed_at(seller, "name");
    letter["sender"] = {
        {"name", name},
        {"return_address",
            return_address(
                name, {street_line(seller), city_line(seller), country_line(source, "seller.country_code")})},
    };
    letter["address"] = recipient(source);
    // Reads the address just stored, so it must come after it.
    letter["address_size"] = address_size(letter["address"]);
    letter["info"] = information_block(source);
    letter["title"] = title_of(source);
    auto title = letter["title"].get<std::string>();
    // With no rows there is no date to add, and reading the first one would fail.
    if (!letter["info"].empty())
        title = fmt::format("{} {} {}", title, source.t("DATED"), text_at(letter["info"][0], "value"));
    // The sender's name comes first; what is cut off is the end, with the date.
    letter["running_title"] = cut(joined_without_gaps({name, title}, " · "), LETTERS_IN_RUNNING_TITLE);
    letter["delivery"] = delivery_line(source);
    letter["footer"] = footer(source);
    letter["has_long_footer"] = is_long(letter["footer"]);
}

}
