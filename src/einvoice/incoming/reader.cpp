/*
 * Reads a UBL or CII invoice into a ReceivedInvoice and decides whether it is a sale of one's own
 * companies. Term tables give each value's place in the XML; find_all walks there, text_at takes
 * the text, and read_terms stores it through member pointers. read() runs the tables first and
 * then corrects what they cannot express, such as places shared by two terms. The overload with a
 * store compares both parties with the companies kept there, which other_side and booked rely on
 * afterwards.
 */
#include "einvoice/incoming/reader.h"

#include "einvoice/model/terms.h"
#include "einvoice/xrechnung/xml_layout.h"
#include "foundation/letters.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "parties/companies.h"

#include <algorithm>
#include <span>

namespace orvedo::einvoice {

namespace {

// UNTDID 1001: documents whose amounts are credited.
constexpr std::string_view CREDIT_TYPES[]
    = {"81", "83", "261", "262", "296", "308", "381", "396", "420", "458", "532"};

// A credit note in UBL is a document of its own, with a few names of its own.
constexpr std::pair<std::string_view, std::string_view> CREDIT_NOTE_NAMES[]
    = {{"InvoiceLine", "CreditNoteLine"}, {"InvoicedQuantity", "CreditedQuantity"},
        {"InvoiceTypeCode", "CreditNoteTypeCode"}};

// What the writer must fill in, but others fill in differently.
constexpr std::string_view FREE_TEXTS[] = {"cbc:NetworkID", "ram:Name"};

// Without a colon, find returns npos, and adding 1 wraps to 0, so the whole name is kept; "cbc:ID"
// becomes "ID".
std::string_view without_prefix(std::string_view name)
{
    return name.substr(name.find(':') + 1);
}

// libxml2 asks for a non-const node although it only reads it here; the cast keeps the rest of the
// reader const.
const xmlNode* first_child(const xmlNode* element)
{
    return xmlFirstElementChild(const_cast<xmlNode*>(element));
}

const xmlNode* next_element(const xmlNode* element)
{
    return xmlNextElementSibling(const_cast<xmlNode*>(element));
}

using Steps = std::span<const XmlStep>;

// Holds only a pointer to the root, so the XML document must outlive the reader.
class InvoiceReader {
public:
    // The root element fixes the syntax for all later lookups. CII is the default of the member,
    // so its root only has to pass the test; any other root throws.
    explicit InvoiceReader(const xmlNode* root) : root_(root)
    {
        const auto name = xml_name(root);
        is_credit_note_ = name == "CreditNote";
        if (name == "Invoice" || is_credit_note_)
            syntax_ = Syntax::UBL;
        else if (name != "CrossIndustryInvoice")
            throw XmlError("Die Datei ist keine E-Rechnung.");
    }

    ReceivedInvoice read()
    {
        ReceivedInvoice received{.syntax = syntax_};
        auto& invoice = received.invoice;
        // Emptied explicitly, so that no default of the model passes for something the file
        // states.
        invoice = {.type_code = "", .process = "", .specification = ""};
        read_terms(invoice, INVOICE_TERMS, root_);
        read_group(invoice.seller, SELLER_TERMS);
        read_group(invoice.buyer, BUYER_TERMS);
        read_group(invoice.payee, PAYEE_TERMS);
        read_group(invoice.tax_representative, TAX_REPRESENTATIVE_TERMS);
        read_group(invoice.delivery, DELIVERY_TERMS);
        read_group(invoice.payment, PAYMENT_TERMS);
        read_group(invoice.totals, TOTALS_TERMS);
        read_tax_number(invoice.seller);
        // Must follow the invoice's own terms, because it compares with the currency read there,
        // and the totals, whose VAT amounts it may overwrite.
        read_vat_total(invoice);
        invoice.preceding_invoices = read_list(PRECEDING_INVOICE_TERMS, root_);
        invoice.documents = read_list(DOCUMENT_TERMS, root_);
        // Needs documents, seller and payment to be filled already, since it compares their values
        // with each other.
        if (syntax_ == Syntax::UBL)
            part_shared_places(invoice);
        invoice.allowances = read_list(ALLOWANCE_TERMS, root_);
        invoice.charges = read_list(CHARGE_TERMS, root_);
        invoice.vat_rows = read_list(VAT_ROW_TERMS, root_);
        for (const auto* element : find_all(root_, place_of(LINE_TERMS)))
            invoice.lines.push_back(read_line(element));
        received.bank_name = text_at(root_,
            parsed_place(syntax_ == Syntax::UBL
                    ? "cac:PaymentMeans/cac:PayeeFinancialAccount/cac:FinancialInstitutionBranch/cbc:Name"
                    : "settlement/ram:SpecifiedTradeSettlementPaymentMeans"
                      "/ram:PayeeSpecifiedCreditorFinancialInstitution/ram:Name"));
        if (syntax_ == Syntax::CII)
            received.department = text_at(root_,
                parsed_place("agreement/ram:SellerTradeParty/ram:DefinedTradeContact/ram:DepartmentName"));
        else
            received.house_no = text_at(root_,
                parsed_place("cac:AccountingSupplierParty/cac:Party/cac:PostalAddress/cbc:BuildingNumber"));
        // A due date that was already read wins; the one in the payment means only fills the gap.
        if (is_credit_note_)
            invoice.due_date = text_or(invoice.due_date,
                to_date(text_at(root_, parsed_place("cac:PaymentMeans/cbc:PaymentDueDate"))));
        // CII has one root for invoices and credit notes, so there the type code must tell: 381 is
        // in the table, 380 is not.
        received.gives_back
            = is_credit_note_ || std::ranges::find(CREDIT_TYPES, invoice.type_code) != std::end(CREDIT_TYPES);
        return received;
    }

private:
    template <class Group>
    Steps place_of(const TermGroup<Group>& terms) const
    {
        return parsed_place(terms.place(syntax_));
    }

    // The tables use the names of an invoice. In a credit note, a step "cac:InvoiceLine" therefore
    // looks for CreditNoteLine; names that are not in the list stay the same.
    std::string_view local_name(const XmlStep& step) const
    {
        const auto name = without_prefix(step.name);
        if (is_credit_note_)
            for (const auto& [invoice, credit_note] : CREDIT_NOTE_NAMES)
                if (name == invoice)
                    return credit_note;
        return name;
    }

    // Compares names without prefixes, as senders may choose their own. The step's fixed values
    // must then be found below the element, except those in FREE_TEXTS, where any content or none
    // will do.
    bool matches(const xmlNode* element, const XmlStep& step) const
    {
        return xml_name(element) == local_name(step)
            && std::ranges::all_of(step.fixed, [&](const auto& demand) {
                   const auto& [place, value] = demand;
                   return std::ranges::count(FREE_TEXTS, place.back().name) > 0
                       || text_at(element, place) == value;
               });
    }

    // "ram:TaxTotalAmount[2]" is the second one.
    static size_t wanted_number(const XmlStep& step)
    {
        // Reads a single digit after the bracket. For steps with fixed values and for attributes
        // the number is 1, whatever the key contains.
        const auto bracket = step.key.find('[');
        return bracket != std::string::npos && step.fixed.empty() && !step.is_attribute
            ? static_cast<size_t>(step.key[bracket + 1] - '0')
            : 1;
    }

    // Follows the steps downwards, one per recursion, and returns the elements in document order.
    // When no step is left, the element itself is the result. An attribute step also stops there,
    // returning the element that carries it, so that text_at can read the attribute.
    std::vector<const xmlNode*> find_all(const xmlNode* from, Steps steps) const
    {
        if (steps.empty() || steps.front().is_attribute)
            return {from};
        std::vector<const xmlNode*> found;
        // For "[2]" this is 1: the first match is passed over. The count starts anew under each
        // parent.
        size_t skipped = wanted_number(steps.front()) - 1;
        for (const auto* child = first_child(from); child; child = next_element(child)) {
            if (!matches(child, steps.front()))
                continue;
            if (skipped > 0) {
                --skipped;
                continue;
            }
            for (const auto* inner : find_all(child, steps.subspan(1)))
                found.push_back(inner);
        }
        return found;
    }

    // The first text that is not empty wins, so an empty element does not hide a filled one after
    // it. An empty result means that nothing was stated. The steps must not be empty, because the
    // last one is read at once.
    std::string text_at(const xmlNode* from, Steps steps) const
    {
        const auto& last = steps.back();
        for (const auto* element : find_all(from, steps))
            if (auto text
                = last.is_attribute ? xml_attribute(element, last.name.c_str()) : xml_own_text(element);
                !text.empty())
                return text;
        return {};
    }

    // 20260131 in CII; a time or its zone may follow in both.
    static std::string to_date(std::string text)
    {
        // Applies only when the first eight characters are digits: "20260131" becomes
        // "2026-01-31", while "2026-01-31" has a hyphen at position 4 and is left alone. npos also
        // counts as 8 or more, so digits to the end are accepted.
        if (text.size() >= 8 && text.find_first_not_of("0123456789") >= 8)
            text = text.substr(0, 4) + "-" + text.substr(4, 2) + "-" + text.substr(6, 2);
        // Ten characters hold the date, so "2026-01-31+01:00" loses its zone. What is no date
        // gives an empty string rather than an error.
        const auto date = parse_date(text.substr(0, 10));
        return date ? to_iso(*date) : std::string();
    }

    // Some write a decimal comma.
    static Number to_number(const std::string& text) { return Decimal::parse(replace_all(text, ",", ".")); }

    // Fills one group from one element. The type of the member pointer decides whether a text or a
    // number is stored, and terms without a place in this syntax are left as they were.
    template <class Group>
    void read_terms(Group& group, const TermGroup<Group>& terms, const xmlNode* element) const
    {
        for (const auto& term : terms.terms) {
            const auto* place = term.place(syntax_);
            // Files in the XML may be large, and whoever wants one reads it from there.
            if (!place || std::string_view(term.number) == "BT-125")
                continue;
            // A place that begins with a slash is looked up from the root, even for a group that
            // lies deeper.
            auto text = text_at(*place == '/' ? root_ : element, parsed_place(place));
            if (const auto* member = std::get_if<std::string Group::*>(&term.member))
                group.*(*member) = term.kind == Kind::date ? to_date(std::move(text)) : std::move(text);
            else
                group.*std::get<Number Group::*>(term.member) = to_number(text);
        }
    }

    // For groups that occur once: of several elements the first is read. Without one the group
    // stays untouched. An empty place means that the terms are looked up from the root.
    template <class Group>
    void read_group(Group& group, const TermGroup<Group>& terms) const
    {
        const auto elements = *terms.place(syntax_) ? find_all(root_, place_of(terms)) : std::vector{root_};
        if (!elements.empty())
            read_terms(group, terms, elements.front());
    }

    // Gives one entry per matching element, even if none of its terms is filled.
    template <class Group>
    std::vector<Group> read_list(const TermGroup<Group>& terms, const xmlNode* from) const
    {
        std::vector<Group> groups;
        for (const auto* element : find_all(from, place_of(terms)))
            read_terms(groups.emplace_back(), terms, element);
        return groups;
    }

    // The inner lists are searched from this line's element, so allowances or attributes of other
    // lines cannot get in.
    Line read_line(const xmlNode* element) const
    {
        Line line;
        read_terms(line, LINE_TERMS, element);
        line.allowances = read_list(LINE_ALLOWANCE_TERMS, element);
        line.charges = read_list(LINE_CHARGE_TERMS, element);
        line.classifications = read_list(CLASSIFICATION_TERMS, element);
        line.attributes = read_list(ATTRIBUTE_TERMS, element);
        return line;
    }

    // Where UBL has one place for two terms.
    static void part_shared_places(EInvoice& invoice)
    {
        // The same reference can be read both as the invoiced object and as a document; only the
        // object keeps it. If no object is stated, this drops documents without a reference.
        std::erase_if(invoice.documents, [&](const SupportingDocument& document) {
            return document.reference == invoice.object_identifier;
        });
        if (invoice.seller.identifier == invoice.payment.creditor_id)
            invoice.seller.identifier.clear();
        if (invoice.purchase_order == "NA") // only the seller's number is known
            invoice.purchase_order.clear();
    }

    // UBL has no common word for it: whatever is no VAT id is the tax number.
    void read_tax_number(Seller& seller) const
    {
        if (syntax_ != Syntax::UBL)
            return;
        // A scheme without an id also counts as not VAT. If several qualify, the last one stays.
        for (const auto* element :
            find_all(root_, parsed_place("cac:AccountingSupplierParty/cac:Party/cac:PartyTaxScheme")))
            if (text_at(element, parsed_place("cac:TaxScheme/cbc:ID")) != "VAT")
                seller.tax_registration = text_at(element, parsed_place("cbc:CompanyID"));
    }

    // The tax may be stated in two currencies, in any order.
    void read_vat_total(EInvoice& invoice) const
    {
        const auto* place = syntax_ == Syntax::UBL
            ? "cac:TaxTotal/cbc:TaxAmount"
            : "settlement/ram:SpecifiedTradeSettlementHeaderMonetarySummation/ram:TaxTotalAmount";
        // An amount without a currency, or in the invoice's own, is the VAT total; another
        // currency makes it the one for accounting. In an EUR invoice, an amount in SEK goes to
        // the second, wherever it stands.
        for (const auto* element : find_all(root_, parsed_place(place))) {
            const auto currency = xml_attribute(element, "currencyID");
            auto& total = currency.empty() || currency == invoice.currency
                ? invoice.totals.vat
                : invoice.totals.vat_in_accounting_currency;
            total = to_number(xml_own_text(element));
        }
    }

    const xmlNode* root_;
    Syntax syntax_ = Syntax::CII;
    bool is_credit_note_ = false;
};

// Spaces and punctuation do not count, so "DE 123" equals "DE123". Two empty values are not equal;
// otherwise a missing tax number on both sides would make strangers the same.
bool are_equal(const std::string& one, const std::string& other)
{
    const auto letters = letters_and_digits(one);
    return !letters.empty() && letters == letters_and_digits(other);
}

// Where both state a VAT id, it decides.
bool is_own(const Party& party, const parties::Company& company, bool name_tells)
{
    // If both ids are there and differ, an equal name or tax number no longer helps.
    if (!trimmed(party.vat_id).empty() && !trimmed(company.vat_id).empty())
        return are_equal(party.vat_id, company.vat_id);
    return are_equal(party.tax_registration, company.tax_no)
        || (name_tells && are_equal(party.name, company.name));
}

}

// Returns a reference into this object, so it must not be used after the object is gone. The cast
// gives both branches a common type.
const Party& ReceivedInvoice::other_side() const
{
    return is_own_sale ? static_cast<const Party&>(invoice.buyer) : invoice.seller;
}

// Gives the amount its sign for booking: costs are positive, own sales negative, and credit notes
// turn that round. A purchase of 100 stays 100 and a sale becomes -100; a credit note over 100
// received from a supplier becomes -100, an own one stays 100. If a credit note already states
// -100, it is not turned a second time. A missing amount stays missing.
Number ReceivedInvoice::booked(const Number& amount) const
{
    const bool comes_back = amount && gives_back && !amount->is_negative();
    return amount && comes_back != is_own_sale ? -*amount : amount;
}

ReceivedInvoice read_invoice(const XmlDocument& document)
{
    return InvoiceReader(xmlDocGetRootElement(document.get())).read();
}

ReceivedInvoice read_invoice(const XmlDocument& document, const database::SQLiteStore& store)
{
    auto received = read_invoice(document);
    const auto companies = parties::Companies(store).list_companies();
    const Party& seller = received.invoice.seller;
    const Party& buyer = received.invoice.buyer;
    // When seller and buyer have the same name, it cannot tell which of them is one's own, so only
    // the VAT id or tax number counts.
    const bool are_namesakes = are_equal(seller.name, buyer.name);
    const auto is_mine = [&](const Party& party) {
        return std::ranges::any_of(
            companies, [&](const auto& company) { return is_own(party, company, !are_namesakes); });
    };
    // Between two companies of one's own this is false, so such an invoice is treated as a
    // purchase.
    received.is_own_sale = is_mine(seller) && !is_mine(buyer);
    return received;
}

// Catches nothing: an unreadable file or a foreign root element reaches the caller as an
// exception.
ReceivedInvoice read_invoice_file(const std::filesystem::path& path, const database::SQLiteStore& store)
{
    return read_invoice(parse_foreign_xml_file(path), store);
}

}
