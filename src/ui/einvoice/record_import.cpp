/*
 * Turns a parsed e-invoice record into the form and the parties of a new invoice, and writes a log
 * entry for an import that failed. to_invoice first settles the signs of a cancellation, then lets
 * one fill function after another copy its part of the record. The order counts: fill_prepayment
 * reads the currency that fill_head has set and may replace its invoice variant, and
 * explain_exemptions needs the finished positions. Absent numbers become zero on the way, and some
 * absent codes get a default such as EUR, DE or S.
 */
#include "ui/einvoice/record_import.h"

#include "einvoice/mapping/document_mapping.h"
#include "foundation/event_log.h"
#include "foundation/files/work_folder.h"
#include "foundation/hash.h"
#include "foundation/json_file.h"
#include "foundation/numbers.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "pdf/export/attachment_store.h"
#include "platform/file.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/form/adjustments.h"
#include "sales/form/form_fields.h"
#include "sales/form/form_load.h"

#include <algorithm>

namespace orvedo::ui {

using einvoice::Number;

namespace {

// The form counts in doubles, so an absent number and a given zero look the same from here on.
// Where the difference matters, the caller tests the Number itself, as the quantity in to_position
// shows.
double value(const Number& number)
{
    return number ? number->to_double() : 0.0;
}

// A percentage of that base goes on following it; any other amount stays as it is.
Json adjustments(const std::vector<einvoice::AllowanceCharge>& items, const char* type, const Number& base)
{
    // Starts as an array, so that a record without items still gives an empty list.
    auto list = Json::array();
    for (const auto& item : items) {
        list.push_back({{"type", type}, {"amount", value(item.amount)}, {"percent", value(item.percentage)},
            {"reason", item.reason}, {"reason_code", item.reason_code},
            {"tax_category_code", text_or(item.vat_category, "S")}, {"tax_rate", value(item.vat_rate)}});
        // The amounts are compared as decimals, before they become doubles. With a base of 200.00,
        // ten percent of 200.00 gets its base_amount, while ten percent of 150.00 keeps just its
        // amount of 15.00. The test of base stops two absent numbers from counting as equal.
        if (base && item.base_amount == base)
            list.back()["base_amount"] = value(base);
    }
    return list;
}

// A price may hold for several units at once.
double unit_price(const einvoice::Line& line)
{
    const auto base = value(line.price_base_quantity);
    // A price of 12.50 for 100 units gives 0.125 for one. A base quantity that is absent, zero or
    // negative leaves the price undivided.
    return base > 0 ? value(line.net_price) / base : value(line.net_price);
}

sales::PositionRow to_position(const einvoice::Line& line)
{
    sales::PositionRow row;
    row.description = line.description.empty() ? line.name : line.name + "\n" + line.description;
    // Without a unit in the record the new row keeps its own default. The displayed unit is
    // derived from this code, so it has to come after it.
    row.unit_code = text_or(line.unit_code, row.unit_code);
    row.unit = sales::unit_display({}, row.unit_code);
    // An absent quantity counts as one, so that the price still makes up the line; a quantity
    // given as zero stays zero.
    row.quantity = line.quantity ? value(line.quantity) : 1.0;
    row.unit_price = unit_price(line);
    row.tax_rate = value(line.vat_rate);
    row.vat_category = text_or(line.vat_category, "S");
    row.exempt_reason = line.exemption_reason;
    row.exempt_code = line.exemption_code;
    // Rounded to cents, because adjustments looks for an exactly equal base amount. 3 pieces at
    // 19.99 give 59.97, and an allowance that names 59.97 as its base is recognised despite the
    // multiplication in doubles.
    const auto total = Decimal::from_double(round2_half_even(row.quantity * row.unit_price));
    row.line_allowances = adjustments(line.allowances, "ALLOWANCE", total);
    row.line_charges = adjustments(line.charges, "CHARGE", total);
    row.period_start = line.period_start;
    row.period_end = line.period_end;
    row.notes = line.note;
    row.product_code = line.seller_item_id;
    return row;
}

void fill_head(sales::EditorForm& form, const einvoice::EInvoice& record)
{
    form.current_doc_type = sales::DocumentType::INVOICE;
    form.invoice_variant = sales::get_invoice_variant_from_type_code(record.type_code);
    form.doc_number = record.number;
    form.doc_date = record.issue_date;
    form.due_date = record.due_date;
    form.currency = text_or(record.currency, "EUR");
    // The start of the invoicing period goes before the delivery date, which steps in when there
    // is no period start.
    form.service_date = text_or(record.period_start, record.delivery.date);
    form.service_period_end = record.period_end;
    form.buyer_ref = record.buyer_reference;
    form.project_ref = record.project;
    form.contract_ref = record.contract;
    form.po_ref = record.purchase_order;
    form.so_ref = record.sales_order;
    form.einvoice_note = record.note;
    // The form takes one preceding invoice, so the first of the record is used and further ones
    // are not carried over.
    if (!record.preceding_invoices.empty()) {
        form.invoice_preceding_number = record.preceding_invoices.front().number;
        form.invoice_preceding_date = record.preceding_invoices.front().issue_date;
    }
}

void fill_payment(sales::EditorForm& form, const einvoice::EInvoice& record)
{
    const auto& payment = record.payment;
    // Without a means code the form keeps the payment method it started with.
    if (!payment.means_code.empty())
        form.payment_method = sales::payment_means_display(payment.means_code);
    form.payment_means_text = payment.means_text;
    form.payment_terms_text = record.payment_terms;
    form.payment_remittance_info = payment.remittance;
    form.iban = payment.account;
    form.bic = payment.bic;
    form.payment_account_holder = payment.account_name;
    form.payment_debit_iban = payment.debited_account;
    form.payment_mandate_id = payment.mandate;
    form.payment_creditor_id = payment.creditor_id;
    form.payment_card_holder = payment.card_holder;
    // The form gets no more of the card number than its last four digits.
    form.payment_card_pan = sales::last_four_digits(payment.card_number);
}

// Only a cancellation does.
bool takes_payments_back(const einvoice::EInvoice& record)
{
    // Absent totals count as zero. Paid -119 with gross -119 or 0 is a cancellation; paid -50 with
    // gross 100 is not, because that document still asks for money.
    const auto zero = Decimal();
    return record.totals.paid.value_or(zero) < zero && record.totals.gross.value_or(zero) <= zero;
}

// What was paid before, so that the new invoice asks for the same amount.
void fill_prepayment(sales::EditorForm& form, const einvoice::EInvoice& record)
{
    const auto paid = record.totals.paid.value_or(Decimal());
    if (paid.is_zero())
        return;
    // This replaces the variant that fill_head took from the type code, so it must run after
    // fill_head.
    if (takes_payments_back(record)) {
        form.invoice_variant = "CANCELLATION_INVOICE";
        form.invoice_storno_mode = "CORRECTION";
    }
    sales::PrepaymentRow row{.description = "Bereits gezahlt", .currency = form.currency};
    row.amount_gross = paid.to_fixed(2);
    if (!record.preceding_invoices.empty()) {
        row.invoice_reference = record.preceding_invoices.front().number;
        row.date = record.preceding_invoices.front().issue_date;
    }
    form.prepay_rows.push_back(std::move(row));
}

void fill_tax_representative(sales::EditorForm& form, const einvoice::TaxRepresentative& representative)
{
    form.tax_rep_name = representative.name;
    form.tax_rep_vat_id = representative.vat_id;
    form.tax_rep_street = representative.line1;
    form.tax_rep_zip = representative.postcode;
    form.tax_rep_city = representative.city;
    form.tax_rep_country = text_or(representative.country_code, "DE");
}

// Most records give the reason of an exemption once for all its positions.
void explain_exemptions(std::vector<sales::PositionRow>& rows, const std::vector<einvoice::VatRow>& vat_rows)
{
    for (auto& row : rows)
        for (const auto& vat : vat_rows)
            if (vat.category == row.vat_category) {
                // A reason given at the position itself wins. Otherwise the first VAT row of the
                // same category that has one fills the gap, and later rows find it filled. Reason
                // and code are settled separately, so they can come from different places.
                row.exempt_reason = text_or(row.exempt_reason, vat.exemption_reason);
                row.exempt_code = text_or(row.exempt_code, vat.exemption_code);
            }
}

// What a percentage of the whole invoice is taken from. Over several VAT rates it would be spread anew.
Number base_of_percentages(const einvoice::EInvoice& record)
{
    const auto differs = [&](const auto& item) {
        return item.vat_category != record.lines.front().vat_category
            || item.vat_rate != record.lines.front().vat_rate;
    };
    // The check for an empty list has to stand first, because differs reads the first line. Lines
    // at S 19 with a charge at S 7 give no base, and the percentages then stay fixed amounts; with
    // S 19 throughout, the base is the total of the lines.
    const bool is_one_rate = !record.lines.empty() && std::ranges::none_of(record.lines, differs)
        && std::ranges::none_of(record.allowances, differs) && std::ranges::none_of(record.charges, differs);
    return is_one_rate ? record.totals.lines : Number();
}

// Embedded files join the program's own attachments.
Json to_attachment(const einvoice::SupportingDocument& document)
{
    // A document that is not embedded stays a link, and nothing is written to disk for it.
    if (!document.is_embedded())
        return {{"uri", document.location}, {"description", document.description}};
    // The eight random hex digits give each document a folder of its own, so two attachments with
    // the same file name do not overwrite each other.
    const WorkFolder folder(get_data_dir() / "tmp" / to_path(to_hex(random_bytes(4))));
    // The name comes from the imported record, so it is reduced to a single path segment before it
    // is joined to the folder. The reference steps in when there is no file name.
    const auto file
        = folder.path() / to_path(safe_segment(text_or(document.filename, document.reference), "Anhang"));
    platform::write_file_atomic(file, document.content, platform::Access::owner_only);
    auto item = pdf::keep_attachment(file);
    item["description"] = document.description;
    item[sales::EMBED_IN_XML] = true;
    return item;
}

// Unlike the parties and the tax representative, an absent country stays empty here.
void fill_delivery(sales::EditorForm& form, const einvoice::Delivery& delivery)
{
    form.del_date = delivery.date;
    form.del_name = delivery.name;
    form.del_loc_id = delivery.location;
    form.del_street = delivery.line1;
    form.del_zip = delivery.postcode;
    form.del_city = delivery.city;
    form.del_country = delivery.country_code;
}

// Buyer and seller name these alike.
template <class Form>
void fill_party(Form& form, const einvoice::Party& party)
{
    // Works for both forms because the members have equal names. The contact is called differently
    // in each, so to_invoice sets it.
    form.name = party.name;
    form.street = party.line1;
    form.address_addition = party.line2;
    form.postcode = party.postcode;
    form.city = party.city;
    form.country_code = text_or(party.country_code, "DE");
    form.vat_id = party.vat_id;
    form.tax_no = party.tax_registration;
    form.endpoint_id = party.endpoint;
    form.endpoint_scheme = party.endpoint_scheme;
    form.phone = party.phone;
    form.email = party.email;
}

}

// Takes the record by value because turning the amounts changes it, and this has to happen before
// any fill function reads them. Paid -119 with gross 0 is such a case; with gross -119 the
// document has its own sign and stays as it is.
ImportedInvoice to_invoice(einvoice::EInvoice record)
{
    // A document without a sign of its own has the positions of the invoice that it cancels.
    if (takes_payments_back(record) && record.totals.gross.value_or(Decimal()).is_zero())
        einvoice::turn_amounts(record);
    ImportedInvoice invoice;
    // Both names refer into invoice, so what is filled below is what gets returned.
    auto& [form, parties] = invoice;
    fill_head(form, record);
    fill_payment(form, record);
    fill_prepayment(form, record);
    fill_tax_representative(form, record.tax_representative);
    fill_delivery(form, record.delivery);
    // A document with neither content nor location has nothing to attach and is passed over.
    for (const auto& document : record.documents)
        if (document.is_embedded() || !document.location.empty())
            form.attachments_list.push_back(to_attachment(document));
    fill_party(parties.company, record.seller);
    parties.company.contact_person = record.seller.contact_name;
    parties.company.legal_registration_id = record.seller.legal_registration;
    fill_party(parties.buyer, record.buyer);
    parties.buyer.contact_name = record.buyer.contact_name;
    // The positions that a new form starts with give way only when the record brings lines of its
    // own.
    if (!record.lines.empty())
        form.positions.clear();
    for (const auto& line : record.lines)
        form.positions.push_back(to_position(line));
    explain_exemptions(form.positions, record.vat_rows);
    const auto base = base_of_percentages(record);
    form.allowances = adjustments(record.allowances, "ALLOWANCE", base);
    form.charges = adjustments(record.charges, "CHARGE", base);
    for (auto* items : {&form.allowances, &form.charges})
        sales::keep_amounts(*items);
    return invoice;
}

std::filesystem::path log_failed_import(const std::filesystem::path& file, const std::exception& error)
{
    // A failure while logging ends here, so that the caller can still report the import error
    // itself; the empty path tells it that there is no log to point to.
    try {
        const auto log = get_safe_log_path("xrechnung_import_debug.log");
        write_json_file(log,
            {{"source_file", from_path(file)}, {"error", error.what()},
                {"traceback", sanitize_exception(error).text}});
        return log;
    } catch (const std::exception&) {
        return {};
    }
}

}
