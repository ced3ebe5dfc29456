#include "einvoice/incoming/vendor_data.h"

#include "foundation/matching.h"
#include "foundation/text.h"

namespace orvedo::einvoice {

namespace {

// Texts in files may run over several lines.
std::string one_line(const std::string& text)
{
    return collapse_blanks(text);
}

std::string without_blanks(const std::string& text)
{
    return replace_all(one_line(text), " ", "");
}

// "Hauptstraße 12a"; what does not end in a plain number stays whole.
void split_street(parties::Vendor& vendor, const std::string& line)
{
    static const std::regex WITH_NUMBER(R"((.*[^0-9\s,])[\s,]+([0-9]+[A-Za-z/-]*))");
    std::smatch parts;
    const auto street = one_line(line);
    const bool has_number = matches(street, parts, WITH_NUMBER);
    vendor.street = has_number ? parts[1].str() : street;
    vendor.house_no = has_number ? parts[2].str() : "";
}

}

parties::Vendor vendor_of(const EInvoice& invoice)
{
    static const std::regex HOUSE_NUMBER("[0-9]+ ?[A-Za-z]?([/-][0-9]+ ?[A-Za-z]?)?");
    const auto& seller = invoice.seller;
    parties::Vendor vendor;
    vendor.name = one_line(text_or(seller.name, seller.trading_name));
    split_street(vendor, seller.line1);
    // Some write the number into the second line; others a department.
    if (const auto line2 = one_line(seller.line2); matches(line2, HOUSE_NUMBER))
        vendor.house_no = line2;
    vendor.postcode = one_line(seller.postcode);
    vendor.city = one_line(seller.city);
    vendor.country_code = to_upper(text_or(one_line(seller.country_code), "DE"));
    vendor.country = vendor.country_code;
    vendor.contact_name = one_line(seller.contact_name);
    const auto mail = one_line(seller.email);
    vendor.contact_email = to_lower(mail).starts_with("mailto:") ? trimmed(mail.substr(7)) : mail;
    vendor.contact_phone = one_line(seller.phone);
    vendor.vat_id = without_blanks(seller.vat_id);
    vendor.tax_no = one_line(seller.tax_registration);
    vendor.iban = without_blanks(invoice.payment.account);
    vendor.bic = without_blanks(invoice.payment.bic);
    vendor.payment_terms_supplier = trimmed(invoice.payment_terms);
    return vendor;
}

}
