/*
 * Turns the stored JSON document into the structured e-invoice and checks the result against the
 * printed total. map_document fills one EInvoice step by step, and later steps read what earlier
 * ones left there: the header needs the buyer's endpoint, allowances and charges of the whole
 * document need the finished lines, and the sums need amounts whose signs are settled. The amount
 * paid and due is worked out from those sums, and VAT rates outside the scope of VAT are removed
 * after the adding up, which still reads them. Wording comes from the texts of the letter in the
 * document's language. compare_with_letter runs on the finished invoice and reports a differing
 * gross total.
 */
#include "einvoice/mapping/document_mapping.h"

#include "einvoice/mapping/document_values.h"
#include "einvoice/model/code_lists.h"
#include "einvoice/model/terms.h"
#include "foundation/files/mime.h"
#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "pdf/letter/default_texts.h"
#include "pdf/letter/payment_context.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_facts.h"
#include "sales/document/invoice_calculator.h"
#include "sales/document/invoice_kind.h"
#include "sales/document/legal_name.h"
#include "sales/document/lifecycle.h"
#include "sales/document/position_row.h"
#include "sales/document/snapshot_model.h"
#include "sales/document/tax_hints.h"
#include "sales/form/adjustments.h"
#include "sales/form/form_load.h"
#include "sales/parties/party_forms.h"
#include "sales/worth/payment_means.h"
#include "sales/worth/preceding.h"
#include "sales/worth/settlement.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

// Scheme of an endpoint that is a mail address; map_party and use_mail_as_endpoint both set it.
constexpr const char* MAIL_SCHEME = "EM";

// The words of the letter, in its language: letter and e-invoice say the same.
const pdf::LetterLanguage& letter_language(const Json& document)
{
    // Both languages are built once, on first use, so the returned reference stays valid for the
    // life of the program. A language other than English ends up as German.
    static const pdf::LetterLanguage german("de");
    static const pdf::LetterLanguage english("en");
    return to_lower(pdf::written_language(document)) == english.code() ? english : german;
}

// What the user has written there; nothing for a default text, which gives way to the one that fits.
std::string own_text(const Json& document, std::string_view path, std::string_view usual)
{
    // `usual` is the key of a default text. If the stored text is one of its wordings the result
    // is empty, and callers then choose their own sentence by that emptiness.
    static const pdf::DefaultTexts defaults;
    auto text = trimmed_at(document, path);
    return defaults.has(usual, text) ? std::string() : text;
}

// --- parties

void map_address(Address& address, const Json& block)
{
    address.line1 = sales::render_street_line(trimmed_at(block, "street"), trimmed_at(block, "house_no"));
    address.line2 = trimmed_at(block, "address_addition");
    address.city = trimmed_at(block, "city");
    address.postcode = trimmed(first_text(block, {"postcode", "zip"}));
    address.country_code = country_code(text_at(block, "country_code"));
}

// Fills what sellers and buyers have in common. Callers add to it or replace parts of it
// afterwards.
void map_party(Party& party, const Json& block)
{
    // The address comes first because completing the VAT id below needs the country code.
    map_address(party, block);
    party.name = trimmed_at(block, "name");
    party.trading_name = trimmed_at(block, "trading_name");
    party.vat_id = complete_vat_id(trimmed_at(block, "vat_id"), party.country_code);
    party.endpoint = trimmed_at(block, "endpoint_id");
    party.endpoint_scheme = sales::code_before_dash(text_at(block, "endpoint_scheme"));
    // A Leitweg-ID is compacted before its scheme is guessed, so the endpoint has its final form
    // whichever branch below applies.
    if (sales::is_leitweg_id(party.endpoint, party.endpoint_scheme))
        party.endpoint = compact(party.endpoint);
    // A scheme stated in the document is kept, and without an endpoint there is nothing to name a
    // scheme for.
    if (!party.endpoint_scheme.empty() || party.endpoint.empty())
        return;
    // Without a stated scheme the form of the endpoint decides: an "@" makes it a mail address,
    // otherwise it is tested as a Leitweg-ID. If neither fits, the scheme stays empty.
    if (party.endpoint.find('@') != std::string::npos)
        party.endpoint_scheme = MAIL_SCHEME;
    else if (sales::is_leitweg_id(party.endpoint, {}))
        party.endpoint_scheme = sales::LEITWEG_SCHEME;
}

// Fallback for a party without an endpoint of its own; an existing one wins over the mail address.
void use_mail_as_endpoint(Party& party, const std::string& mail)
{
    if (!party.endpoint.empty() || mail.empty())
        return;
    // Endpoint and scheme are set as a pair, so a scheme that was stored without an endpoint is
    // replaced here.
    party.endpoint = mail;
    party.endpoint_scheme = MAIL_SCHEME;
}

// The buyer must be able to tell who the seller is.
void identify_by_tax_number(Seller& seller)
{
    // The tax number steps in when both the VAT id and the registration are empty. map_seller
    // calls this, and leave_out_vat calls it again once it has cleared the VAT id.
    if (seller.vat_id.empty() && seller.legal_registration.empty())
        seller.identifier = seller.tax_registration;
}

void map_seller(Seller& seller, const Json& block)
{
    map_party(seller, block);
    // This replaces the plain name set by map_party, and it has to stand before the contact, which
    // falls back to the seller's name.
    seller.name = sales::legal_name(block);
    seller.legal_registration = trimmed(first_text(block, {"legal_registration_id", "hr_no"}));
    seller.tax_registration = trimmed(first_text(block, {"tax_no", "tax_number"}));
    seller.contact_name = text_or(trimmed(first_text(block, {"contact_person", "contact"})), seller.name);
    seller.phone = trimmed_at(block, "phone");
    seller.email = trimmed_at(block, "email");
    // Needs the endpoint from map_party and the mail address read just above.
    use_mail_as_endpoint(seller, seller.email);
    identify_by_tax_number(seller);
}

void map_buyer(Buyer& buyer, const Json& block)
{
    map_party(buyer, block);
    buyer.contact_name = trimmed(first_text(block, {"contact_name", "contact", "sprechpartner"}));
    buyer.phone = trimmed(first_text(block, {"contact_phone", "phone"}));
    buyer.email = trimmed(first_text(block, {"contact_email", "email"}));
    // The endpoint prefers the buyer's general mail address, while `buyer.email` prefers that of
    // the contact. With both stored, invoices go to the first and the contact details show the
    // second.
    use_mail_as_endpoint(buyer, text_or(trimmed_at(block, "email"), buyer.email));
}

void map_tax_representative(TaxRepresentative& representative, const Json& block)
{
    // The name decides whether there is a representative: without one the block is ignored, even
    // if it holds an address or a VAT id, and the default value stays.
    if (trimmed_at(block, "name").empty())
        return;
    map_address(representative, block);
    representative.name = trimmed_at(block, "name");
    representative.vat_id = complete_vat_id(trimmed_at(block, "vat_id"), representative.country_code);
}

// --- references

std::string type_code_of(const Json& document)
{
    // Not `document_type`: other programs name a credit note here, which is an invoice all the same.
    const auto doc_type = to_upper(trimmed(first_text(document, {"doc.type", "doc.doc_type", "doc_type"})));
    // Credit notes are settled here, so a type code stored under `invoice` has no influence on
    // them.
    if (doc_type == "CREDITNOTE" || doc_type == "GUTSCHRIFT" || doc_type == "CREDIT_NOTE")
        return "381";
    // A document that is neither a credit note nor an invoice gets an empty type code.
    if (doc_type != sales::DocumentType::INVOICE && doc_type != "RECHNUNG")
        return {};
    // A stored code wins over the one derived from the variant and the cancellation mode.
    const auto stored = trimmed(first_text(document, {"invoice.type_code", "invoice.invoice_type_code"}));
    return stored.empty() ? sales::derive_invoice_type_code(
               text_at(document, "invoice.invoice_variant"), text_at(document, "invoice.storno_mode"))
                          : stored;
}

// Authorities demand their Leitweg-ID; others accept whatever they can recognise.
std::string buyer_reference(const Json& document, const Buyer& buyer)
{
    const auto given = trimmed(
        first_text(document, {"invoice.buyer_reference", "buyer.reference", "reference.buyer_reference"}));
    // A reference given in the document is taken whatever its form; only a Leitweg-ID is
    // compacted.
    if (!given.empty())
        return sales::is_leitweg_id(given, {}) ? compact(given) : given;
    // The global id counts only if it is a Leitweg-ID under its own scheme. Otherwise the endpoint
    // serves, so map_buyer must have run before.
    const auto global_id = trimmed_at(document, "buyer.global_id");
    return sales::is_leitweg_id(global_id, text_at(document, "buyer.global_id_scheme")) ? compact(global_id)
                                                                                        : buyer.endpoint;
}

void add_preceding(EInvoice& invoice, const std::string& number, const std::string& date)
{
    const PrecedingInvoice preceding{number, date};
    // Without a number there is nothing to refer to. An entry equal to one already listed is
    // skipped, so several payments on the same down payment invoice name it once.
    if (!number.empty()
        && std::ranges::find(invoice.preceding_invoices, preceding) == invoice.preceding_invoices.end())
        invoice.preceding_invoices.push_back(preceding);
}

// An invoice made from an order confirmation carries that one's number in `preceding_number`: only
// corrections and credit notes name an invoice there.
void map_preceding_invoices(EInvoice& invoice, const Json& document)
{
    // The type code must be set by now. For these two types the prepayments are not looked at, and
    // the stored reference is the single source.
    if (invoice.type_code == "384" || invoice.type_code == "381") {
        add_preceding(invoice,
            trimmed(
                first_text(document, {"invoice.preceding_invoice_reference", "invoice.preceding_number"})),
            first_date(document, {"invoice.preceding_invoice_issue_date", "invoice.preceding_date"}));
        return;
    }
    // On other invoices the earlier invoices are those of the down payments. Rows that pay the
    // sale itself are left out, as in note_of.
    for (const auto& row : sales::settle(document).prepayments)
        if (!sales::pays_the_sale(document, row))
            add_preceding(invoice, text_or(row.invoice_reference, row.reference), to_iso_date(row.date));
}

// "#SKONTO#TAGE=14#PROZENT=2.00#" is read by programs: the official rules want it in a line of its own, with
// a break at the end. The editor's field has a single line.
std::string with_discount_lines(const std::string& terms)
{
    // "Sofort #SKONTO#TAGE=14#PROZENT=2.00# netto 30" splits into "Sofort " and
    // "TAGE=14#PROZENT=2.00# netto 30". It comes out as three lines: "Sofort",
    // "#SKONTO#TAGE=14#PROZENT=2.00#" and "netto 30".
    auto parts = split(terms, "#SKONTO#");
    for (auto& part : parts) {
        // For a part made of blanks alone the search gives npos, and npos + 1 is 0, so the whole
        // part is erased.
        part.erase(part.find_last_not_of(" \t\r\n") + 1);
        // Looks for the last "#" before the first blank, which closes the discount code; a "#"
        // among the later words does not count. Without a blank the search starts at the end of
        // the part, and without any "#" the result wraps to 0, which the next line tests for.
        const auto end = part.rfind('#', part.find_first_of(" \t\r\n")) + 1;
        // The first part stands before the first "#SKONTO#" and holds no code, so it is left in
        // one piece.
        if (&part != &parts.front() && end > 0 && end < part.size()) // words stand behind it
            part = part.substr(0, end) + "\n" + trimmed(part.substr(end));
    }
    // Trimming removes the break that arises when the terms begin with "#SKONTO#", but also the
    // one wanted at the end. That one is put back when a code comes last.
    const auto lines = trimmed(join(parts, "\n#SKONTO#"));
    return parts.size() > 1 && lines.ends_with('#') ? lines + "\n" : lines;
}

std::string typed_terms(const Json& document)
{
    return trimmed(
        first_text(document, {"payment.terms_text", "invoice.payment_terms", "payment.payment_terms"}));
}

// What was agreed, without the name of a means of payment: that is no term.
std::string agreed_terms(const Json& document)
{
    // The method is a substitute for missing typed terms, and a plain transfer is not accepted as
    // such.
    const auto typed = typed_terms(document);
    const auto method = trimmed_at(document, "terms.payment.method");
    return typed.empty() && !sales::is_plain_transfer(method) ? method : typed;
}

// Whoever pays by the letter must not pay again by the e-invoice.
std::string payment_terms(const Json& document, const std::string& due_date)
{
    // The order of the cases is the order of precedence: nothing to pay, direct debit, agreed
    // terms, due date, number of days, and last a general sentence for means other than a
    // transfer.
    const auto& letter = letter_language(document);
    // Some texts of the letter end in a colon because something follows them there. Here they
    // stand alone, so the colon becomes a full stop.
    const auto sentence = [&](std::string_view key) {
        auto text = letter.t(key);
        return text.ends_with(':') ? text.substr(0, text.size() - 1) + "." : text;
    };
    // The reason is itself the key of a text, which is why it can go straight into `sentence`.
    if (const auto reason = sales::nothing_to_pay(document); !reason.empty()) {
        const auto kind = sales::resolve_invoice_kind(document);
        // The user's own payment text is used for true credit notes. A cancellation gets the
        // standard sentence even if such a text is stored.
        const bool is_credit = kind.is_credit_note && kind.variant != "CANCELLATION_INVOICE";
        const auto own = is_credit ? own_text(document, "texts.payment_text", "PAYMENT_DEFAULT") : "";
        return own.empty() ? sentence(reason) : pdf::fill_payment_text(own, letter.date(due_date));
    }
    const auto way = sales::payment_way(sales::document_payment_means(document));
    // Gives an empty string for a missing or unreadable date, which lets each caller go on to its
    // next choice.
    const auto on_day = [&](std::string_view key) {
        return parse_date(due_date) ? fmt::format("{} {}", letter.t(key), letter.date(due_date))
                                    : std::string();
    };
    if (way == sales::PaymentWay::direct_debit) {
        const auto debit = text_or(on_day("LABEL_DEBIT_DATE"), sentence("PAYMENT_DEBIT"));
        // If nothing was typed, the break after the debit sentence is left dangling;
        // with_discount_lines trims it away.
        const auto typed = trimmed(pdf::with_net_terms(typed_terms(document), ""));
        // The terms of an imported invoice say it already.
        return with_discount_lines(typed.starts_with(debit) ? typed : debit + "\n" + typed);
    }
    // Agreed terms come before the due date, which stays in a field of its own in the header.
    if (const auto terms = pdf::with_net_terms(agreed_terms(document), letter.t("TERMS_NET")); !terms.empty())
        return with_discount_lines(terms);
    if (auto due = on_day("LABEL_DUE"); !due.empty())
        return due;
    // A whole number is put into the sentence in place of "{days}"; anything else is shown as it
    // was written.
    if (const auto days = trimmed_at(document, "terms.payment.days"); !days.empty())
        return fmt::format("{}: {}", letter.t("LABEL_TERMS_DAYS"),
            parse_integer(days) ? replace_all(letter.t("TERMS_DAYS"), "{days}", days) : days);
    // A transfer without terms or date leaves the field empty. Other means still need a word on
    // how payment is made.
    return way == sales::PaymentWay::transfer ? std::string() : sentence("PAYMENT_OTHER");
}

// The letter names the VAT in each down payment. Without it the seller owes that VAT a second time; a small
// business would owe what it names. An imported note may say it already.
std::string note_of(const Json& document)
{
    const auto& letter = letter_language(document);
    const auto typed = trimmed_at(document, "invoice.einvoice_note");
    // Where the document is free of VAT, the typed note goes out unchanged and no VAT of a down
    // payment is named.
    if (sales::is_free_of_vat(document))
        return typed;
    auto note = typed;
    for (const auto& row : sales::settle(document).prepayments) {
        // A payment on the sale itself is no down payment with VAT of its own to name.
        if (sales::pays_the_sale(document, row))
            continue;
        auto line = letter.t("PREPAYMENT");
        if (const auto number = text_or(row.invoice_reference, row.reference); !number.empty())
            line += " " + number;
        if (!row.date.empty())
            line += fmt::format(" {} {}", letter.t("DATED"), letter.date(row.date));
        line += ": " + pdf::named_vat(row.paid, letter);
        // Rows without VAT add nothing. The search covers the typed note and not the lines added
        // here, so two down payments with the same wording are both listed.
        if (!row.paid.tax.is_zero() && typed.find(line) == std::string::npos)
            note += (note.empty() ? "" : "\n") + line;
    }
    return note;
}

// Expects the buyer to be mapped already. The type code and due date set here steer the later
// steps.
void map_header(EInvoice& invoice, const Json& document)
{
    const auto text
        = [&](std::initializer_list<std::string_view> paths) { return trimmed(first_text(document, paths)); };
    invoice.number = sales::document_number(document);
    invoice.issue_date = to_iso_date(sales::document_date(document));
    invoice.type_code = type_code_of(document);
    invoice.currency = sales::document_currency(document);
    invoice.buyer_reference = buyer_reference(document, invoice.buyer);
    invoice.due_date = to_iso_date(sales::document_due_date(document));
    invoice.payment_terms = payment_terms(document, invoice.due_date);
    // The date is cleared only after payment_terms has used it: the user's text on a credit note
    // may have the date filled in.
    if (!sales::nothing_to_pay(document).empty())
        invoice.due_date.clear();
    invoice.note = note_of(document);
    invoice.project = text({"invoice.project_reference", "reference.project_reference"});
    invoice.contract = text({"invoice.contract_reference", "reference.contract_reference"});
    invoice.purchase_order = text({"invoice.purchase_order_ref", "reference.purchase_order_ref"});
    invoice.sales_order = text({"invoice.sales_order_ref", "reference.sales_order_ref"});
    invoice.receiving_advice = text({"invoice.receiving_advice_reference"});
    invoice.despatch_advice = text({"invoice.despatch_advice_reference"});
    invoice.tender = text({"invoice.tender_or_lot_reference"});
    invoice.object_identifier = text({"invoice.invoiced_object_identifier"});
}

// --- delivery and payment

void map_delivery(EInvoice& invoice, const Json& document)
{
    const auto start = first_date(document, {"invoice.service_period_start", "invoice.service_date"});
    const auto end = first_date(document, {"invoice.service_period_end"});
    const auto& block = object_at(document, "delivery");
    auto& delivery = invoice.delivery;
    delivery.date = first_date(block, {"date"});
    // An end date makes a period, even if its start is unknown, and the delivery date stays beside
    // it. Without an end the start is a single day: it becomes the delivery date if there is none.
    // If the service was on the 1st and the delivery on the 5th, the 1st is kept as a period of
    // one day.
    if (!end.empty()) {
        invoice.period_start = start;
        invoice.period_end = end;
    } else if (delivery.date.empty()) {
        delivery.date = start;
    } else if (start != delivery.date) {
        invoice.period_start = invoice.period_end = start;
    }
    delivery.name = trimmed_at(block, "name");
    delivery.location = trimmed_at(block, "location_id");
    // Every document has a country here: alone it is no address.
    map_address(delivery, block);
    // The emptied country code is also the sign by which deliver_to_buyer knows that no address
    // was given.
    if ((delivery.line1 + delivery.line2 + delivery.postcode + delivery.city).empty())
        delivery.country_code.clear();
}

// Supplies to other EU countries must name where they went.
void deliver_to_buyer(EInvoice& invoice)
{
    // Category K marks supplies within the EU. Lines and items of the whole document are both
    // checked, so all of them must be mapped before.
    const auto is_supply = [](const auto& item) { return item.vat_category == "K"; };
    const bool goes_abroad = std::ranges::any_of(invoice.lines, is_supply)
        || std::ranges::any_of(invoice.allowances, is_supply)
        || std::ranges::any_of(invoice.charges, is_supply);
    // The cast copies the address part alone; name, location and date of the delivery keep their
    // values.
    if (goes_abroad && invoice.delivery.country_code.empty())
        static_cast<Address&>(invoice.delivery) = invoice.buyer;
}

void map_payment(Payment& payment, const Json& document)
{
    const auto text
        = [&](std::initializer_list<std::string_view> paths) { return trimmed(first_text(document, paths)); };
    const auto account
        = [&](std::initializer_list<std::string_view> paths) { return compact(first_text(document, paths)); };
    payment.means_code = sales::document_payment_means(document);
    payment.means_text = text({"payment.means_text"});
    // The words for a plain transfer are dropped where they would mislead: when the code stands
    // for another means, or when the letter is not in German.
    if (sales::is_plain_transfer(payment.means_text)
        && (sales::payment_way(payment.means_code) != sales::PaymentWay::transfer
            || letter_language(document).code() != "de"))
        payment.means_text.clear();
    payment.remittance = text({"payment.remittance_info", "payment.reference", "payment.creditor_reference"});
    // Just the fields of the chosen way are filled, so an account stored on a document paid by
    // card does not reach the e-invoice.
    switch (sales::payment_way(payment.means_code)) {
    case sales::PaymentWay::transfer:
        payment.account = account({"payment.bank.iban", "seller.iban"});
        payment.account_name = sales::payee_name(document);
        payment.bic = compact(sales::payee_bic(document));
        break;
    case sales::PaymentWay::direct_debit:
        payment.mandate = text({"payment.mandate_id"});
        payment.creditor_id = text({"payment.creditor_id", "payment.creditor_reference"});
        payment.debited_account = account({"payment.debit_iban"});
        break;
    case sales::PaymentWay::card:
        // The number is masked before it enters the invoice, so the full one is not carried along.
        payment.card_number = masked_card_number(text({"payment.card_pan"}));
        payment.card_holder = text({"payment.card_holder"});
        break;
    case sales::PaymentWay::agreed:
        break;
    }
}

// --- positions, allowances and charges

void map_vat(std::string& category, Number& rate, const Json& item, const Json& document)
{
    // The rate depends on the category: exempt items and those in category O get zero, even if the
    // document stores a rate for them.
    category = sales::vat_category_of(item, document);
    const bool has_none = sales::is_exempt_category(category) || category == "O";
    // The rate is set in every case, with zero for a missing one. priced and add_up read it
    // without asking, and find_share compares it. Category O loses it at the very end, in
    // leave_out_vat.
    rate
        = has_none ? Decimal(0) : first_number(item, {"tax_rate", "vat_rate", "vatrate"}).value_or(Decimal());
}

struct ItemKind {
    const char* fallback; // reason
    const char* label; // of the letter
    CodeList codes; // others are refused by the official rules
};

constexpr ItemKind ALLOWANCE{"Rabatt", "ALLOWANCE", CodeList::allowance_reasons};
constexpr ItemKind CHARGE{"Zuschlag", "CHARGE", CodeList::charge_reasons};

AllowanceCharge map_item(const Json& item, const ItemKind& kind)
{
    AllowanceCharge result;
    // A missing amount becomes zero and is therefore set in every result, so the callers can read
    // it unasked. They drop items that are still zero.
    result.amount = first_number(item, {"amount"}).value_or(Decimal()).rounded();
    result.percentage = first_number(item, {is_missing(item, "percent") ? "percentage" : "percent"});
    result.base_amount = first_number(item, {is_missing(item, "base_amount") ? "baseAmount" : "base_amount"});
    const auto code = sales::code_before_dash(text_at(item, "reason_code"));
    // A code that is not on the list is left out, while the item itself and its written reason
    // stay.
    if (is_listed(kind.codes, code))
        result.reason_code = code;
    result.reason = trimmed(first_text(item, {"reason", "reason_text"}));
    return result;
}

// Each needs a reason. The names of the codes are German.
void complete_reasons(
    std::vector<AllowanceCharge>& items, const ItemKind& kind, const pdf::LetterLanguage& letter)
{
    // A reason that was written is kept. Otherwise a German letter takes the name of the code or,
    // without a code, the general word; any other language takes the label of the letter.
    for (auto& item : items)
        if (item.reason.empty())
            item.reason = letter.code() != "de" ? letter.t(kind.label)
                : item.reason_code.empty()      ? kind.fallback
                                                : get_code_name(kind.codes, item.reason_code);
}

// A percentage may stand only together with its base, and only when the two give the amount.
void drop_idle_percentage(AllowanceCharge& item)
{
    // The base is rounded before the check, so the test uses the very figure that goes out.
    if (item.base_amount)
        item.base_amount = item.base_amount->rounded();
    // A base of 200.00 at 10 percent gives 20.00. An amount of 20.00 keeps both figures; an amount
    // of 19.00 loses both and stands alone.
    if (item.percentage && item.base_amount && !item.percentage->is_zero()
        && item.base_amount->percent(*item.percentage).rounded() == *item.amount)
        return;
    item.percentage.reset();
    item.base_amount.reset();
}

// Reads the items of a single line. They get no VAT category or rate here, since the line carries
// those.
std::vector<AllowanceCharge> map_line_items(const Json& line, const char* key, const ItemKind& kind)
{
    std::vector<AllowanceCharge> items;
    for (const auto& entry : list_at(line, key)) {
        if (!entry.is_object())
            continue;
        auto item = map_item(entry, kind);
        drop_idle_percentage(item);
        if (!item.amount->is_zero())
            items.push_back(std::move(item));
    }
    return items;
}

// A percentage over several VAT rates is stored as an amount for each, taken from the positions at that rate.
void find_share(AllowanceCharge& item, const Json& entry, const std::vector<Line>& lines)
{
    // Each stored part names the percentage of the whole. With 10 percent over lines of 100.00 at
    // 19 and 50.00 at 7 percent, the part at 19 percent holds 10.00 and gets the base 100.00,
    // which passes drop_idle_percentage.
    const auto percent = first_number(get(entry, sales::PART_OF), {"percent"});
    if (!percent)
        return;
    Decimal base;
    // Category and rate must both match. The item's own must be set before the call, and a line
    // without a net amount adds nothing.
    for (const auto& line : lines)
        if (line.vat_category == item.vat_category && line.vat_rate == item.vat_rate)
            base += line.net_amount.value_or(Decimal());
    item.percentage = percent;
    item.base_amount = base;
}

std::vector<AllowanceCharge> map_document_items(
    const Json& document, const char* key, const ItemKind& kind, const std::vector<Line>& lines)
{
    // The net sum of the lines as stored. If the document has none, complete_amount is not called
    // and the amount stays as read.
    const auto base = first_number(document, {"amounts.line_net", "amounts.subtotal_net"});
    std::vector<AllowanceCharge> items;
    for (const auto& entry : list_at(document, key)) {
        if (!entry.is_object())
            continue;
        auto item = map_item(entry, kind);
        if (base)
            complete_amount(item, *base);
        // The order matters: find_share compares the category and rate set here, and
        // drop_idle_percentage must see the base that find_share found.
        map_vat(item.vat_category, item.vat_rate, entry, document);
        find_share(item, entry, lines);
        drop_idle_percentage(item);
        if (!item.amount->is_zero())
            items.push_back(std::move(item));
    }
    return items;
}

// Documents that were not written here may know a discount only as a sum.
std::vector<AllowanceCharge> map_line_allowances(const Json& line)
{
    // The list wins; the single sum is read only when the list is empty, so a discount stored both
    // ways is taken once.
    if (!list_at(line, "line_allowances").empty())
        return map_line_items(line, "line_allowances", ALLOWANCE);
    // The sum is dressed up as a list with one entry and so passes the same rounding and checks of
    // the code. An amount of zero gives an empty list.
    const Json discount = {{"amount", get(line, "discount_amount")},
        {"reason", get(line, "allowance_reason")}, {"reason_code", get(line, "allowance_reason_code")}};
    return map_line_items({{"line_allowances", Json::array({discount})}}, "line_allowances", ALLOWANCE);
}

// Prices are never below zero: what is taken back is a negative quantity.
void turn_negative_price(Line& line)
{
    // A price of -50 for 2 pieces becomes 50 for -2, with the same product. A missing quantity
    // counts as 1 and becomes -1. The net amount is not touched, as it carries that sign already.
    if (!line.net_price || !line.net_price->is_negative())
        return;
    line.net_price = -*line.net_price;
    line.quantity = -line.quantity.value_or(Decimal(1));
}

Line map_line(const Json& entry, size_t position, const Json& document)
{
    const auto text
        = [&](std::initializer_list<std::string_view> keys) { return trimmed(first_text(entry, keys)); };
    Line line;
    // Without a number of its own the line is known by its place in the list.
    line.id = text_or(text({"line_no", "position"}), std::to_string(position));
    line.note = text({"notes"});
    line.quantity = first_number(entry, {"quantity", "invoiced_quantity"});
    // A stated code is preferred; the word used for the unit is a basis for guessing.
    line.unit_code = text_or(text({"unit_code"}), guess_unit_code(text_at(entry, "unit")));
    line.net_amount = first_number(entry, {"net_amount", "amount_net", "line_extension_amount"});
    line.net_price = first_number(entry, {"unit_price", "price"});
    line.period_start = first_date(entry, {"period_start"});
    line.period_end = first_date(entry, {"period_end"});
    line.name = text({"name", "description"});
    // The name falls back to the description, so the description is set only where it says
    // something more.
    if (const auto description = text({"description"}); description != line.name)
        line.description = description;
    line.seller_item_id = text({"product_code", "item_id"});
    map_vat(line.vat_category, line.vat_rate, entry, document);
    line.exemption_code = to_upper(text({"exempt_code", "vat_exempt_reason_code", "vat_exemption_code"}));
    line.exemption_reason = text({"exempt_reason", "vat_exempt_reason_text", "vat_exemption_reason"});
    line.allowances = map_line_allowances(entry);
    line.charges = map_line_items(entry, "line_charges", CHARGE);
    // Comes last because it needs both price and quantity.
    turn_negative_price(line);
    return line;
}

// --- sums

// What the letter says about the exemption.
std::string exemption_note(const Json& document, const std::string& category)
{
    const auto& letter = letter_language(document);
    // A text the user wrote wins. `usual` names the default to be recognised and ignored, `hint`
    // the text that takes its place; the two differ where the default is too general for the case.
    const auto note_or = [&](const char* path, std::string_view usual, std::string_view hint) {
        return text_or(own_text(document, path, usual), letter.t(hint));
    };
    const auto small_business
        = [&] { return note_or("texts.small_business_note", "HINT_SMALL_BUSINESS", "HINT_SMALL_BUSINESS"); };
    // The hint for reverse charge depends on the buyer's country.
    if (sales::recipient_owes_tax(category))
        return note_or("texts.reverse_charge_note", "HINT_REVERSE_CHARGE_DEFAULT",
            sales::reverse_charge_hint(text_at(document, "buyer.country_code")));
    if (category == "G" || category == "K") {
        // The general default speaks of exports, so a supply within the EU gets its own wording.
        const auto note = note_or("texts.export_note", "HINT_EXPORT_DEFAULT",
            category == "G" ? "HINT_EXPORT_DEFAULT" : "HINT_INTRA_COMMUNITY");
        // If the seller charges no VAT anyway, both grounds are named, that of the small business
        // first.
        return sales::is_free_of_vat(document) ? small_business() + " " + note : note;
    }
    // Category E alone does not tell why. It is put down to the small business if the seller is
    // one or the document holds such a note.
    if (category == "E"
        && (sales::is_small_business(document) || flag_at(document, "texts.small_business_note")))
        return small_business();
    return letter.t(category == "O" ? "HINT_NOT_TAXABLE" : "HINT_EXEMPT");
}

std::string exemption_code(const std::string& category)
{
    // Codes for categories with a single fixed ground. Others give an empty code, and the reason
    // in words has to do.
    constexpr std::pair<std::string_view, const char*> CODES[]
        = {{"AE", "VATEX-EU-AE"}, {"K", "VATEX-EU-IC"}, {"G", "VATEX-EU-G"}};
    for (const auto& [key, code] : CODES)
        if (category == key)
            return code;
    return {};
}

void explain_exemption(VatRow& row, const EInvoice& invoice, const Json& document)
{
    // Rows in these categories get neither a reason nor a code.
    constexpr std::string_view UNEXPLAINED[] = {"S", "Z", "L", "M"};
    if (std::ranges::count(UNEXPLAINED, row.category) > 0)
        return;
    std::vector<std::string> reasons;
    for (const auto& line : invoice.lines)
        if (line.vat_category == row.category) {
            // A line without its own reason contributes the note of the letter. Equal reasons are
            // collected once, so ten lines with the same ground give one sentence.
            auto reason = text_or(line.exemption_reason, exemption_note(document, row.category));
            if (std::ranges::count(reasons, reason) == 0)
                reasons.push_back(std::move(reason));
            // The first line of the category that has a code decides for the whole row.
            row.exemption_code = text_or(row.exemption_code, line.exemption_code);
        }
    // The list is empty when the row comes from allowances or charges alone; the note of the
    // letter then stands in.
    row.exemption_reason = text_or(join(reasons, "; "), exemption_note(document, row.category));
    row.exemption_code = text_or(row.exemption_code, exemption_code(row.category));
}

// Brings allowances and charges into the form the calculator reads. Amount and rate must be set,
// which map_item and map_vat see to.
Json priced(const std::vector<AllowanceCharge>& items)
{
    auto records = Json::array();
    for (const auto& item : items)
        records.push_back({{"amount", item.amount->to_double()}, {"tax_category_code", item.vat_category},
            {"tax_rate", item.vat_rate->to_double()}});
    return records;
}

Number some_amount(double amount)
{
    // A sum of zero is left unset, as if there were no allowances or charges at all.
    return amount == 0.0 ? Number() : Decimal::from_double(amount);
}

// Works out the sums anew from the mapped lines and items instead of taking the stored ones. That
// is what gives compare_with_letter something to compare.
void add_up(EInvoice& invoice, const Json& document)
{
    auto lines = Json::array();
    for (const auto& line : invoice.lines)
        lines.push_back({{"net_amount", line.net_amount.value_or(Decimal()).to_double()},
            {"tax_category_code", line.vat_category}, {"tax_rate", line.vat_rate->to_double()}});
    // The calculator is the one of the sales side and works with doubles; its results are turned
    // back into decimals below.
    const auto sums = sales::InvoiceCalculator().calculate_totals(
        lines, priced(invoice.allowances), priced(invoice.charges));

    for (const auto& entry : sums.tax_breakdown) {
        VatRow row{.taxable_amount = Decimal::from_double(entry.taxable_amount),
            .tax_amount = Decimal::from_double(entry.tax_amount),
            .category = entry.category,
            .rate = Decimal::from_double(entry.rate)};
        // The reason is looked up while the row is built, from lines that still have their
        // category and own reason.
        explain_exemption(row, invoice, document);
        invoice.vat_rows.push_back(std::move(row));
    }
    auto& totals = invoice.totals;
    totals.lines = Decimal::from_double(sums.line_net);
    totals.allowances = some_amount(sums.allowance_total);
    totals.charges = some_amount(sums.charge_total);
    totals.net = Decimal::from_double(sums.tax_exclusive);
    totals.vat = Decimal::from_double(sums.tax_amount);
    totals.gross = Decimal::from_double(sums.tax_inclusive);
}

// --- signs

void turn(Number& number)
{
    // An unset number stays unset and does not become zero.
    if (number)
        number = -*number;
}

// Amount and base change sign together and the percentage stays: 10 percent of 200 is 20, and 10
// percent of -200 is -20.
void turn(std::vector<AllowanceCharge>& items)
{
    for (auto& item : items) {
        turn(item.amount);
        turn(item.base_amount);
    }
}

// A cancellation that leaves as a correction takes amounts back. A credit note gives them: its type alone
// says so, and its amounts are positive, unless it cancels what gave money back. Both may be stored with
// either sign.
void put_signs(EInvoice& invoice, const Json& document)
{
    // A missing total counts as zero and so as not negative.
    const auto total = first_number(document, {"amounts.total_gross"}).value_or(Decimal());
    const bool restores = text_at(document, sales::PrecedingEffect::PATH) == sales::PrecedingEffect::RESTORES;
    // For a credit note the total should be negative exactly when it restores an earlier one.
    // Stored as -119.00 without restoring, it is turned to 119.00; stored as 119.00 while
    // restoring, it is turned to -119.00. For other types counts_turned decides.
    if (invoice.type_code == "381" ? total.is_negative() == restores : !sales::counts_turned(document, total))
        return;
    turn_amounts(invoice);
}

void settle(EInvoice& invoice, const Json& document)
{
    auto& totals = invoice.totals;
    const auto settlement = sales::settle(document);
    // Starting point for what was paid; the two branches below may change its sign or replace it.
    auto paid = settlement.paid.gross + settlement.before.sum();
    if (sales::resolve_invoice_kind(document).variant == "CANCELLATION_INVOICE") {
        const auto gross = totals.gross.value_or(Decimal());
        // A gross of zero has no sign, so the type decides: anything but a credit note is then
        // taken as giving back.
        const bool gives_back = gross.is_negative() || (gross.is_zero() && invoice.type_code != "381");
        const bool of_refund = settlement.total.is_negative() && !settlement.gives_back;
        // What was paid must point the same way as the gross total. If the cancellation gives
        // money back and the original was no refund, or neither holds, the sign fits no longer or
        // still: only a difference between the two turns it.
        if (gives_back != of_refund)
            paid = -paid;
    } else if (settlement.prepayments.empty() && settlement.due) {
        // put_signs may have turned the invoice against the stored document. Stored figures are
        // then turned as well before they are used.
        const bool is_turned
            = totals.gross.value_or(Decimal()).is_negative() != settlement.total.is_negative();
        const auto stated = [&](const Decimal& stored) { return (is_turned ? -stored : stored).rounded(); };
        // Without listed prepayments the difference counts: a total of 119.00 with 19.00 still due
        // means that 100.00 was paid.
        paid = stated(settlement.total - *settlement.due);
        // A sum rounded for payment asks for another amount without anything paid.
        if (const auto rounding = first_number(document, {"amounts.rounding"});
            rounding && !rounding->is_zero() && !paid.is_zero()) {
            totals.rounding = stated(*rounding);
            paid += *totals.rounding;
        }
    }
    // With nothing paid the field stays unset.
    if (!paid.is_zero())
        totals.paid = paid;
    totals.due = totals.gross.value_or(Decimal()) - paid + totals.rounding.value_or(Decimal());
}

// Outside the scope of VAT the official rules allow neither a rate nor a VAT id.
void leave_out_vat(EInvoice& invoice)
{
    // One item in category O is enough to clear the VAT ids of the whole invoice.
    bool is_outside = false;
    const auto drop_rates = [&](auto& items) {
        for (auto& item : items)
            if (item.vat_category == "O") {
                item.vat_rate.reset();
                is_outside = true;
            }
    };
    drop_rates(invoice.lines);
    drop_rates(invoice.allowances);
    drop_rates(invoice.charges);
    if (!is_outside)
        return;
    invoice.seller.vat_id.clear();
    invoice.buyer.vat_id.clear();
    // A tax representative is named through a VAT id, so the whole block goes.
    invoice.tax_representative = {};
    // The seller may just have lost the one thing that identified it, so the tax number is tried
    // again.
    identify_by_tax_number(invoice.seller);
}

// --- attachments

std::vector<SupportingDocument> map_attachments(const Json& document, const AttachmentFinder& find_file)
{
    // Several shapes are accepted: a list, an object with the list under `items`, or a single
    // object there. If none of them gives a list, `attachments_list` is read.
    const auto& attachments = get(document, "attachments");
    auto items = attachments.is_object() ? get(attachments, "items") : attachments;
    if (items.is_object() && !items.empty()) // a single one
        items = Json::array({items});
    std::vector<SupportingDocument> documents;
    for (const auto& entry : items.is_array() ? items : list_at(document, "attachments_list")) {
        // A bare string is taken as a path and wrapped, so the rest can treat all entries alike.
        const Json item = entry.is_string() ? Json{{"rel_path", entry}} : entry;
        const auto path = trimmed(first_text(item, {"rel_path", "file_path", "path"}));
        // Without a file name the last part of the path serves: "plans/ground.pdf" gives
        // "ground.pdf". A path without a separator is taken whole, since npos + 1 is 0.
        const auto name = text_or(
            trimmed(first_text(item, {"filename", "file_name"})), path.substr(path.find_last_of("/\\") + 1));
        SupportingDocument result;
        result.location = trimmed_at(item, "uri");
        result.reference = text_or(name, result.location);
        result.description = trimmed(first_text(item, {"description", "note", "purpose_text"}));
        // An entry with neither a name nor a location cannot be referred to and is skipped.
        if (result.reference.empty())
            continue;
        // The content is fetched only for entries marked for embedding, and only if the caller
        // passed a finder. Otherwise the entry remains a mere reference.
        if (flag_at(item, sales::EMBED_IN_XML) && find_file) {
            result.file = find_file(item);
            result.filename = name;
            result.mime_code = mime_type(name);
        }
        documents.push_back(std::move(result));
    }
    // Has to wait until the list is complete, as a name can be judged unique only against all the
    // others.
    make_filenames_unique(documents);
    return documents;
}

}

// Turns quantities and amounts but neither prices nor sums. The price stays as it is because the
// quantity carries the sign, and sums made before the call would no longer match.
void turn_amounts(EInvoice& invoice)
{
    for (auto& line : invoice.lines) {
        turn(line.quantity);
        turn(line.net_amount);
        turn(line.allowances);
        turn(line.charges);
    }
    turn(invoice.allowances);
    turn(invoice.charges);
}

EInvoice map_document(const Json& document, const AttachmentFinder& find_file)
{
    EInvoice invoice;
    map_seller(invoice.seller, object_at(document, "seller"));
    map_buyer(invoice.buyer, object_at(document, "buyer"));
    map_tax_representative(invoice.tax_representative, object_at(document, "tax_representative"));
    map_header(invoice, document);
    map_preceding_invoices(invoice, document);
    map_delivery(invoice, document);
    map_payment(invoice.payment, document);

    size_t position = 0;
    // Entries that are no objects are skipped but counted, so the third entry keeps the number 3
    // even if the second is unusable.
    for (const auto& line : list_at(document, "lines"))
        if (++position; line.is_object())
            invoice.lines.push_back(map_line(line, position, document));
    invoice.allowances = map_document_items(document, "allowances", ALLOWANCE, invoice.lines);
    invoice.charges = map_document_items(document, "charges", CHARGE, invoice.lines);
    // Works on a line as well as on the invoice, since both hold lists named `allowances` and
    // `charges`.
    const auto complete = [&](auto& priced) {
        complete_reasons(priced.allowances, ALLOWANCE, letter_language(document));
        complete_reasons(priced.charges, CHARGE, letter_language(document));
    };
    std::ranges::for_each(invoice.lines, complete);
    complete(invoice);
    // Must come after map_delivery, which may have emptied the country, and after all categories
    // are known.
    deliver_to_buyer(invoice);
    put_signs(invoice, document);
    add_up(invoice, document);
    settle(invoice, document);
    // Clearing the ids this late also overrides what map_party completed for seller and buyer.
    leave_out_vat(invoice);
    invoice.documents = map_attachments(document, find_file);
    return invoice;
}

Findings compare_with_letter(const EInvoice& invoice, const Json& document)
{
    // The document may store its total with either sign, so 119.00 and -119.00 count as equal.
    const auto without_sign = [](const Decimal& amount) { return amount.is_negative() ? -amount : amount; };
    const auto printed = first_number(document, {"amounts.total_gross"});
    const auto stated = without_sign(invoice.totals.gross.value_or(Decimal()));
    // Without a stored total there is nothing to compare, and the result is empty as for a match.
    // The stored total is rounded first, so digits beyond that precision raise no finding.
    if (!printed || without_sign(printed->rounded()) == stated)
        return {};
    return {{.term = "BT-112",
        .field = term_name("BT-112"),
        .message
        = fmt::format("Die gedruckte Rechnung lautet auf {}, die E-Rechnung ergäbe {}. Bitte prüfen, ob "
                      "Steuerfreies einen Steuersatz hat.",
            without_sign(*printed).to_fixed(2), stated.to_fixed(2))}};
}

}
