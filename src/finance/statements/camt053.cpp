/*
 * Turns CAMT.053 XML into a Statement. read_camt053 looks up the statements, takes the account's
 * holder from each and sends every booked entry through signed_amount and then, if that gave a
 * number, through read_entry. The holder travels along as a Party, because the other side of a
 * payment can only be told by comparing with it. The lookups child, at, text_at and children
 * accept a null element and answer null or empty, so a chain of them may run through absent parts
 * without checks.
 */
#include "finance/statements/readers.h"

#include "foundation/files/xml.h"
#include "foundation/numbers.h"
#include "foundation/text.h"

#include <cmath>
#include <fmt/format.h>

namespace orvedo::finance {

namespace {

const xmlNode* child(const xmlNode* element, std::string_view name)
{
    // Only element nodes are compared, so text and comments between the tags are passed over. The
    // first match wins.
    for (const auto* node = element ? element->children : nullptr; node; node = node->next)
        if (node->type == XML_ELEMENT_NODE && xml_name(node) == name)
            return node;
    return nullptr;
}

const xmlNode* at(const xmlNode* element, std::initializer_list<std::string_view> path)
{
    // Once a step finds nothing, element stays null for the rest of the path, since child accepts
    // null.
    for (const auto name : path)
        element = child(element, name);
    return element;
}

std::string text_at(const xmlNode* element, std::initializer_list<std::string_view> path)
{
    const auto* found = at(element, path);
    return found ? xml_own_text(found) : std::string();
}

std::vector<const xmlNode*> children(const xmlNode* element, std::string_view name)
{
    std::vector<const xmlNode*> found;
    for (const auto* node = element ? element->children : nullptr; node; node = node->next)
        if (node->type == XML_ELEMENT_NODE && xml_name(node) == name)
            found.push_back(node);
    return found;
}

std::vector<const xmlNode*> descendants(const xmlNode* root, std::string_view name)
{
    std::vector<const xmlNode*> found;
    for (const auto* node = xml_next(root, root); node; node = xml_next(node, root))
        if (xml_name(node) == name)
            found.push_back(node);
    return found;
}

// Some banks write the day with a time.
std::string day(const xmlNode* entry, std::string_view name)
{
    // Dt wins over DtTm. The first ten characters of an ISO time are its date:
    // "2026-01-31T08:15:00" gives "2026-01-31". Where both are missing the result is empty.
    const auto date = text_at(entry, {name, "Dt"});
    return (date.empty() ? text_at(entry, {name, "DtTm"}) : date).substr(0, 10);
}

struct Party {
    std::string name;
    std::string iban;
    std::string bic;

    // The BIC does not count: it names the bank, not the person behind the payment.
    bool is_empty() const { return name.empty() && iban.empty(); }
};

// The places of name and BIC differ between the versions of the format.
Party read_party(const xmlNode* payment, std::string_view role)
{
    // For the role "Dbtr" this reads the name from Dbtr/Nm or Dbtr/Pty/Nm, the IBAN from
    // DbtrAcct/Id/IBAN and the BIC from DbtrAgt/FinInstnId.
    const auto* parties = child(payment, "RltdPties");
    const auto* agent = at(payment, {"RltdAgts", fmt::format("{}Agt", role), "FinInstnId"});
    return {text_or(text_at(parties, {role, "Nm"}), text_at(parties, {role, "Pty", "Nm"})),
        text_at(parties, {fmt::format("{}Acct", role), "Id", "IBAN"}),
        text_or(text_at(agent, {"BIC"}), text_at(agent, {"BICFI"}))};
}

bool is_same(const Party& party, const Party& owner)
{
    // Two known IBANs settle the question even if the names agree, as one person can hold several
    // accounts. Names decide only when an IBAN is missing; they must then match exactly, and two
    // empty names are no match.
    if (!party.iban.empty() && !owner.iban.empty())
        return party.iban == owner.iban;
    return !party.name.empty() && party.name == owner.name;
}

// The direction tells who the other one is. For returns and some batches that is the account's own holder,
// and then the other side is meant.
Party other_party(const xmlNode* payment, bool received, const Party& owner)
{
    auto expected = read_party(payment, received ? "Dbtr" : "Cdtr");
    auto opposite = read_party(payment, received ? "Cdtr" : "Dbtr");
    // For received money the debtor is expected. If that is the holder or is blank, the creditor
    // replaces it, but only when the creditor is filled in and is not the holder as well.
    // Otherwise the expected party stays, even if it is empty or the holder.
    const bool wrong = expected.is_empty() || is_same(expected, owner);
    return wrong && !opposite.is_empty() && !is_same(opposite, owner) ? opposite : expected;
}

std::string remittance(const xmlNode* payment)
{
    const auto* information = child(payment, "RmtInf");
    std::vector<std::string> texts;
    for (const auto* line : children(information, "Ustrd"))
        if (auto text = xml_own_text(line); !text.empty())
            texts.push_back(std::move(text));
    // The structured creditor reference is a fallback: it is read only when no free text was
    // found, so the two are never mixed.
    if (texts.empty())
        for (const auto* line : children(information, "Strd"))
            if (auto text = text_at(line, {"CdtrRefInf", "Ref"}); !text.empty())
                texts.push_back(std::move(text));
    return join(texts, " ");
}

Json references(const xmlNode* payment)
{
    constexpr std::pair<const char*, const char*> NAMES[]
        = {{"EndToEndId", "EndToEndId"}, {"MsgId", "MsgId"}, {"MndtId", "MandateId"}};
    auto refs = Json::object();
    // An element that is present but blank is stored as null, while an absent one gets no key at
    // all. MndtId is the one stored under another name.
    for (const auto& [element, name] : NAMES)
        if (const auto* found = at(payment, {"Refs", element})) {
            const auto text = xml_own_text(found);
            refs[name] = text.empty() ? Json() : Json(text);
        }
    return refs;
}

std::optional<double> signed_amount(const xmlNode* entry)
{
    const auto* element = child(entry, "Amt");
    if (!element)
        return std::nullopt;
    const auto text = xml_own_text(element);
    // A blank Amt counts as zero; a missing one, or text that is no number, gives nullopt and ends
    // as a warning in read_camt053.
    const auto amount = text.empty() ? 0.0 : parse_number(text);
    const auto direction = to_upper(text_at(entry, {"CdtDbtInd"}));
    if (!amount || direction.empty())
        return amount;
    // The indicator alone sets the sign, whatever sign the number carries: "12.50" and "-12.50"
    // with DBIT both give -12.5. With no indicator, or an unknown one, the number keeps its own
    // sign.
    if (direction == "DBIT" || direction == "DEBIT")
        return -std::abs(*amount);
    return direction == "CRDT" || direction == "CREDIT" ? std::abs(*amount) : *amount;
}

StatementEntry read_entry(const xmlNode* element, double amount, const Party& owner)
{
    StatementEntry entry;
    entry.uid = text_at(element, {"NtryRef"});
    entry.amount = amount;
    entry.currency = xml_attribute(child(element, "Amt"), "Ccy");
    entry.booking_date = day(element, "BookgDt");
    entry.value_date = day(element, "ValDt");

    std::vector<std::string> texts;
    // A batch holds several TxDtls under one entry. Counterparty and references come from the
    // first alone, while the remittance texts of all of them are collected.
    bool first = true;
    for (const auto* details : children(element, "NtryDtls"))
        for (const auto* payment : children(details, "TxDtls")) {
            if (first) {
                auto party = other_party(payment, amount > 0, owner);
                entry.counterparty_name = std::move(party.name);
                // other_party may still hand back the holder; the holder's own IBAN must not
                // appear as the counterparty's, so the field stays empty then.
                if (party.iban != owner.iban)
                    entry.counterparty_iban = std::move(party.iban);
                entry.counterparty_bic = std::move(party.bic);
                entry.refs = references(payment);
                first = false;
            }
            if (auto text = remittance(payment); !text.empty())
                texts.push_back(std::move(text));
        }
    // The bank's additional text is used only if no payment brought a remittance text.
    entry.purpose_raw = texts.empty() ? text_at(element, {"AddtlNtryInf"}) : join(texts, " ");
    entry.purpose = collapse_blanks(entry.purpose_raw);
    return entry;
}

}

Statement read_camt053(std::string_view bytes, const std::set<std::string>& own_accounts)
{
    // The nodes belong to this document, so it has to live until the last entry is read. The
    // entries keep strings of their own.
    const auto document = parse_foreign_xml(bytes);
    const auto* root = xmlDocGetRootElement(document.get());
    Statement result{.own_accounts = own_accounts};
    int number = 0;
    for (const auto* statement : descendants(root, "Stmt")) {
        const auto* account = child(statement, "Acct");
        const Party owner{text_or(text_at(account, {"Ownr", "Nm"}), text_at(account, {"Ownr", "Pty", "Nm"})),
            text_at(account, {"Id", "IBAN"}), {}};
        result.own_accounts.insert(owner.iban);
        for (const auto* element : descendants(statement, "Ntry")) {
            // Skipped and unreadable entries are counted too, and the count runs on across all
            // statements of the file, so the number in the log is the entry's place in the file.
            ++number;
            // A pending transaction comes again when it is booked.
            const auto status = text_or(text_at(element, {"Sts", "Cd"}), text_at(element, {"Sts"}));
            // An entry without a status is taken as booked.
            if (!status.empty() && status != "BOOK")
                result.note(fmt::format("tx {}: pending ({}), skipped", number, status));
            else if (const auto amount = signed_amount(element))
                result.entries.push_back(read_entry(element, *amount, owner));
            else
                result.warn(fmt::format("tx {}: amount not parseable", number),
                    fmt::format("Buchung {}: Der Betrag ist nicht lesbar.", number));
        }
    }
    return result;
}

}
