/*
 * Builds a vendor from what an invoice says of the other side. vendor_of fills the fields from the
 * party and tidies the texts on the way; unless it is an own sale, it then adds the seller's
 * extras, bank account and payment terms. Later steps may replace or fill in what earlier ones
 * have set, so their order matters.
 */
#include "einvoice/incoming/vendor_data.h"

#include "foundation/letters.h"
#include "foundation/matching.h"
#include "foundation/numbers.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

// Texts in files may run over several lines.
std::string one_line(const std::string& text)
{
    return collapse_blanks(text);
}

// "Hauptstraße 12a", "Q 7, 24"; what does not end in a plain number stays whole.
void split_street(parties::Vendor& vendor, const std::string& line)
{
    // The street must end in something other than a digit, or in a digit with a comma behind it.
    // So "Q 7, 24" gives "Q 7" and "24", while "Q 7 24" stays whole because nothing tells where
    // the street ends.
    static const std::regex WITH_NUMBER(R"((.*(?:[^0-9\s,]|[0-9](?=\s*,)))[\s,]+([0-9]+[A-Za-z/-]*))");
    std::smatch parts;
    const auto street = one_line(line);
    const bool has_number = matches(street, parts, WITH_NUMBER);
    vendor.street = has_number ? parts[1].str() : street;
    vendor.house_no = has_number ? parts[2].str() : "";
}

// "#SKONTO#TAGE=14#PROZENT=2.00#" is written for programs.
std::string discount_in_words(const std::string& line)
{
    std::string days;
    std::string percent;
    for (const auto& part : split(line, "#"))
        if (part.starts_with("TAGE="))
            days = part.substr(5);
        else if (part.starts_with("PROZENT="))
            percent = part.substr(8);
    const auto rate = Decimal::parse(percent);
    // Without days or a readable rate the line is returned as it came. TAGE=14 and PROZENT=2.5
    // give "2,5 % Skonto bei Zahlung innerhalb von 14 Tagen".
    if (days.empty() || !rate)
        return line;
    return fmt::format("{} % Skonto bei Zahlung innerhalb von {} Tagen",
        replace_all(shortest_text(rate->to_double()), ".", ","), days);
}

std::string terms_in_words(const std::string& terms)
{
    auto lines = split(trimmed(terms), "\n");
    for (auto& line : lines)
        if (trimmed(line).starts_with("#SKONTO#"))
            line = discount_in_words(trimmed(line));
    return join(lines, "\n");
}

// Without "mailto:".
std::string mail_address(const std::string& text)
{
    const auto mail = one_line(text);
    return to_lower(mail).starts_with("mailto:") ? trimmed(mail.substr(7)) : mail;
}

}

parties::Vendor vendor_of(const ReceivedInvoice& received)
{
    static const std::regex HOUSE_NUMBER("[0-9]+ ?[A-Za-z]?([/-][0-9]+ ?[A-Za-z]?)?");
    const auto& invoice = received.invoice;
    const auto& party = received.other_side();
    parties::Vendor vendor;
    vendor.name = one_line(text_or(party.name, party.trading_name));
    // The house number has up to three sources, each going before the last: the end of this line,
    // a second line that is nothing but a number, such as "12a" or "12/14", and the seller's
    // separate field further down.
    split_street(vendor, party.line1);
    // Some write the number into the second line; others a department.
    if (const auto line2 = one_line(party.line2); matches(line2, HOUSE_NUMBER))
        vendor.house_no = line2;
    vendor.postcode = one_line(party.postcode);
    vendor.city = one_line(party.city);
    vendor.country_code = to_upper(text_or(one_line(party.country_code), "DE"));
    vendor.country = vendor.country_code;
    vendor.contact_name = one_line(party.contact_name);
    vendor.endpoint_id = one_line(party.endpoint);
    vendor.endpoint_scheme = one_line(party.endpoint_scheme);
    // The electronic address stands in for a missing mail address only under the scheme "EM";
    // under another scheme it may be no mail address at all. The endpoint fields must be set
    // before this.
    vendor.contact_email = mail_address(
        text_or(party.email, vendor.endpoint_scheme == "EM" ? vendor.endpoint_id : std::string()));
    vendor.contact_phone = one_line(party.phone);
    vendor.vat_id = compact(party.vat_id);
    vendor.tax_no = one_line(party.tax_registration);
    if (received.is_own_sale) // the rest is said of the seller
        return vendor;
    vendor.house_no = text_or(one_line(received.house_no), vendor.house_no);
    vendor.contact_name = text_or(vendor.contact_name, one_line(received.department));
    const auto payee = one_line(invoice.payee.name);
    // A payee who differs from the vendor only in upper and lower case is still the vendor, so the
    // account is his.
    if (payee.empty() || equals_ignoring_case(payee, vendor.name)) {
        vendor.iban = compact(invoice.payment.account);
        vendor.bic = compact(invoice.payment.bic);
        vendor.bank_name = one_line(received.bank_name);
    }
    vendor.payment_terms_supplier = terms_in_words(invoice.payment_terms);
    return vendor;
}

}
