/*
 * Compares the customer and the company written on an invoice with what is stored of them now, and
 * tells the user in German what differs. The form is loaded once and both comparisons work on it.
 * What they find is thinned out for corrections first, and only what is left becomes text.
 */
#include "database/store.h"
#include "foundation/text.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/form/named_invoice.h"
#include "sales/parties/change/outdated_parties.h"
#include "sales/store/sales_repository.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// In the order of `PartyValue`.
constexpr const char* NAMES[] = {"Name", "Anschrift", "USt-IdNr.", "Steuernummer", "Leitweg-ID",
    "Elektronische Adresse", "IBAN", "Steuer"};

// Each difference ends its own line, so the closing advice starts on a new one. `way` holds the
// name of the field and the party with its article, because the sentence needs both in the right
// case.
std::string tell(const std::string& party, const OutdatedValues& outdated, const char* way)
{
    std::string lines;
    for (const auto& each : outdated)
        lines += fmt::format("• {}: {}, auf der Rechnung steht: {}\n", NAMES[size_t(each.value)], each.stored,
            text_or(each.written, "nichts"));
    if (find(outdated, PartyValue::taxation))
        lines += "Für Leistungen vor dem Wechsel bleibt die Steuer, wie sie war.\n";
    return fmt::format("Zu {} ist etwas anderes gespeichert:\n{}Soll die Rechnung das Gespeicherte tragen, "
                       "wählen Sie im Dokumenteditor oben bei {} noch einmal aus.",
        party, lines, way);
}

}

// Either may have changed since the draft was saved, and money would go to the former account.
Facts outdated_party_facts(const InvoiceAmongOthers& all)
{
    const database::SQLiteStore store(
        all.repository.db_path(), {.read_only = true, .shared_mode = all.repository.shared_mode()});
    const auto document = load_form(all.invoice);
    const auto customer = customer_since(&store, document);
    auto company = company_since(&store, document);
    if (corrects_another(document.form)) { // it is taxed as that one was, and no successor may write it
        // `now` is tested first, since there may be no stored company to compare with.
        const bool is_former_owners
            = company.now && is_other_taxpayer(document.parties.company, company.now->form);
        // If the company now belongs to another taxpayer, no difference is told at all; otherwise
        // only the one in taxation is dropped. This has to happen before the list is tested below,
        // so that an emptied list gives no sentence.
        std::erase_if(company.outdated, [&](const OutdatedValue& each) {
            return is_former_owners || each.value == PartyValue::taxation;
        });
    }
    std::vector<std::string> facts;
    if (!customer.outdated.empty())
        facts.push_back(tell(trimmed(customer.now->form.name), customer.outdated, "„Kunde“ den Kunden"));
    // Independent of the differences above: namesakes can be told along with them or alone.
    if (!customer.namesakes.empty())
        facts.push_back(customer.namesakes
            + " Ist einer von ihnen gemeint, wählen Sie ihn im Dokumenteditor oben bei „Kunde“ aus.");
    if (!company.outdated.empty())
        facts.push_back(tell(text_or(trimmed(company.now->form.name), company.now->profile), company.outdated,
            "„Firma“ die Firma"));
    return facts;
}

}
