/*
 * Converts an EInvoice to its JSON record and back, driven by term tables that pair a JSON key
 * with a member of a group. Writing turns each group into an object with one key per term, and
 * RecordWriter decides whether a group that holds nothing is left out. Reading works on a copy: it
 * moves values from second places to first ones, refuses unknown keys in the groups it checks,
 * fills the members and last decodes the embedded documents. Both directions share SECOND_PLACES:
 * the second keys that reading accepts are the ones writing sets to null. Input that does not fit
 * raises InvalidRecord.
 */
#include "einvoice/model/terms.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <set>

namespace orvedo::einvoice {

namespace {

// Terms that the format offers at a second place as well. They are read there when the first place is empty,
// and written at the first alone. A first place in a list is its first entry.
struct SecondPlace {
    std::string_view group; // "invoice", or "lines" for each line
    std::string_view key;
    std::string_view first;
};

// `first` starts at the root of the record, except for "lines", where it starts at the line
// itself. So "invoice.Buyerreference" is found from the root, but
// "allowances[].Invoicelineallowanceamount" within one line. A "[]." makes use_first_places treat
// the part before it as a list. The key checks accept what stands here, so a new row also widens
// what may be read.
constexpr SecondPlace SECOND_PLACES[] = {
    {"invoice", "PrecedingInvoicereference", "precedingInvoices[].PrecedingInvoicereference"},
    {"invoice", "PrecedingInvoiceissuedate", "precedingInvoices[].PrecedingInvoiceissuedate"},
    {"invoice", "Supportingdocumentreference", "supportingDocuments[].Supportingdocumentreference"},
    {"invoice", "Supportingdocumentdescription", "supportingDocuments[].Supportingdocumentdescription"},
    {"invoice", "Externaldocumentlocation", "supportingDocuments[].Externaldocumentlocation"},
    {"invoice", "Attacheddocument", "supportingDocuments[].Attacheddocument"},
    {"customer", "Buyerreference", "invoice.Buyerreference"},
    {"payment", "Paymentduedate", "invoice.Paymentduedate"},
    {"payment", "Paymentterms", "invoice.Paymentterms"},
    {"delivery", "Invoicingperiodstartdate", "period.Invoicingperiodstartdate"},
    {"delivery", "Invoicingperiodenddate", "period.Invoicingperiodenddate"},
    {"lines", "Invoicelineallowanceamount", "allowances[].Invoicelineallowanceamount"},
    {"lines", "Invoicelineallowancebaseamount", "allowances[].Invoicelineallowancebaseamount"},
    {"lines", "Invoicelineallowancepercentage", "allowances[].Invoicelineallowancepercentage"},
    {"lines", "Invoicelineallowancereason", "allowances[].Invoicelineallowancereason"},
    {"lines", "Invoicelineallowancereasoncode", "allowances[].Invoicelineallowancereasoncode"},
    {"lines", "Invoicelinechargeamount", "charges[].Invoicelinechargeamount"},
    {"lines", "Invoicelinechargebaseamount", "charges[].Invoicelinechargebaseamount"},
    {"lines", "Invoicelinechargepercentage", "charges[].Invoicelinechargepercentage"},
    {"lines", "Invoicelinechargereason", "charges[].Invoicelinechargereason"},
    {"lines", "Invoicelinechargereasoncode", "charges[].Invoicelinechargereasoncode"},
    {"lines", "Itemclassificationidentifier", "classifications[].Itemclassificationidentifier"},
    {"lines", "Itemattributename", "properties[].Itemattributename"},
    {"lines", "Itemattributevalue", "properties[].Itemattributevalue"},
    {"lines", "standardItemID", "Itemstandardidentifier"},
};

// The terms of these groups are members of EInvoice itself, with keys such as
// "period.Invoicingperiodstartdate". They are therefore checked against INVOICE_TERMS and not
// against a table of their own.
constexpr const char* GROUPS_OF_INVOICE[] = {"invoice", "orderReference", "contractReference", "period"};

// --- writing

Json number_or_null(const Number& number)
{
    // A number that is not set becomes null, so that it stays distinct from a zero.
    return number ? Json(number->to_double()) : Json();
}

template <class Group>
Json value_of(const Group& group, const Term<Group>& term)
{
    return std::visit(
        [&](auto member) {
            // The choice is made at compile time because the two kinds of member have different
            // types, and each branch compiles for its own kind alone.
            if constexpr (std::is_same_v<decltype(member), std::string Group::*>)
                return text_or_null(group.*member);
            else
                return number_or_null(group.*member);
        },
        term.member);
}

void add_second_places(Json& record, std::string_view group)
{
    // Null keeps the key visible without repeating the value, and on reading such a null is
    // skipped as empty.
    for (const auto& place : SECOND_PLACES)
        if (place.group == group)
            record[std::string(place.key)] = nullptr;
}

template <class Group>
Json record_of(const Group& group, const TermGroup<Group>& terms)
{
    Json record = Json::object();
    for (const auto& term : terms.terms)
        record[term.key] = value_of(group, term);
    return record;
}

Json record_of(const SupportingDocument& document)
{
    // The table gives the plain terms; an embedded document then has its content replaced by
    // Base64, which is what `decode` undoes on reading.
    auto record = record_of(document, DOCUMENT_TERMS);
    if (document.is_embedded())
        record["Attacheddocument"] = to_base64(embedded_content(document));
    return record;
}

template <class Group>
Json records_of(const std::vector<Group>& groups, const TermGroup<Group>& terms)
{
    // This uses the record_of that takes a table, so it does not encode embedded content.
    // Supporting documents need the overload for SupportingDocument, and to_json loops over them
    // itself.
    auto records = Json::array();
    for (const auto& group : groups)
        records.push_back(record_of(group, terms));
    return records;
}

Json record_of(const Line& line)
{
    // The lists are no terms of the line, so they are added after the table has been applied, and
    // they are written even when they are empty.
    auto record = record_of(line, LINE_TERMS);
    add_second_places(record, "lines");
    record["allowances"] = records_of(line.allowances, LINE_ALLOWANCE_TERMS);
    record["charges"] = records_of(line.charges, LINE_CHARGE_TERMS);
    record["classifications"] = records_of(line.classifications, CLASSIFICATION_TERMS);
    record["properties"] = records_of(line.attributes, ATTRIBUTE_TERMS);
    return record;
}

// Groups are written when anything stands in them.
class RecordWriter {
public:
    explicit RecordWriter(JsonGroups groups) : complete_(groups == JsonGroups::complete) { }

    void add(const char* key, Json group)
    {
        // A list counts as filled once it has an entry, even if all values in that entry are null.
        // An object needs at least one value that is not null.
        const bool filled = group.is_array()
            ? !group.empty()
            : std::ranges::any_of(group, [](const Json& value) { return !value.is_null(); });
        if (filled || complete_) {
            // A list passed to `add` must not have the name of a group in SECOND_PLACES, because
            // setting a named key on a JSON array throws.
            add_second_places(group, key);
            record[key] = std::move(group);
        }
    }

    template <class Group>
    void add(const Group& group, const TermGroup<Group>& terms)
    {
        add(terms.key, record_of(group, terms));
    }

    Json record = Json::object();

private:
    bool complete_;
};

// --- reading

[[noreturn]] void refuse_keys(const std::string& where, const std::set<std::string>& keys)
{
    throw InvalidRecord(fmt::format("Unbekannte Felder in '{}': ['{}']", where, fmt::join(keys, "', '")));
}

Number to_number(const Json& value, const std::string& where, const char* key)
{
    // Empty input means "not set" and is no error, so a field left blank in a form can be read.
    if (is_empty(value))
        return std::nullopt;
    if (value.is_number_integer())
        return Decimal(value.get<long long>());
    if (value.is_number_float())
        return Decimal::from_double(value.get<double>());
    // A string that cannot be parsed does not return here but falls through to the exception
    // below, which quotes the value.
    if (value.is_string())
        if (const auto number = Decimal::parse(trimmed(value.get_ref<const std::string&>())))
            return number;
    throw InvalidRecord(fmt::format("Keine Zahl in '{}': {} = {}", where, key, to_compact_json(value)));
}

std::string to_text_value(const Json& value, const std::string& where, const char* key)
{
    // Lists and objects with content are refused rather than turned into text; an empty one goes
    // on to as_text like a plain value.
    if (value.is_structured() && !value.empty())
        throw InvalidRecord(fmt::format("Kein Text in '{}': {}", where, key));
    return as_text(value);
}

template <class Group>
void read_terms(Group& group, const TermGroup<Group>& terms, const Json& record, const std::string& where)
{
    // Every term is assigned, also when its key is not in the record, so defaults the group had
    // before are overwritten. einvoice_from_json puts those of the header's text terms back
    // afterwards.
    for (const auto& term : terms.terms) {
        const auto& value = get_path(record, term.key);
        std::visit(
            [&](auto member) {
                if constexpr (std::is_same_v<decltype(member), std::string Group::*>)
                    group.*member = to_text_value(value, where, term.key);
                else
                    group.*member = to_number(value, where, term.key);
            },
            term.member);
    }
}

template <class... Groups>
void check_keys(
    const Json& record, const std::string& where, std::string_view second_places, const Groups&... terms)
{
    // All unknown keys are collected before the exception is thrown, so one message names them
    // together, in sorted order.
    std::set<std::string> unknown;
    for (const auto& [key, value] : record.items()) {
        const auto has = [&](const auto& group) {
            return std::ranges::any_of(group.terms, [&](const auto& term) { return key == term.key; });
        };
        // A second-place key is allowed only within its own group: "Paymentterms" passes as a
        // second place for "payment" but not for "delivery".
        const bool second = std::ranges::any_of(SECOND_PLACES,
            [&](const SecondPlace& place) { return place.group == second_places && place.key == key; });
        if (!second && !(has(terms) || ...))
            unknown.insert(key);
    }
    if (!unknown.empty())
        refuse_keys(where, unknown);
}

const Json& object_in(const Json& record, const char* key)
{
    // The empty object is static because the function returns a reference, which must stay valid
    // after the call. Callers can then loop over a group that is not there as if it had no keys.
    static const Json EMPTY = Json::object();
    const auto& value = get(record, key);
    if (is_empty(value))
        return EMPTY;
    if (!value.is_object())
        throw InvalidRecord(fmt::format("{} ist kein Objekt", key));
    return value;
}

// An entry may have the keys of `known`, and any at all where nothing is named: other programs add their own
// to the lists of a line.
template <class Group, class... Groups>
std::vector<Group> read_list(
    const Json& record, const TermGroup<Group>& terms, const TermGroup<Groups>&... known)
{
    std::vector<Group> groups;
    const auto& list = get(record, terms.key);
    if (is_empty(list))
        return groups;
    if (!list.is_array())
        throw InvalidRecord(fmt::format("{} ist keine Liste", terms.key));
    for (const auto& entry : list) {
        // Places in messages count from 1: the first entry is read while `groups` is still empty
        // and is called "lines[1]".
        const auto where = fmt::format("{}[{}]", terms.key, groups.size() + 1);
        if (!entry.is_object())
            throw InvalidRecord(where + " ist kein Objekt");
        // Without `known` tables the entry's keys are not checked here. That is how the lists of a
        // line accept foreign keys, and why read_line has to check the line itself.
        if constexpr (sizeof...(known) > 0)
            check_keys(entry, where, {}, known...);
        read_terms(groups.emplace_back(), terms, entry, where);
    }
    return groups;
}

// Moves values from their second places to the first ones, where these are empty.
void use_first_places(Json& record, std::string_view group, const Json& values)
{
    std::set<std::string> started; // lists that were empty
    for (const auto& place : SECOND_PLACES) {
        if (place.group != group || is_empty(get(values, place.key)))
            continue;
        // For "precedingInvoices[].PrecedingInvoicereference" the bracket is at 17: the first 17
        // characters name the list, and the key starts at 20, after the three characters of "[].".
        const auto bracket = place.first.find("[].");
        if (bracket == std::string_view::npos) {
            set_path_if_empty(record, place.first, Json(get(values, place.key)));
            continue;
        }
        const std::string list(place.first.substr(0, bracket));
        // The first value moved makes the list non-empty, so its name is remembered. A reference
        // followed by an issue date thus ends up in the same first entry, while a list that came
        // with entries of its own is not touched.
        if (is_empty(get(record, list)))
            started.insert(list);
        if (!started.contains(list))
            continue;
        auto& entries = ensure_list(record, list);
        // Only the first value for a list creates the entry; the later ones find it and add their
        // key to it.
        if (entries.empty())
            entries.push_back(Json::object());
        entries[0][std::string(place.first.substr(bracket + 3))] = get(values, place.key);
    }
}

// What a line lists may have the short keys of a form: "baseAmount".
void use_long_keys(Json& line, const char* list, const std::string& prefix)
{
    // Anything but a list is left alone here, and read_list reports it later unless it is empty.
    if (!get(line, list).is_array())
        return;
    // The prefix and the lowered key form the long key: "Invoicelineallowance" and "baseAmount"
    // give "Invoicelineallowancebaseamount". A long key that already has a value wins. The short
    // key stays in the entry, which is accepted because read_line reads these lists without a key
    // check.
    for (auto& entry : line[list])
        for (const auto* key : {"amount", "baseAmount", "percentage", "reason", "reasonCode"})
            if (const auto value = get(entry, key); !value.is_null())
                set_path_if_empty(entry, prefix + to_lower(key), value);
}

Json with_first_places(const Json& source)
{
    // The caller's record stays unchanged, since all moving happens in this copy.
    auto record = source;
    // `values` is a copy on purpose: use_first_places adds keys to `record` while it reads from
    // `values`, and for "invoice" both would otherwise be the same data.
    for (const auto* group : {"invoice", "customer", "payment", "delivery"})
        if (const auto values = get(record, group); values.is_object())
            use_first_places(record, group, values);
    if (record.contains("lines") && record["lines"].is_array())
        for (auto& line : record["lines"])
            if (line.is_object()) {
                use_long_keys(line, "allowances", "Invoicelineallowance");
                use_long_keys(line, "charges", "Invoicelinecharge");
                // The line is source and target at once, so a copy is passed as the source;
                // changing the line could otherwise invalidate what is being read.
                use_first_places(line, "lines", Json(line));
            }
    return record;
}

bool is_missing_at(const Json& record, std::string_view path)
{
    // Only the first dot splits the path, so "period.Invoicingperiodenddate" asks for
    // "Invoicingperiodenddate" in "period". The path must have a group in front.
    const auto dot = path.find('.');
    return is_missing(get(record, path.substr(0, dot)), path.substr(dot + 1));
}

Line read_line(Line line, const Json& record, const std::string& where)
{
    // The nested lists are no terms of LINE_TERMS and would be refused as unknown. They are
    // removed from a copy for the check and then read from the full record.
    auto own = record;
    for (const auto* list : {"allowances", "charges", "classifications", "properties"})
        own.erase(list);
    check_keys(own, where, "lines", LINE_TERMS);
    line.allowances = read_list(record, LINE_ALLOWANCE_TERMS);
    line.charges = read_list(record, LINE_CHARGE_TERMS);
    line.classifications = read_list(record, CLASSIFICATION_TERMS);
    line.attributes = read_list(record, ATTRIBUTE_TERMS);
    return line;
}

// Older files have a single one, with keys of several kinds.
SupportingDocument single_document(const Json& attachment)
{
    const auto text
        = [&](std::initializer_list<std::string_view> keys) { return first_text(attachment, keys); };
    // One key can serve several members: "filename" is a candidate for the reference as well as
    // for the file name.
    return {.reference
        = text({"Supportingdocumentreference", "reference", "filename", "file_name", "name", "id"}),
        .description = text({"Supportingdocumentdescription", "description", "note"}),
        .location = text({"Externaldocumentlocation", "uri", "url"}),
        .mime_code = text({"mimeCode", "mime", "mime_type"}),
        .filename = text({"filename", "file_name"}),
        .content = text({"Attacheddocument", "embedded", "base64"})};
}

void decode(SupportingDocument& document)
{
    // Before this step `content` holds Base64 text, afterwards the raw bytes. It must therefore
    // run exactly once for each document.
    auto content = from_base64(document.content);
    if (!content)
        throw InvalidRecord("Der Anhang '" + document.filename + "' ist kein Base64-Text");
    document.content = std::move(*content);
}

}

Json to_json(const EInvoice& invoice, JsonGroups groups)
{
    // The header's terms name their group: "orderReference.Purchaseorderreference".
    Json header = Json::object();
    // The dotted keys build one tree with the header's groups as its branches, which are then
    // written one by one below.
    for (const auto& term : INVOICE_TERMS.terms)
        set_path(header, term.key, value_of(invoice, term));
    add_second_places(header["invoice"], "invoice");

    auto supplier = record_of(invoice.seller, SELLER_TERMS);
    // Seller and tax representative share the record "supplier". `update` overwrites, so a key
    // that both tables had would keep the representative's value.
    supplier.update(record_of(invoice.tax_representative, TAX_REPRESENTATIVE_TERMS));
    auto customer = record_of(invoice.buyer, BUYER_TERMS);
    add_second_places(customer, "customer");

    RecordWriter writer(groups);
    // These four are set directly and not through `add`, so they are in the result even when
    // nothing stands in them.
    writer.record = {{"invoice", header["invoice"]}, {"supplier", supplier}, {"customer", customer},
        {"lines", Json::array()}};
    for (const auto& line : invoice.lines)
        writer.record["lines"].push_back(record_of(line));
    writer.add(invoice.payee, PAYEE_TERMS);
    writer.add(invoice.payment, PAYMENT_TERMS);
    writer.add(invoice.delivery, DELIVERY_TERMS);
    for (const auto* key : {"orderReference", "contractReference", "period"})
        writer.add(key, header[key]);
    writer.add(invoice.totals, TOTALS_TERMS);

    // A complete record shows the keys of a VAT row even if the invoice has none, so a blank row
    // is added. This happens in a copy, and the invoice stays as it is.
    auto vat_rows = invoice.vat_rows;
    if (vat_rows.empty() && groups == JsonGroups::complete)
        vat_rows.emplace_back();
    writer.add("taxBreakdown", records_of(vat_rows, VAT_ROW_TERMS));
    writer.add("allowances", records_of(invoice.allowances, ALLOWANCE_TERMS));
    writer.add("charges", records_of(invoice.charges, CHARGE_TERMS));
    writer.add("precedingInvoices", records_of(invoice.preceding_invoices, PRECEDING_INVOICE_TERMS));
    auto documents = Json::array();
    for (const auto& document : invoice.documents)
        documents.push_back(record_of(document));
    writer.add("supportingDocuments", std::move(documents));

    // These three do not go through `add`, so the rule is repeated for them: left out when empty,
    // but written as an empty object or list in a complete record.
    const bool complete = groups == JsonGroups::complete;
    if (invoice.attachment.is_object() || complete)
        writer.record["attachment"] = invoice.attachment.is_object() ? invoice.attachment : Json::object();
    if (!invoice.further_notes.empty() || complete)
        writer.record["notes"] = invoice.further_notes;
    if (!invoice.extension.empty() || complete)
        writer.record["extension"] = invoice.extension;
    return writer.record;
}

EInvoice einvoice_from_json(const Json& source)
{
    if (!source.is_object())
        throw InvalidRecord("Die Datei enthält keine Rechnung");
    // From here on only first places are read. The second-place keys are still in the record,
    // which is why the checks below have to accept them. Top-level keys that nothing below asks
    // for are passed over without an error.
    const auto record = with_first_places(source);

    EInvoice invoice;
    for (const auto* group : GROUPS_OF_INVOICE) {
        std::set<std::string> unknown;
        for (const auto& [key, value] : object_in(record, group).items()) {
            // The terms of the header carry their group, so the key "Paymentterms" in "invoice" is
            // compared as "invoice.Paymentterms".
            const auto path = std::string(group) + "." + key;
            const bool known
                = std::ranges::any_of(INVOICE_TERMS.terms, [&](const auto& term) { return path == term.key; })
                || std::ranges::any_of(SECOND_PLACES,
                    [&](const SecondPlace& place) { return place.group == group && place.key == key; });
            if (!known)
                unknown.insert(key);
        }
        if (!unknown.empty())
            refuse_keys(group, unknown);
    }
    // The paths start at the root, so the whole record is passed; "invoice" serves only as the
    // place named in messages.
    read_terms(invoice, INVOICE_TERMS, record, "invoice");
    // A key that is not there leaves what a new record has; one that is there and empty stays empty.
    const EInvoice fresh;
    // read_terms has just overwritten the defaults. get_if yields null for number terms, so only
    // text members are restored here.
    for (const auto& term : INVOICE_TERMS.terms)
        if (const auto* member = std::get_if<std::string EInvoice::*>(&term.member))
            if (is_missing_at(record, term.key))
                invoice.*(*member) = fresh.*(*member);

    // The keys are checked before the values are read, so an unknown key is reported ahead of a
    // malformed number in the same group. `also` names tables whose keys are accepted but not read
    // in this pass.
    const auto read
        = [&](auto& group, const auto& terms, std::string_view second_places, const auto&... also) {
              const auto& values = object_in(record, terms.key);
              check_keys(values, terms.key, second_places, terms, also...);
              read_terms(group, terms, values, terms.key);
          };
    // Both parties come from one JSON object, so each pass has to accept the other's keys; without
    // that, a supplier with a tax representative would be refused.
    read(invoice.seller, SELLER_TERMS, {}, TAX_REPRESENTATIVE_TERMS);
    read(invoice.tax_representative, TAX_REPRESENTATIVE_TERMS, {}, SELLER_TERMS);
    read(invoice.buyer, BUYER_TERMS, "customer");
    read(invoice.payee, PAYEE_TERMS, {});
    read(invoice.payment, PAYMENT_TERMS, "payment");
    read(invoice.delivery, DELIVERY_TERMS, "delivery");
    read(invoice.totals, TOTALS_TERMS, {});

    // This first pass fills the plain terms only. The loop below checks the keys of each line and
    // adds its lists.
    invoice.lines = read_list(record, LINE_TERMS);
    // read_list makes one line per entry in the same order, so the index fits both sides. Without
    // lines the loop does not run, and the constant record is not asked for a key it may lack.
    for (size_t i = 0; i < invoice.lines.size(); ++i)
        invoice.lines[i]
            = read_line(std::move(invoice.lines[i]), record["lines"][i], fmt::format("lines[{}]", i + 1));
    // Allowances and charges accept each other's keys, but only the terms of the table named first
    // are read into the members.
    invoice.allowances = read_list(record, ALLOWANCE_TERMS, ALLOWANCE_TERMS, CHARGE_TERMS);
    invoice.charges = read_list(record, CHARGE_TERMS, ALLOWANCE_TERMS, CHARGE_TERMS);
    // The table is passed twice, once for reading and once as `known`; without the second one,
    // unknown keys would pass unnoticed.
    invoice.vat_rows = read_list(record, VAT_ROW_TERMS, VAT_ROW_TERMS);
    invoice.preceding_invoices = read_list(record, PRECEDING_INVOICE_TERMS, PRECEDING_INVOICE_TERMS);
    invoice.documents = read_list(record, DOCUMENT_TERMS, DOCUMENT_TERMS);
    if (get(record, "attachment").is_object())
        invoice.attachment = record["attachment"];
    // The single attachment counts only if the record lists no documents and at least one of its
    // known keys gave a value. A record written with both therefore does not get the document
    // twice.
    if (const auto single = single_document(invoice.attachment);
        invoice.documents.empty() && single != SupportingDocument())
        invoice.documents.push_back(single);
    // Decoding comes last so that listed documents and the single attachment go through the same
    // step.
    std::ranges::for_each(invoice.documents, decode);

    for (const auto& note : list_at(record, "notes"))
        invoice.further_notes.push_back(as_text(note));
    invoice.extension = object_at(record, "extension");
    return invoice;
}

}
