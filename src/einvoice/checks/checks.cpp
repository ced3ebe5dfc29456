/*
 * Checks an invoice against the business rules of the e-invoice standards and against limits of
 * plausibility, and returns the findings as errors and warnings. check_invoice builds an
 * InvoiceCheck, whose run passes once through the header, dates, parties, payment, attachments,
 * adjustments, positions, taxes and totals. Each check reads the same unchanged invoice and
 * reports through add, which names the field and keeps one finding for each term and place. The
 * order of the checks therefore decides which of two equally severe findings on one field remains,
 * and in what order the list comes out.
 */
#include "einvoice/checks/checks.h"

#include "einvoice/checks/field_checks.h"
#include "einvoice/model/accepted_codes.h"
#include "einvoice/model/code_lists.h"
#include "einvoice/model/terms.h"
#include "foundation/files/xml.h"
#include "foundation/matching.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <chrono>
#include <fmt/format.h>
#include <map>
#include <set>

namespace orvedo::einvoice {

namespace {

// The limits are exclusive: 30 days after the invoice date raise no warning, 31 do. The same holds
// for the payment period and the percentages below.
constexpr int LATE_DELIVERY_DAYS = 30;
constexpr int LONG_PAYMENT_DAYS = 90;
constexpr int HIGH_DISCOUNT = 50;
constexpr int EXTREME_DISCOUNT = 90;
constexpr int HIGH_CHARGE = 25;

constexpr std::string_view EMBEDDABLE[] = {"application/pdf", "image/png", "image/jpeg", "text/csv",
    "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
    "application/vnd.oasis.opendocument.spreadsheet"};

// As text in the XML files grow by a third, and larger XML is not read. One megabyte is left for the rest.
constexpr uintmax_t MEGABYTE = 1024 * 1024;
// Base64 turns three bytes into four characters, hence three quarters of the limit. If the limit
// were 100 MB, 75 MB would fit, and 74 remain after the one kept back. The arithmetic is unsigned,
// so a limit too small to hold one megabyte of attachments would wrap round.
constexpr uintmax_t MOST_EMBEDDED_MB = FOREIGN_XML_LIMIT / 4 * 3 / MEGABYTE - 1;

// VAT categories without tax whose reason must be named; for Z none may be.
bool needs_exemption_reason(std::string_view category)
{
    constexpr std::string_view REASONED[] = {"E", "AE", "K", "G", "O"};
    return std::ranges::count(REASONED, category) > 0;
}

constexpr const char* OWN = "Bei der eigenen Firma";
constexpr const char* BUYERS = "Beim Kunden";

// Its type code stands in no list that is offered, but is accepted.
constexpr std::string_view ACCOUNTING_INFORMATION = "751";

// Counts calendar days with a sign: the following day gives 1, the same day 0, the day before -1.
// When either date is empty or cannot be read the answer is nothing, so callers skip the
// comparison and leave the bad date to check_date.
std::optional<int> days_between(const std::string& from, const std::string& to)
{
    const auto begin = parse_date(from);
    const auto end = parse_date(to);
    if (!begin || !end)
        return std::nullopt;
    return static_cast<int>((std::chrono::sys_days(*end) - std::chrono::sys_days(*begin)).count());
}

// Counts a missing number as zero, for sums and comparisons. Where missing and zero mean different
// things, the Number itself has to be tested.
Decimal value(const Number& number)
{
    return number.value_or(Decimal());
}

// Works for allowances and charges alike; an item without an amount adds nothing, and its absence
// is reported by check_adjustments.
template <class Items>
Decimal sum_of_amounts(const Items& items)
{
    Decimal sum;
    for (const auto& item : items)
        sum += value(item.amount);
    return sum;
}

// The official rules name EU supplies differently than the code does: "BR-IC-05".
std::string category_rule(const std::string& category, const char* number)
{
    return fmt::format("BR-{}-{}", category == "K" ? "IC" : category, number);
}

// Serves for a single pass over one invoice. It holds a reference to the invoice, which must
// outlive it, and collects the findings as it goes.
class InvoiceCheck {
public:
    InvoiceCheck(const EInvoice& invoice, Recipient recipient) : invoice_(invoice), recipient_(recipient) { }

    Findings run()
    {
        check_header();
        check_dates();
        check_seller();
        check_buyer();
        check_tax_representative();
        check_delivery();
        check_payment();
        check_documents();
        check_adjustments(invoice_.allowances, "allowances", "Rabatte", "BT-97");
        check_adjustments(invoice_.charges, "charges", "Zuschläge", "BT-104");
        check_lines();
        check_taxes();
        check_totals();
        // Moves the findings out, so a second call on the same object would not start from a
        // defined list.
        return std::move(findings_);
    }

private:
    // Where a finding lies: the position, counted from 0, or nothing for the head of the invoice.
    using Position = std::optional<size_t>;

    // Collects one finding. The term is looked up for its readable name and its key; an unknown
    // term stands for itself and has no place. A place given by the caller takes precedence over
    // the key, which is needed for entries of lists other than the positions.
    void add(Severity severity, const std::string& rule, const std::string& term, const std::string& message,
        Position position = {}, const std::string& place = {})
    {
        const auto* known = find_term(term);
        Finding finding{.severity = severity,
            .rule = rule,
            .term = term,
            .field = known ? known->name : term,
            .place = !place.empty() ? place
                : known             ? known->key
                                    : std::string(),
            .message = message};
        // Positions count from 0 inside and from 1 for the reader: index 1 gives "Position 2 >
        // ..." as the field, while "[]" in the place becomes "[1]".
        if (position) {
            finding.field = fmt::format("Position {} > {}", *position + 1, finding.field);
            finding.place = replace_all(finding.place, "[]", fmt::format("[{}]", *position));
        }
        // Two findings on the same term and place are one thing to correct, so only one is kept.
        // Findings without a term are not merged.
        const auto same = std::ranges::find_if(findings_, [&](const Finding& other) {
            return other.term == term && other.place == finding.place && !term.empty();
        });
        // Relies on the enumeration listing the worse severity first. With equal severity the
        // earlier finding stays; a worse one takes over the earlier one's slot in the list, not
        // the end.
        if (same == findings_.end())
            findings_.push_back(std::move(finding));
        else if (severity < same->severity) // the worse one stays
            *same = std::move(finding);
    }
    void error(const std::string& rule, const std::string& term, const std::string& message,
        Position position = {}, const std::string& place = {})
    {
        add(Severity::error, rule, term, message, position, place);
    }
    void warn(const std::string& rule, const std::string& term, const std::string& message,
        Position position = {}, const std::string& place = {})
    {
        add(Severity::warning, rule, term, message, position, place);
    }
    // Answers whether there is a value.
    bool require(const std::string& text, const char* rule, const char* term, const std::string& message)
    {
        // Blanks alone count as missing. The answer lets a caller check the form of a value only
        // when there is one, so that an empty field is not reported twice.
        if (!trimmed(text).empty())
            return true;
        error(rule, term, message);
        return false;
    }
    // For the messages of the field checks, which are empty for a good value.
    void error_if(const std::string& message, const char* rule, const char* term, Position position = {})
    {
        if (!message.empty())
            error(rule, term, message, position);
    }

    // Fields take each form of ISO 8601 and rewrite it: XML knows one.
    void check_date(const std::string& date, const char* rule, const char* term, Position position = {})
    {
        // Two hurdles: validate_date gives its own message, and a date that passes it but that
        // parse_date cannot read is reported as well. days_between reads with parse_date too, so
        // such a date would otherwise drop out of the comparisons unnoticed.
        const auto problem = validate_date(date);
        error_if(problem.empty() && !parse_date(date) ? "Ungültiges Datumsformat: " + date : problem, rule,
            term, position);
    }

    void check_header()
    {
        require(invoice_.number, "BR-02", "BT-1", "Die Rechnungsnummer fehlt");
        if (require(invoice_.issue_date, "BR-03", "BT-2", "Das Rechnungsdatum fehlt"))
            check_date(invoice_.issue_date, "BR-03", "BT-2");
        // The type is compared with the list only when it is present and is not the one code that
        // is accepted without being offered.
        if (require(invoice_.type_code, "BR-04", "BT-3", "Die Rechnungsart fehlt")
            && invoice_.type_code != ACCOUNTING_INFORMATION)
            error_if(validate_invoice_type_code(invoice_.type_code), "BR-DE-17", "BT-3");
        if (require(invoice_.currency, "BR-05", "BT-5", "Die Währung fehlt"))
            error_if(validate_currency(invoice_.currency), "BR-CL-04", "BT-5");
        // An authority needs its routing number as the buyer reference, in a valid form. For other
        // recipients any text will do, and its absence is reported only when the buyer has an
        // electronic address.
        if (recipient_ == Recipient::authority) {
            if (require(invoice_.buyer_reference, "BR-DE-15", "BT-10",
                    "Beim Kunden fehlt die Leitweg-ID. Der Auftraggeber nennt sie Ihnen"))
                error_if(validate_leitweg_id(invoice_.buyer_reference), "BR-DE-1", "BT-10");
        } else if (!invoice_.buyer.endpoint.empty()) { // else that one is missing, and stands for both
            require(invoice_.buyer_reference, "BR-DE-15", "BT-10", "Die Käuferreferenz fehlt");
        }
        require(invoice_.specification, "BR-01", "BT-24", "Spezifikation (BT-24) fehlt");
        require(invoice_.process, "PEPPOL-EN16931-R001", "BT-23", "Geschäftsprozess (BT-23) fehlt");
        // Type 384 is a corrected invoice, which has to name the invoice it refers to.
        if (invoice_.type_code == "384")
            check_corrected_invoice();
        check_payment_terms();
    }

    void check_corrected_invoice()
    {
        // Takes a pointer to a member, so that the same search over the preceding invoices serves
        // for the number and for the date.
        const auto names = [&](std::string PrecedingInvoice::*member) {
            return std::ranges::any_of(invoice_.preceding_invoices,
                [&](const PrecedingInvoice& preceding) { return !(preceding.*member).empty(); });
        };
        // The date is asked for only once a number is there; without a number the one finding is
        // enough.
        if (!names(&PrecedingInvoice::number))
            error(
                "BR-DE-26", "BT-25", "Es fehlt die Nummer der Rechnung, die storniert oder berichtigt wird");
        else if (!names(&PrecedingInvoice::issue_date))
            error("BR-DE-26", "BT-26", "Es fehlt das Datum der Rechnung, die storniert oder berichtigt wird");
    }

    void check_payment_terms()
    {
        // The form wants two decimals and a closing "#": "#SKONTO#TAGE=14#PROZENT=2.00#" fits,
        // "#SKONTO#TAGE=14#PROZENT=2#" does not. A base amount may follow the percentage. Static,
        // so that the expression is compiled once.
        static const std::regex DISCOUNT(
            R"(#SKONTO#TAGE=\d+#PROZENT=\d+\.\d{2}(#BASISBETRAG=-?\d+\.\d{2})?#)");
        // Only lines that start with "#" after trimming are held to the form; other lines are free
        // text. A line that does not fit is quoted in the message.
        for (const auto& line : split(replace_all(invoice_.payment_terms, "\r", ""), "\n"))
            if (const auto text = trimmed(line); text.starts_with('#') && !matches(text, DISCOUNT))
                error("BR-DE-18", "BT-20",
                    "Zeilen der Zahlungsbedingungen, die mit \"#\" beginnen, müssen die Form "
                    "#SKONTO#TAGE=14#PROZENT=2.00# haben: "
                        + text);
    }

    void check_dates()
    {
        const auto& issue = invoice_.issue_date;
        const auto& due = invoice_.due_date;
        // Either a due date or payment terms will do, and neither is needed when nothing remains
        // to be paid. A missing amount due counts as zero and so asks for no date.
        if (due.empty() && trimmed(invoice_.payment_terms).empty() && value(invoice_.totals.due) > Decimal())
            error("BR-CO-25", "BT-9", "Es fehlt, bis wann zu zahlen ist");
        if (!due.empty())
            check_date(due, "BR-CO-25", "BT-9");
        // The cases exclude one another: before the invoice date, on the same day, or more than 90
        // days later. From 1 to 90 days nothing is said. All of them are warnings, since such an
        // invoice can still be meant.
        if (const auto days = days_between(issue, due)) {
            if (*days < 0)
                warn("CROSS-02", "BT-9", validate_due_date_after_issue(issue, due));
            else if (*days == 0)
                warn("WARN-PAY", "BT-9", "Warnung: Sofort fällig (0 Tage Zahlungsfrist)");
            else if (*days > LONG_PAYMENT_DAYS)
                warn("WARN-PAY", "BT-9",
                    fmt::format("Warnung: Sehr lange Zahlungsfrist ({} Tage > 90)", *days));
        }
        check_period(invoice_.period_start, invoice_.period_end, "BR-29", "BT-73", "BT-74", {});
        // Looks only in one direction: a delivery before the invoice date gives a negative count
        // and passes.
        if (const auto days = days_between(issue, invoice_.delivery.date); days && *days > LATE_DELIVERY_DAYS)
            warn("CROSS-03", "BT-72",
                fmt::format("Warnung: Lieferdatum ({}) liegt {} Tage nach Rechnungsdatum. Ist das korrekt?",
                    invoice_.delivery.date, *days));
    }

    // Serves both the invoice and its positions; the position decides how the message begins and
    // where the finding lies. Either end may be missing, and a period that starts and ends on the
    // same day is good.
    void check_period(const std::string& start, const std::string& end, const char* rule,
        const char* start_term, const char* end_term, Position position)
    {
        for (const auto& [date, term] : {std::pair(start, start_term), std::pair(end, end_term)})
            if (!date.empty())
                check_date(date, rule, term, position);
        // days_between has an answer only if both dates could be read, which is why parse_date may
        // be dereferenced in the message.
        if (const auto days = days_between(start, end); days && *days < 0)
            error(rule, start_term,
                fmt::format("{} endet am {}, vor ihrem Beginn am {}",
                    position ? fmt::format("Die Leistung der Position {}", *position + 1) : "Die Leistung",
                    to_german(*parse_date(end)), to_german(*parse_date(start))),
                position);
    }

    // `whose`: "Beim Kunden".
    void check_party_address(const Party& party, const char* whose, const char* street, const char* city,
        const char* postcode, const char* country, const char* city_rule, const char* postcode_rule,
        const char* country_rule)
    {
        // No rule number belongs to the street, so this finding carries an empty one.
        require(party.line1, "", street, fmt::format("{} fehlt die Straße", whose));
        require(party.city, city_rule, city, fmt::format("{} fehlt der Ort", whose));
        require(party.postcode, postcode_rule, postcode, fmt::format("{} fehlt die Postleitzahl", whose));
        check_country(party.country_code, country, country_rule, fmt::format("{} fehlt das Land", whose));
    }

    void check_country(
        const std::string& code, const char* term, const char* missing_rule, const std::string& missing)
    {
        // A missing country and an unlisted one fall under different rules; the list is asked only
        // when there is a code.
        if (require(code, missing_rule, term, missing) && !is_listed(CodeList::countries, code))
            error("BR-CL-14", term, fmt::format("„{}“ ist kein Land der Liste", code));
    }

    void check_endpoint(
        const Party& party, const char* whose, const char* rule, const char* address, const char* scheme)
    {
        // The scheme says what kind of address it is, so it is looked at only when there is an
        // address.
        if (require(party.endpoint, rule, address, fmt::format("{} fehlt die E-Mail-Adresse", whose)))
            if (!is_listed(CodeList::address_schemes, party.endpoint_scheme))
                error("BR-CL-25", scheme,
                    fmt::format("{} fehlt das Endpoint-Schema zu „{}“, zum Beispiel EM für eine "
                                "E-Mail-Adresse",
                        whose, party.endpoint));
    }

    // The official rules want the country in front, "EL" for Greece.
    void check_vat_id(const std::string& id, const std::string& country, const char* term)
    {
        if (id.empty())
            return;
        // Blanks are dropped before the first two characters are taken, so "D E123" still yields
        // "DE".
        const auto prefix = replace_all(id, " ", "").substr(0, 2);
        // "EL" is let through by name, as Greece has another code in the list of countries. A
        // wrong prefix is an error; a number whose prefix is good but which otherwise fails
        // against the country is only a warning.
        if (prefix != "EL" && !is_listed(CodeList::countries, prefix))
            error("BR-CO-09", term, "Die USt-IdNr. muss mit dem Länderkürzel beginnen: " + id);
        else if (const auto message = validate_vat_id(id, country); !message.empty())
            warn("BR-DE-16", term, message);
    }

    void check_seller()
    {
        const auto& seller = invoice_.seller;
        require(seller.name, "BR-06", "BT-27", "Bei der eigenen Firma fehlt der Name");
        check_seller_numbers();
        check_vat_id(seller.vat_id, seller.country_code, "BT-31");
        check_party_address(seller, OWN, "BT-35", "BT-37", "BT-38", "BT-40", "BR-DE-3", "BR-DE-4", "BR-09");
        check_endpoint(seller, OWN, "PEPPOL-EN16931-R020", "BT-34", "BT-34-1");
        require(seller.contact_name, "BR-DE-5", "BT-41", "Bei der eigenen Firma fehlt der Ansprechpartner");
        // Counts digits and ignores all other characters: "+49 (0)" has three and passes, "Tel.
        // 12" has two and is warned about.
        if (require(seller.phone, "BR-DE-6", "BT-42", "Bei der eigenen Firma fehlt die Telefonnummer")
            && std::ranges::count_if(seller.phone, [](char letter) { return letter >= '0' && letter <= '9'; })
                < 3)
            warn(
                "BR-DE-27", "BT-42", "Die Telefonnummer soll mindestens drei Ziffern haben: " + seller.phone);
        if (require(seller.email, "BR-DE-7", "BT-43", "Bei der eigenen Firma fehlt die E-Mail-Adresse"))
            if (!validate_email(seller.email).empty())
                warn(
                    "BR-DE-28", "BT-43", fmt::format("Ungültige E-Mail-Adresse: '{}' (BT-43)", seller.email));
    }

    // Decides which tax numbers the seller must name. Category O forbids VAT IDs and is dealt with
    // first; otherwise a VAT ID, a tax representative or a tax number is needed, and exports and
    // supplies within the EU ask for more.
    void check_seller_numbers()
    {
        const auto& seller = invoice_.seller;
        const bool has_vat_id = !trimmed(seller.vat_id).empty();
        const bool is_represented = !trimmed(invoice_.tax_representative.vat_id).empty();
        // What identifies the seller itself: a VAT ID, an identifier or a legal registration. A
        // representative's VAT ID does not count, since it names somebody else.
        const bool is_known = has_vat_id || !seller.identifier.empty() || !seller.legal_registration.empty();
        // One item in category O is enough for the VAT IDs of seller, representative and buyer to
        // be forbidden. The return keeps the checks below from demanding the very number that is
        // not allowed here.
        if (uses_category("O")) {
            if (has_vat_id || is_represented || !trimmed(invoice_.buyer.vat_id).empty())
                error("BR-O-02", "BT-31",
                    "Eine Rechnung außerhalb der Umsatzsteuer (Kategorie O) darf keine USt-IdNr. nennen");
            else if (!is_known)
                error("BR-CO-26", "BT-32",
                    "Bei der eigenen Firma fehlt die Steuernummer. Eine Rechnung außerhalb der Umsatzsteuer "
                    "(Kategorie O) nennt keine USt-IdNr");
            return;
        }
        // The same lack has a rule number in each VAT category, so the first position's category
        // chooses it: "AE" gives BR-AE-02, "K" gives BR-IC-02. Without positions it is taken as S.
        // Returning here avoids further findings about the same gap.
        if (!has_vat_id && !is_represented && trimmed(seller.tax_registration).empty())
            return error(category_rule(invoice_.lines.empty() ? "S" : invoice_.lines[0].vat_category, "02"),
                "BT-31", "Bei der eigenen Firma fehlt die USt-IdNr. oder die Steuernummer");
        if (!is_known)
            error("BR-CO-26", "BT-32",
                "Bei der eigenen Firma fehlt die Steuernummer. Die USt-IdNr. des Steuervertreters allein "
                "genügt nicht");
        // For these two categories the tax number alone is not enough. Both findings would lie on
        // BT-31 at the same place, so when both categories occur add keeps the one for G.
        for (const auto* category : {"G", "K"})
            if (!has_vat_id && !is_represented && uses_category(category))
                error(category_rule(category, "02"), "BT-31",
                    fmt::format("Bei der eigenen Firma fehlt die USt-IdNr. Für Kategorie {} ({}) genügt die "
                                "Steuernummer nicht",
                        category, get_code_name(CodeList::vat_categories, category)));
    }

    void check_buyer()
    {
        const auto& buyer = invoice_.buyer;
        require(buyer.name, "BR-07", "BT-44", "Beim Kunden fehlt der Name");
        check_vat_id(buyer.vat_id, buyer.country_code, "BT-48");
        check_party_address(buyer, BUYERS, "BT-50", "BT-52", "BT-53", "BT-55", "BR-DE-8", "BR-DE-9", "BR-11");
        check_endpoint(buyer, BUYERS, "PEPPOL-EN16931-R010", "BT-49", "BT-49-1");
    }

    void check_tax_representative()
    {
        const auto& representative = invoice_.tax_representative;
        // The name decides whether there is a representative at all. Once it is given, VAT ID and
        // country become mandatory.
        if (representative.name.empty())
            return;
        require(representative.vat_id, "BR-56", "BT-63", "Die USt-IdNr. des Steuervertreters fehlt");
        check_vat_id(representative.vat_id, representative.country_code, "BT-63");
        check_country(representative.country_code, "BT-69", "BR-20", "Das Land des Steuervertreters fehlt");
    }

    void check_delivery()
    {
        const auto& delivery = invoice_.delivery;
        if (!delivery.date.empty())
            check_date(delivery.date, "BR-29", "BT-72");
        // Joining the fields tests whether any of them is filled. A delivery address is optional,
        // but one that is begun needs city, postcode and country; the street is not asked for.
        const bool has_address
            = !(delivery.line1 + delivery.city + delivery.postcode + delivery.country_code).empty();
        if (!has_address)
            return;
        require(delivery.city, "BR-DE-10", "BT-77", "Der Ort der Lieferadresse fehlt");
        require(delivery.postcode, "BR-DE-11", "BT-78", "Die Postleitzahl der Lieferadresse fehlt");
        check_country(delivery.country_code, "BT-80", "BR-57", "Das Land der Lieferadresse fehlt");
    }

    void check_payment()
    {
        const auto& payment = invoice_.payment;
        // The code decides which of the other payment fields matter, so nothing more is checked
        // when it is missing or not accepted.
        if (!require(payment.means_code, "BR-49", "BT-81",
                "Die Zahlungsart fehlt, zum Beispiel „58 - SEPA-Überweisung“"))
            return;
        if (!is_accepted_payment_means(payment.means_code))
            return error("BR-CL-16", "BT-81",
                fmt::format("„{}“ ist keine Zahlungsart der Liste, wie „58 - SEPA-Überweisung“ eine ist",
                    payment.means_code));
        switch (payment_kind(payment.means_code)) {
        // A missing IBAN is an error, a malformed one only a warning. Direct debit treats the
        // payer's account the same way.
        case PaymentKind::credit_transfer:
            if (require(payment.account, "BR-61", "BT-84",
                    "Für eine Überweisung fehlt die IBAN des Zahlungsempfängers"))
                if (const auto message = validate_iban(payment.account); !message.empty())
                    warn("BR-DE-19", "BT-84", message);
            break;
        case PaymentKind::card:
            require(
                payment.card_number, "BR-DE-24-a", "BT-87", "Für eine Kartenzahlung fehlt die Kartennummer");
            break;
        // Needs three things together: the mandate, the creditor's ID and the account to be
        // debited. Each is required by itself, so all gaps show at once.
        case PaymentKind::direct_debit:
            require(payment.mandate, "PEPPOL-EN16931-R061", "BT-89",
                "Für eine Lastschrift fehlt die Mandatsreferenz");
            require(payment.creditor_id, "BR-DE-30", "BT-90", "Für eine Lastschrift fehlt die Gläubiger-ID");
            if (require(payment.debited_account, "BR-DE-31", "BT-91",
                    "Für eine Lastschrift fehlt die IBAN des Zahlers"))
                if (const auto message = validate_iban(payment.debited_account); !message.empty())
                    warn("BR-DE-20", "BT-91", message);
            break;
        case PaymentKind::other:
            break;
        }
    }

    void check_documents()
    {
        std::set<std::string> names;
        uintmax_t embedded = 0;
        for (size_t index = 0; index < invoice_.documents.size(); ++index) {
            const auto& document = invoice_.documents[index];
            std::error_code missing;
            // The error code keeps an unreadable file from throwing. Its size is then taken from
            // the content held in memory, which also covers attachments that have no file.
            const auto size = std::filesystem::file_size(document.file, missing);
            embedded += missing ? document.content.size() : size;
            // Each attachment has its own place, so the same fault in two attachments gives two
            // findings. Within one attachment, a missing file and a type that is not allowed share
            // a term, and the first stays.
            const auto place = fmt::format("supportingDocuments[{}]", index);
            // How the messages call the attachment: by its file name, else its reference, else its
            // number counted from 1.
            const auto name
                = text_or(text_or(document.filename, document.reference), std::to_string(index + 1));
            if (document.reference.empty())
                error("BR-52", "BT-122", "Anhang ohne Bezeichnung: " + name, {}, place);
            // The checks below concern the embedded file; a document that is merely referred to
            // needs only its reference.
            if (!document.is_embedded())
                continue;
            if (!document.file.empty() && !is_file(document.file))
                error("", "BT-125", "Die Datei des Anhangs ist nicht mehr da: " + from_path(document.file),
                    {}, place);
            if (std::ranges::find(EMBEDDABLE, document.mime_code) == std::end(EMBEDDABLE))
                error("BR-CL-24", "BT-125",
                    "Diese Datei kann nicht eingebettet werden: " + name
                        + ". Erlaubt sind PDF, PNG, JPEG, CSV, XLSX "
                          "und ODS.",
                    {}, place);
            // The insertion fails for a name that is already there, so the second and later
            // attachments of that name are reported, not the first.
            if (!names.insert(document.filename).second)
                error("BR-DE-22", "BT-125-2", "Zwei Anhänge heißen gleich: " + name, {}, place);
        }
        // The limit holds for all attachments together, so the finding has no place of its own.
        // The size is rounded up: one byte over a limit of 74 MB is shown as 75, where rounding
        // down would say that 74 exceed 74.
        if (embedded > MOST_EMBEDDED_MB * MEGABYTE)
            error("", "BT-125",
                fmt::format("Die Anhänge der E-Rechnung sind zusammen {} MB groß, möglich sind höchstens {} "
                            "MB. Bitte verkleinern Sie einige, oder senden Sie sie getrennt.",
                    (embedded + MEGABYTE - 1) / MEGABYTE, MOST_EMBEDDED_MB));
    }

    // One routine for allowances and charges of the whole invoice. The reason's term tells them
    // apart and so selects the rule and term numbers; the group name and index form the place.
    void check_adjustments(const std::vector<AllowanceCharge>& items, const char* group, const char* name,
        const std::string& reason_term)
    {
        const bool is_charge = reason_term == "BT-104";
        for (size_t index = 0; index < items.size(); ++index) {
            const auto& item = items[index];
            const auto place = fmt::format("{}[{}]", group, index);
            if (trimmed(item.reason).empty() && item.reason_code.empty())
                error(is_charge ? "BR-38" : "BR-33", reason_term,
                    fmt::format(
                        "Ein Grund (Text) oder Code ist für {} auf Dokumentenebene erforderlich ({}).", name,
                        reason_term),
                    {}, place);
            if (!item.amount)
                error(is_charge ? "BR-36" : "BR-31", is_charge ? "BT-99" : "BT-92", "Der Betrag fehlt", {},
                    place);
            // The rate can only be judged against a category, so it is checked when there is one.
            if (item.vat_category.empty())
                error(is_charge ? "BR-37" : "BR-32", is_charge ? "BT-102" : "BT-95",
                    "Die Steuerkategorie fehlt", {}, place);
            else
                check_rate(item.vat_category, item.vat_rate, is_charge ? "07" : "06",
                    is_charge ? "BT-103" : "BT-96", {}, place);
            // A percentage has a part for each VAT rate, and is one thing to look at.
            const bool is_known = index > 0 && items[index - 1].percentage == item.percentage
                && items[index - 1].reason == item.reason;
            // A repeated entry counts as 0 % and raises no warning. A 60 % discount split over 19
            // % and 7 % VAT makes two entries, and only the first is warned about. Only the entry
            // directly before is compared, so the parts must stand next to each other.
            const auto percent = is_known ? Decimal() : value(item.percentage);
            if (is_charge && percent > Decimal(HIGH_CHARGE))
                warn("WARN-CHRG", "BT-101",
                    fmt::format("Warnung: Sehr hoher Zuschlag ({}%). Bitte prüfen!", percent.to_string()), {},
                    place);
            else if (!is_charge && percent > Decimal(EXTREME_DISCOUNT))
                warn("WARN-DISC", "BT-94",
                    fmt::format(
                        "ACHTUNG: Extrem hoher Rabatt ({}%)! Potentieller Fehler?", percent.to_string()),
                    {}, place);
            else if (!is_charge && percent > Decimal(HIGH_DISCOUNT))
                warn("WARN-DISC", "BT-94",
                    fmt::format("Warnung: Sehr hoher Rabatt ({}%). Bitte prüfen!", percent.to_string()), {},
                    place);
        }
    }

    void check_lines()
    {
        // An invoice without positions gets this one finding; the loop then has nothing to do.
        if (invoice_.lines.empty())
            error("BR-16", "BG-25", "Mindestens eine Position ist erforderlich");
        for (size_t index = 0; index < invoice_.lines.size(); ++index)
            check_line(invoice_.lines[index], index);
    }

    void check_line(const Line& line, size_t index)
    {
        // The mandatory fields of a position as a table, so that all gaps of a position are
        // reported in one pass. A new field needs only a new row, with one "{}" in its message for
        // the position's number.
        const struct {
            bool is_missing;
            const char* rule;
            const char* term;
            const char* message;
        } required[] = {
            {trimmed(line.id).empty(), "BR-21", "BT-126", "Position {} hat keine Nummer"},
            {!line.quantity, "BR-22", "BT-129", "Position {} hat keine Menge"},
            {line.unit_code.empty(), "BR-23", "BT-130", "Position {} hat keine Einheit"},
            {!line.net_amount, "BR-24", "BT-131", "Position {} hat keinen Betrag"},
            {!line.net_price, "BR-26", "BT-146", "Position {} hat keinen Einzelpreis"},
            {trimmed(line.name).empty(), "BR-25", "BT-153", "Position {} hat keine Beschreibung"},
            {line.vat_category.empty(), "BR-CO-04", "BT-151", "Position {} hat keine VAT-Kategorie"},
            {!line.vat_rate && line.vat_category != "O", "BR-CO-04", "BT-152",
                "Position {} hat keinen Steuersatz"},
        };
        // The messages come from the table and are not known to the compiler as format strings,
        // hence fmt::runtime. The number shown starts at 1, while the index passed on starts at 0.
        for (const auto& [is_missing, rule, term, message] : required)
            if (is_missing)
                error(rule, term, fmt::format(fmt::runtime(message), index + 1), index);

        if (!line.unit_code.empty() && !is_accepted_unit(line.unit_code))
            warn("BR-CL-23", "BT-130", "Ungültiger Einheitencode: " + line.unit_code, index);
        // A missing quantity is reported above; here only a written zero counts. Negative
        // quantities pass.
        if (line.quantity && line.quantity->is_zero())
            error("BT-129-VALUE", "BT-129", fmt::format("Position {} hat die Menge 0", index + 1), index);
        // The amount may be dereferenced, since a missing one counts as zero and is not negative.
        // A negative amount is only a warning, as a position may reduce the invoice; a negative
        // price below is an error.
        if (value(line.net_amount).is_negative())
            warn("BT-131-NEGATIVE", "BT-131",
                fmt::format(
                    "Der Betrag der Position {} ist negativ: {}", index + 1, line.net_amount->to_string()),
                index);
        if (value(line.net_price).is_negative())
            error("BR-27", "BT-146",
                fmt::format("Der Einzelpreis der Position {} ist negativ: {}", index + 1,
                    line.net_price->to_string()),
                index);
        check_line_vat(line, index);
        check_line_period(line, index);
        // Both lists go through the same test, and comparing the pointer tells which one it is.
        // Several entries of one kind without a reason give one finding per position, since they
        // share term and place.
        for (const auto* items : {&line.allowances, &line.charges})
            for (const auto& item : *items)
                if (trimmed(item.reason).empty() && item.reason_code.empty())
                    error(items == &line.charges ? "BR-44" : "BR-42",
                        items == &line.charges ? "BT-144" : "BT-139",
                        "Rabatt/Zuschlag: Grund oder Grund-Code erforderlich", index);
    }

    void check_line_vat(const Line& line, size_t index)
    {
        // The missing category has been reported by check_line, and without it no rule for the
        // rate can be chosen.
        if (line.vat_category.empty())
            return;
        error_if(validate_vat_category(line.vat_category), "BR-CL-17", "BT-151", index);
        // A missing rate is taken as 0 here and so stays within the range; 0 and 100 themselves
        // are allowed.
        const auto rate = value(line.vat_rate);
        if (rate.is_negative() || rate > Decimal(100))
            error("BT-152-VALUE", "BT-152",
                fmt::format("Der Steuersatz der Position {} muss zwischen 0 und 100 liegen: {}", index + 1,
                    rate.to_string()),
                index);
        // Comes after the range check on purpose of order: for a rate of 120 in category E both
        // would object to BT-152, and the finding about the range, being first, stays.
        check_rate(line.vat_category, line.vat_rate, "05", "BT-152", index);
    }

    // Whether the rate fits its category; the rule's number tells positions, allowances and charges apart.
    void check_rate(const std::string& category, const Number& rate, const char* rule, const char* term,
        Position position, const std::string& place = {})
    {
        // Zero and missing look alike in this value, which is why S and O also ask whether there
        // is a rate. A missing rate raises nothing here; for positions check_line reports it.
        const bool is_zero = value(rate).is_zero();
        // Traced with positions, number "05": S with 0 gives BR-S-05, O with any rate, even 0,
        // gives BR-O-05, and K with 19 gives BR-IC-05. L and M may have any rate, zero included.
        if (category == "S" && rate && is_zero)
            error(category_rule(category, rule), term,
                "Kategorie S verlangt einen Steuersatz über 0 %. Für steuerfreie Positionen wählen Sie eine "
                "andere Steuerkategorie.",
                position, place);
        else if (category == "O" && rate)
            error(
                category_rule(category, rule), term, "Kategorie O nennt keinen Steuersatz", position, place);
        else if (category != "S" && category != "L" && category != "M" && !is_zero)
            error(category_rule(category, rule), term,
                fmt::format("Kategorie {} verlangt den Steuersatz 0 %", category), position, place);
    }

    void check_line_period(const Line& line, size_t index)
    {
        check_period(line.period_start, line.period_end, "BR-30", "BT-134", "BT-135", index);
        // True when the second date lies before the first. An open end on either side gives no
        // answer and counts as inside.
        const auto outside = [&](const std::string& from, const std::string& to) {
            const auto days = days_between(from, to);
            return days && *days < 0;
        };
        // The arguments are ordered so that the later date is expected second: the position must
        // not start before the invoice's period, and below, the invoice's period must not end
        // before the position's.
        if (outside(invoice_.period_start, line.period_start))
            error("PEPPOL-EN16931-R110", "BT-134",
                fmt::format(
                    "Der Zeitraum der Position {} beginnt vor dem Leistungszeitraum der Rechnung", index + 1),
                index);
        if (outside(line.period_end, invoice_.period_end))
            error("PEPPOL-EN16931-R111", "BT-135",
                fmt::format(
                    "Der Zeitraum der Position {} endet nach dem Leistungszeitraum der Rechnung", index + 1),
                index);
    }

    // Looks at the positions and at the allowances and charges of the whole invoice, so a category
    // that occurs only in a discount counts too.
    bool uses_category(std::string_view category) const
    {
        const auto has_it = [&](const auto& item) { return item.vat_category == category; };
        return std::ranges::any_of(invoice_.lines, has_it) || std::ranges::any_of(invoice_.allowances, has_it)
            || std::ranges::any_of(invoice_.charges, has_it);
    }

    void check_taxes()
    {
        // Category O must stand alone, and a second row in the VAT breakdown shows that something
        // else is on the invoice.
        if (uses_category("O") && invoice_.vat_rows.size() > 1)
            error("BR-O-11", "BT-151",
                "Was außerhalb der Umsatzsteuer liegt (Kategorie O), braucht eine eigene Rechnung");
        const bool is_supply = uses_category("K");
        const auto& buyer = invoice_.buyer;
        // For reverse charge (AE) the buyer's legal registration can stand in for the VAT ID; for
        // a supply within the EU (K) it cannot. If both categories occur, the finding is worded
        // for K.
        if (trimmed(buyer.vat_id).empty()
            && (is_supply || (uses_category("AE") && buyer.legal_registration.empty())))
            error(is_supply ? "BR-IC-02" : "BR-AE-02", "BT-48",
                is_supply ? "Eine innergemeinschaftliche Lieferung braucht die USt-IdNr. des Käufers"
                          : "Bei Umkehrung der Steuerschuldnerschaft fehlt die USt-IdNr. des Käufers");
        // Any one of the three dates is enough, so a period with only a start or only an end
        // passes.
        if (is_supply && invoice_.delivery.date.empty() && invoice_.period_start.empty()
            && invoice_.period_end.empty())
            error("BR-IC-11", "BT-72",
                "Eine innergemeinschaftliche Lieferung braucht ein Lieferdatum oder einen Leistungszeitraum");
        if (is_supply)
            require(invoice_.delivery.country_code, "BR-IC-12", "BT-80",
                "Eine innergemeinschaftliche Lieferung nennt das Land, in das geliefert wird");
        for (size_t index = 0; index < invoice_.vat_rows.size(); ++index) {
            const auto& row = invoice_.vat_rows[index];
            // Either a text or a code will do as the reason. The rule number follows the category:
            // AE gives BR-AE-10, K gives BR-IC-10.
            if (needs_exemption_reason(row.category) && row.exemption_reason.empty()
                && row.exemption_code.empty())
                error(category_rule(row.category, "10"), "BT-120",
                    fmt::format("Der Grund der Steuerbefreiung fehlt (Kategorie {})", row.category), {},
                    fmt::format("taxBreakdown[{}]", index));
            // Checked for every category, since a code that is given must be on the list even
            // where no reason is needed.
            if (!row.exemption_code.empty() && !is_listed(CodeList::exemption_reasons, row.exemption_code))
                error("BR-CL-22", "BT-121",
                    fmt::format("„{}“ ist kein amtlicher Code für eine Steuerbefreiung, wie VATEX-EU-132 "
                                "einer ist",
                        row.exemption_code),
                    {}, fmt::format("taxBreakdown[{}]", index));
        }
    }

    // Compares a written total with the one expected. Both are rounded first, so that fractions
    // left over from adding do not count as a difference. A missing total is an error, even if
    // zero is expected; callers skip the check where it may be absent.
    void check_sum(const char* rule, const char* term, const Number& written, const Decimal& expected)
    {
        if (!written)
            error(rule, term, "Der Betrag fehlt");
        else if (written->rounded() != expected.rounded())
            error(rule, term,
                fmt::format("{}: Summen-Inkonsistenz! {} statt {}", rule, written->to_fixed(2),
                    expected.to_fixed(2)));
    }

    void check_totals()
    {
        const auto& totals = invoice_.totals;
        // Added up from the positions and VAT rows themselves, to be held against the written
        // totals below.
        Decimal lines;
        for (const auto& line : invoice_.lines)
            lines += value(line.net_amount);
        Decimal vat;
        for (const auto& row : invoice_.vat_rows)
            vat += value(row.tax_amount);
        check_sum("BR-CO-10", "BT-106", totals.lines, lines);
        // Without allowances their total may be missing and is not checked; the same goes for
        // charges.
        if (!invoice_.allowances.empty())
            check_sum("BR-CO-11", "BT-107", totals.allowances, sum_of_amounts(invoice_.allowances));
        if (!invoice_.charges.empty())
            check_sum("BR-CO-12", "BT-108", totals.charges, sum_of_amounts(invoice_.charges));
        // From here on the written totals are used, not the recomputed ones, so one wrong figure
        // does not spread. With positions of 200.00, a line total written as 210.00 and a net
        // total of 210.00, only BR-CO-10 is reported.
        check_sum("BR-CO-13", "BT-109", totals.net,
            value(totals.lines) - value(totals.allowances) + value(totals.charges));
        // The VAT total may be left out as long as the rows add up to zero. If it is written, it
        // is compared in any case.
        if (totals.vat || !vat.is_zero())
            check_sum("BR-CO-14", "BT-110", totals.vat, vat);
        check_sum("BR-CO-15", "BT-112", totals.gross, value(totals.net) + value(totals.vat));
        // For a gross of 119.00 with 19.00 already paid and no rounding, 100.00 must be due.
        // Missing parts count as zero.
        check_sum("BR-CO-16", "BT-115", totals.due,
            value(totals.gross) - value(totals.paid) + value(totals.rounding));
        // Asks for a written zero, not a missing total. If the gross total has already been found
        // wrong, that error lies on the same field and this warning is dropped.
        if (!invoice_.lines.empty() && totals.gross && totals.gross->is_zero())
            warn("WARN-ZERO", "BT-112", "Warnung: Rechnung mit Gesamtbetrag 0,00 EUR. Ist das korrekt?");
    }

    const EInvoice& invoice_;
    Recipient recipient_;
    Findings findings_;
};

}

// Each call makes a new InvoiceCheck, so calls share no findings, and the reference it holds lasts
// no longer than the call.
Findings check_invoice(const EInvoice& invoice, Recipient recipient)
{
    return InvoiceCheck(invoice, recipient).run();
}

}
