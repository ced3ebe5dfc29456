/*
 * Ends each error with what the reader can do about it. While the document can be edited, the
 * table `ADVICE` names the place in the editor; after that, the choice is between entering the
 * value as an addition and writing the invoice anew. `can_be_added` draws that last line and can
 * be asked on its own.
 */
#include "einvoice/outgoing/advice.h"

#include "einvoice/model/terms.h"
#include "einvoice/outgoing/additions.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"

#include <algorithm>

namespace orvedo::einvoice {

namespace {

// Each text starts with its own punctuation, because `add_advice` has taken the full stop off the
// message before.
struct Advice {
    std::string_view about; // a rule, a term or a group of terms
    const char* text; // continues the message
};

// The first that fits.
constexpr Advice ADVICE[] = {
    {"BT-129-VALUE", ". Bitte eine Menge eintragen oder die Position löschen."},
    {"BT-1", ". Bitte im Dokumenteditor eintragen."},
    {"BT-2", ". Bitte im Dokumenteditor unter „Dokumentdatum“ eintragen."},
    {"BT-5", ". Bitte im Dokumenteditor unter „Währung“ wählen."},
    {"BT-9", ". Bitte „Fällig am“ eintragen."},
    {"BR-DE-1", ". Bitte im Dokumenteditor unter „Referenzen“ ändern."},
    {"BT-10", ". Bitte unter „Stammdaten“ eintragen."},
    {"BT-20", ". Bitte im Dokumenteditor unter „Erweiterte Informationen“, „Zahlung“ eintragen."},
    {"BT-25", ": „Vorl. RE-Nr“ unter „Referenzen“."},
    {"BT-26", ": „Vorl. RE-Datum“ unter „Referenzen“."},
    {"BG-4", ". Bitte unter „Stammdaten“ eintragen."},
    {"BG-7", ". Bitte unter „Stammdaten“ eintragen."},
    {"BG-11", ". Bitte im Dokumenteditor unter „Steuervertreter“ eintragen."},
    {"BG-13", ". Bitte im Dokumenteditor unter „Lieferung“ eintragen."},
    {"BG-16", ". Bitte im Dokumenteditor unter „Erweiterte Informationen“, „Zahlung“ eintragen."},
    {"BG-20", ". Bitte im Dokumenteditor unter „Rabatte/Zuschläge“ ändern."},
    {"BG-21", ". Bitte im Dokumenteditor unter „Rabatte/Zuschläge“ ändern."},
    {"BG-23", ". Bitte die Position im Dokumenteditor ändern."},
    {"BG-25", ". Bitte die Position im Dokumenteditor ändern."},
};

constexpr const char* ADD_IT = ". Bitte unter „E-Rechnung“ eintragen.";
constexpr const char* WRITE_ANEW = ". Die Rechnung ist ausgestellt. Bitte stornieren und neu schreiben.";

// Files can be put back to where they were.
constexpr std::string_view ATTACHMENTS = "BG-24";

const char* advice_for_draft(const Finding& finding)
{
    // The order of the table decides: the rows for single terms stand before the groups, so BT-1
    // gets its own text, while a term of BG-25 without a row gets the one for the whole line. A
    // term that `find_term` does not know can still match by rule or number.
    const auto* term = find_term(finding.term);
    const auto* found = std::ranges::find_if(ADVICE, [&](const Advice& advice) {
        return advice.about == finding.rule || advice.about == finding.term
            || (term && advice.about == term->group);
    });
    // Puts back the full stop when there is nothing to advise.
    return found == std::end(ADVICE) ? "." : found->text;
}

bool is_editable(const Json& document)
{
    return sales::can_edit(
        sales::document_type(document), sales::normalize_status(sales::document_status(document)));
}

}

bool can_be_added(const Finding& finding, const Json& document)
{
    const auto* field = std::ranges::find(ADDITION_FIELDS, finding.term, &AdditionField::term);
    // Most fields can be added whatever the document says. BT-48 is `while_empty`: with a
    // `buyer.vat_id` on the paper it is locked, without one it can be entered.
    return !finding.term.empty() && field != std::end(ADDITION_FIELDS)
        && (!field->while_empty || trimmed_at(document, field->path).empty());
}

void add_advice(Findings& findings, const Json& document)
{
    const bool editable = is_editable(document);
    for (auto& finding : findings) {
        const auto* term = find_term(finding.term);
        // Other severities and errors about attachments keep their message unchanged.
        if (finding.severity != Severity::error || (term && term->group == ATTACHMENTS))
            continue;
        // „Die Nummer fehlt.“ loses its stop and becomes „Die Nummer fehlt. Bitte im
        // Dokumenteditor eintragen.“ A second run over the same findings would append the advice
        // again.
        while (finding.message.ends_with('.'))
            finding.message.pop_back();
        finding.message += editable           ? advice_for_draft(finding)
            : can_be_added(finding, document) ? ADD_IT
                                              : WRITE_ANEW;
    }
}

}
