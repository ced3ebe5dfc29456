/*
 * Turns a JSON record of an offer, order confirmation or invoice into the DrawnDocument that the
 * drawing code prints. read_drawn_document calls the helpers in a fixed order, as several read
 * what an earlier step filled in: the facts need the buyer, the item texts need the currency, the
 * totals may be summed from the items, and the payment lines check the closing text. Values are
 * sought under several key names, so nested contexts and flat records end in the same shape. An
 * invoice with a letter takes its texts and payment lines from there; add_payment serves the
 * others that ask for money.
 */
#include "pdf/render/drawing_document.h"

#include "foundation/file_uri.h"
#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "pdf/letter/letter_parts.h"
#include "pdf/letter/logo.h"
#include "pdf/render/drawing_canvas.h"
#include "platform/file.h"
#include "sales/document/document_facts.h"
#include "sales/document/stored_number.h"
#include "sales/parties/party_forms.h"
#include "sales/worth/payment_means.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

// Percent, for an item that names no rate. A stored rate of 0 is kept, since number_or skips only
// null and empty text.
constexpr double USUAL_RATE = 19.0;

// The first row also answers for a theme that is not listed.
constexpr std::pair<std::string_view, std::string_view> ACCENTS[]
    = {{"Corporate", "#70BFCB"}, {"Standard", "#888888"}, {"Custom", "#70BFCB"}};

struct Words {
    const char* title;
    const char* title_key;
    const char* number_label;
    const char* date_label;
    const char* intro_key;
    const char* closing_key;
    const char* note_key;
};

// Indexed by the number of a DrawnKind, so the rows must keep the order offer, order_confirmation,
// invoice.
constexpr Words WORDS[] = {
    {"Angebot", "TITLE_OFFER", "LABEL_OFFER_NO", "LABEL_OFFER_DATE", "INTRO_OFFER_DEFAULT",
        "PAYMENT_OFFER_DEFAULT", "FOOT_OFFER_NOTE"},
    {"Auftragsbestätigung", "TITLE_OC", "LABEL_OC_NO", "LABEL_DATE", "INTRO_OC_DEFAULT", "PAYMENT_OC_DEFAULT",
        "FOOT_OC_NOTE"},
    {"Rechnung", "TITLE_INVOICE", "LABEL_INVOICE_NO", "LABEL_DATE", "INTRO_DEFAULT", "PAYMENT_DEFAULT",
        "FOOT_LEGAL_NOTE"},
};

std::string accent_of(const DrawingLook& look)
{
    // A custom colour counts only when Ink::parse can read it; otherwise the search below finds
    // the Custom row.
    if (look.theme == "Custom" && Ink::parse(look.accent))
        return look.accent;
    for (const auto& [theme, accent] : ACCENTS)
        if (theme == look.theme)
            return std::string(accent);
    return std::string(ACCENTS[0].second);
}

// Takes the first key whose value is neither null nor empty text: with total null and net_amount
// 12 it gives 12. A value that is there but is no number throws instead of falling through to the
// next key or the default, so a bad price stops the document.
double number_or(const Json& item, std::initializer_list<std::string_view> keys, double otherwise)
{
    for (const auto key : keys) {
        const auto& value = get(item, key);
        if (value.is_null() || value == "")
            continue;
        const auto number = sales::stored_number(value);
        if (!number)
            throw std::runtime_error(fmt::format("{} ist keine Zahl: {}", key, as_text(value)));
        return number->to_double();
    }
    return otherwise;
}

// The first list with entries wins; lists are not merged. When none has entries the answer is an
// empty list, so callers loop without a check.
const Json& first_list(const Json& data)
{
    for (const auto* key : {"items", "lines", "positions"})
        if (const auto& list = list_at(data, key); !list.empty())
            return list;
    return list_at(data, "lines");
}

// The two are not mixed: a single field in the record's seller leaves the company's data out
// altogether.
Json seller_of(const Json& data, const Json& company)
{
    const auto& seller = object_at(data, "seller");
    return seller.empty() ? company : seller;
}

// A flat record gets the keys of a nested buyer, so that later code reads both alike. The country
// falls back to DE only in the flat form.
Json buyer_of(const Json& data)
{
    if (const auto& buyer = object_at(data, "buyer"); !buyer.empty())
        return buyer;
    return {
        {"customer_number", text_at(data, "customer_number")},
        {"name", first_text(data, {"buyer_name", "customer_name"})},
        {"street", text_at(data, "buyer_street")},
        {"zip", text_at(data, "buyer_zip")},
        {"city", text_at(data, "buyer_city")},
        {"country", text_at(data, "buyer_country", "DE")},
        {"vat_id", text_at(data, "buyer_vat_id")},
    };
}

// Each table row becomes one printed line with the parts that were found; a row without values
// gives no line.
std::vector<std::string> reference_lines(const Json& data, const LetterLanguage& language)
{
    struct Reference {
        std::string_view label;
        std::initializer_list<std::string_view> paths;
    };
    static const Reference ROWS[2][2] = {
        {{"LABEL_CONTRACT_REF", {"references.contract_reference", "contract_reference"}},
            {"LABEL_BUYER_REF", {"references.buyer_reference", "buyer_reference"}}},
        {{"LABEL_PO_REF", {"references.order_number", "purchase_order_reference", "po_ref"}},
            {"LABEL_PROJECT_REF", {"references.project_reference", "project_reference", "project_ref"}}},
    };
    std::vector<std::string> lines;
    for (const auto& row : ROWS) {
        std::vector<std::string> parts;
        for (const auto& [label, paths] : row)
            if (const auto value = trimmed(first_text(data, paths)); !value.empty())
                parts.push_back(fmt::format("{}: {}", language.t(label), value));
        if (!parts.empty())
            lines.push_back(join(parts, " · "));
    }
    return lines;
}

// Must run after the buyer is set, as the customer number and VAT id may come from there. The
// facts are printed in the order they are added.
void add_facts(DrawnDocument& document, const Json& data, const Words& words, const LetterLanguage& language)
{
    const auto add = [&](const char* label, const std::string& value) {
        if (!value.empty())
            document.facts.emplace_back(language.t(label) + ":", value);
    };
    const auto date
        = first_text(data, {"document_date", "date_issue", "issue_date", "invoice_date", "doc_date"});
    add(words.number_label,
        first_text(
            data, {"document_number", "offer_id", "oc_id", "invoice_number", "doc_number", "offer_number"}));
    add(words.date_label, language.date(date.empty() ? to_iso(today()) : date));
    add("LABEL_VALID_UNTIL", language.date(first_text(data, {"valid_until", "validity_date"})));
    auto customer = first_text(data, {"customer_id", "customer_number"});
    if (customer.empty())
        customer = first_text(document.buyer, {"customer_id", "customer_number"});
    add("LABEL_CUSTOMER_NO", customer);
    add("LABEL_BUYER_VAT", trimmed_at(document.buyer, "vat_id"));
    // The letter adds only facts that are still lacking. Labels are compared with their colon, as
    // add stores them.
    for (const auto& row : list_at(data, "letter.info")) {
        const auto label = text_at(row, "label") + ":";
        if (std::ranges::none_of(document.facts, [&](const auto& fact) { return fact.first == label; }))
            document.facts.emplace_back(label, text_at(row, "value"));
    }
}

// The list decides the sign: an allowance of 10 comes out as -10 and a charge of 4 as 4, so
// callers can sum them. Amounts of zero are left out.
std::vector<std::pair<std::string, double>> adjustments_of(
    const Json& record, const char* allowances, const char* charges, const LetterLanguage& language)
{
    std::vector<std::pair<std::string, double>> found;
    const auto add = [&](const char* key, const char* label_key, int sign) {
        for (const auto& item : list_at(record, key))
            if (const auto amount = number_or(item, {"amount"}, 0.0); amount != 0) {
                const auto reason = trimmed(first_text(item, {"reason", "reason_text"}));
                found.emplace_back(
                    with_percent(reason.empty() ? language.t(label_key) : reason, item, language),
                    sign * amount);
            }
    };
    add(allowances, "ALLOWANCE", -1);
    add(charges, "CHARGE", 1);
    return found;
}

// Name and description go on separate lines; if one is empty or both are the same, the text stands
// once.
std::string item_text(const Json& item)
{
    const auto name = trimmed_at(item, "name");
    const auto description = trimmed_at(item, "description");
    return name.empty() || description.empty() || name == description ? name.empty() ? description : name
                                                                      : name + "\n" + description;
}

// Groups the items by tax rate. The map puts the highest rate first, so 19 is drawn before 7.
void add_items(DrawnDocument& document, const Json& data, const LetterLanguage& language)
{
    for (const auto& item : first_list(data)) {
        DrawnItem drawn;
        drawn.description = item_text(item);
        // These are only told in the text; the item's total is not changed by them.
        for (const auto& [label, amount] : adjustments_of(item, "line_allowances", "line_charges", language))
            drawn.description += fmt::format("\n{}: {} {}", label, fixed_text(amount, 2), document.currency);
        drawn.unit = text_at(item, "unit", "Stk");
        drawn.quantity = number_or(item, {"quantity"}, 0.0);
        drawn.unit_price = number_or(item, {"unit_price"}, 0.0);
        // Quantity times price is used only without a stored total: 3 at 20 give 60, but a stored
        // 54 stays 54.
        drawn.total = number_or(item, {"total", "net_amount"}, drawn.quantity * drawn.unit_price);
        document.items[number_or(item, {"tax_percent", "tax_rate"}, USUAL_RATE)].push_back(std::move(drawn));
    }
}

// The record's own sums win whenever it names a gross total, so the letter repeats stored figures.
// Otherwise the tax groups are added up: 100 at 19% and 50 at 7% give net 150, tax 22.5 and gross
// 172.5.
DrawnSums document_totals(const DrawnDocument& document, const Json& data)
{
    const auto& amounts = object_at(data, "amounts");
    if (!is_missing(amounts, "total_gross")) {
        const auto net = is_missing(amounts, "tax_exclusive") ? "subtotal_net" : "tax_exclusive";
        return {number_at(amounts, net), number_at(amounts, "tax_total"), number_at(amounts, "total_gross")};
    }
    DrawnSums totals;
    for (const auto& [rate, items] : document.items) {
        const auto group = sums_of(rate, items);
        totals = {totals.net + group.net, totals.tax + group.tax, totals.gross + group.gross};
    }
    return totals;
}

// Empty when the balance equals the gross total, as a further row would only repeat it. A balance
// stored as text counts as none.
std::optional<double> balance_of(const Json& data, const DrawnSums& totals)
{
    const auto& balance = get(data, "payment_balance_signed");
    return balance.is_number() && balance.get<double>() != totals.gross ? std::optional(balance.get<double>())
                                                                        : std::nullopt;
}

void add_payment(DrawnDocument& document, const Json& data, const LetterLanguage& language)
{
    // Nothing is left to pay, so neither a due date nor an account is printed.
    if (document.balance && *document.balance <= 0)
        return;
    const auto add = [&](const char* label, const std::string& value) {
        if (!value.empty())
            document.payment.push_back(fmt::format("{}: {}", language.t(label), value));
    };
    // The date is left out when the closing text already names it, so closing must be set before.
    // An empty date is found in any text, at position 0, and so adds nothing either.
    if (const auto date = language.date(first_text(data, {"payment_due_date", "due_date"}));
        document.closing.find(date) == std::string::npos)
        add("LABEL_DUE", date);
    if (sales::payment_way(sales::document_payment_means(data)) != sales::PaymentWay::transfer)
        return; // an account is printed only for a transfer: nobody should pay twice
    add("LABEL_IBAN", grouped_iban(first_text(data, {"bank_iban", "payment.iban", "seller.iban"})));
    add("LABEL_BIC", text_or(first_text(data, {"bank_bic", "payment.bic"}), sales::payee_bic(data)));
}

std::vector<std::string> texts_at(const Json& record, std::string_view path)
{
    std::vector<std::string> texts;
    for (const auto& text : list_at(record, path))
        texts.push_back(as_text(text));
    return texts;
}

// A cancellation takes back what its positions say.
void turn_signs(DrawnDocument& document)
{
    for (auto& [rate, items] : document.items)
        for (auto& item : items) {
            // The unit price keeps its sign, so that the row still multiplies out: 2 at 50 is 100,
            // and turned it is -2 at 50, which is -100.
            item.quantity = -item.quantity;
            item.total = -item.total;
        }
    for (auto& [label, amount] : document.adjustments)
        amount = -amount;
    document.totals = {-document.totals.net, -document.totals.tax, -document.totals.gross};
}

// What the letter says of its kind of invoice, and how it asks for the money or says why it does not.
void take_letter(DrawnDocument& document, const Json& letter)
{
    if (flag_at(letter, "turns_sign"))
        turn_signs(document);
    // Replaces the intro chosen earlier, as the closing below is replaced; notes and payment lines
    // are added to what is there.
    document.intro = join(texts_at(letter, "intro"), "\n\n");
    for (const auto& row : list_at(letter, "totals")) // the tax on each down payment
        if (const auto note = text_at(row, "note"); !note.empty())
            document.notes.push_back(
                fmt::format("{}: {} ({})", text_at(row, "label"), text_at(row, "amount"), note));
    document.closing = join(texts_at(letter, "payment.lead"), "\n");
    for (const auto& row : list_at(letter, "payment.rows"))
        document.payment.push_back(fmt::format("{}: {}", text_at(row, "label"), text_at(row, "value")));
    for (auto& text : texts_at(letter, "closing"))
        document.payment.push_back(std::move(text));
}

std::filesystem::path logo_of(const Json& data)
{
    auto text = first_text(data, {"logo_path", "paths.logo"});
    for (const auto* quote : {"\"", "'"})
        text = replace_all(text, quote, "");
    text = replace_all(trimmed(text), "\\", "/");
    if (text.empty())
        return get_resource_path("static/Logo.jpg");
    const auto path = path_from_file_uri(text);
    // With an error_code exists answers false instead of throwing, and the path is then sought
    // under the project root.
    std::error_code error;
    if (platform::is_absolute_path(path) && std::filesystem::exists(path, error))
        return path;
    // relative_path drops the root, because operator/ would discard the project root on meeting an
    // absolute path. If /logos/a.png does not exist, logos/a.png in the project is used.
    return get_project_root() / path.relative_path();
}

// Without a list, attachments and attachment_path are read as a list of two. Whatever is no string
// becomes empty and is dropped.
std::vector<std::string> attached_files(const Json& data)
{
    std::vector<std::string> files;
    const auto& attachments = get(data, "attachments");
    for (const auto& item :
        attachments.is_array() ? attachments : Json::array({attachments, get(data, "attachment_path")}))
        if (auto file = trimmed(replace_all(item.is_string() ? as_text(item) : "", "\"", "")); !file.empty())
            files.push_back(std::move(file));
    return files;
}

}

DrawnDocument read_drawn_document(const Json& data, const Json& company, DrawnKind kind,
    const LetterLanguage& language, const DrawingLook& look)
{
    const auto& words = WORDS[static_cast<int>(kind)];
    const auto text_or = [&](std::initializer_list<std::string_view> paths, const char* key) {
        auto text = first_text(data, paths);
        return text.empty() ? language.t(key) : text;
    };
    DrawnDocument document;
    document.kind = kind;
    document.title = kind == DrawnKind::invoice ? text_or({"invoice_display_title"}, words.title_key)
                                                : language.t(words.title_key, words.title);
    document.accent = accent_of(look);
    document.currency = sales::document_currency(data);
    document.seller = seller_of(data, company);
    document.buyer = buyer_of(data);
    add_facts(document, data, words, language);
    if (kind != DrawnKind::invoice)
        document.references = reference_lines(data, language);
    add_items(document, data, language);
    document.adjustments = adjustments_of(data, "allowances", "charges", language);
    document.totals = document_totals(document, data);
    document.intro = text_or({"texts.intro", "texts.intro_text", "intro_text"}, words.intro_key);
    // Either name for the end date counts, as in add_facts; an offer with neither gets a closing
    // text of its own.
    const bool open_offer
        = kind == DrawnKind::offer && first_text(data, {"valid_until", "validity_date"}).empty();
    document.closing = text_or({"texts.payment", "texts.payment_text", "payment_text"},
        open_offer ? "PAYMENT_OFFER_DEFAULT_NO_DATE" : words.closing_key);
    document.notes = texts_at(data, "letter.tax_notes");
    const bool asks_for_money = kind == DrawnKind::invoice && !flag_at(data, "is_credit_note");
    if (asks_for_money)
        document.balance = balance_of(data, document.totals);
    // data is const, so [] on a lacking key would be undefined behaviour; contains has to be asked
    // first.
    if (kind == DrawnKind::invoice && data.contains("letter"))
        take_letter(document, data["letter"]);
    else if (asks_for_money)
        add_payment(document, data, language);
    document.legal_note = language.t(words.note_key);
    document.logo = logo_of(data);
    document.attachments = attached_files(data);
    return document;
}

// Tax is worked out once on the group's net, not item by item, and nothing is rounded: 33.33 and
// 66.67 at 19% give net 100, tax 19 and gross 119. The subtotals under each table use the same
// sums as document_totals does when it adds up groups.
DrawnSums sums_of(double rate, const std::vector<DrawnItem>& items)
{
    DrawnSums sums;
    for (const auto& item : items)
        sums.net += item.total;
    sums.tax = sums.net * rate / 100;
    sums.gross = sums.net + sums.tax;
    return sums;
}

}
