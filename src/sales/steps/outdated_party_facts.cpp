#include "sales/steps/outdated_party_facts.h"

#include "database/store.h"
#include "foundation/text.h"
#include "sales/form/named_invoice.h"
#include "sales/form/outdated_parties.h"
#include "sales/store/sales_repository.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// In the order of `PartyValue`.
constexpr const char* NAMES[] = {"Name", "Anschrift", "USt-IdNr.", "Steuernummer", "Leitweg-ID",
    "Elektronische Adresse", "IBAN", "Steuer"};

std::string describe(const OutdatedValue& each)
{
    const auto* exception = each.value == PartyValue::taxation
        ? " (was vor dem Wechsel geliefert oder geleistet wurde, bleibt so)"
        : "";
    return fmt::format("• {}: {}, auf der Rechnung steht {}{}", NAMES[size_t(each.value)], each.stored,
        text_or(each.written, "nichts"), exception);
}

std::string tell(const std::string& party, const OutdatedValues& outdated, const char* way)
{
    std::vector<std::string> lines;
    for (const auto& each : outdated)
        lines.push_back(describe(each));
    return fmt::format("Zu {} ist etwas anderes gespeichert:\n{}\nSoll die Rechnung das Gespeicherte tragen, "
                       "wählen Sie im Dokumenteditor oben bei {} noch einmal aus.",
        party, join(lines, "\n"), way);
}

}

std::vector<std::string> facts_of_outdated_parties(const SalesRepository& repository, const Json& invoice)
{
    const auto document = load_form(invoice);
    const database::SQLiteStore store(
        repository.db_path(), {.read_only = true, .shared_mode = repository.shared_mode()});
    auto customer = customer_since(&store, document);
    auto company = company_since(&store, document);
    // What corrects another invoice goes where that one went, and is taxed as it was.
    if (corrects_another(document.form) && !trimmed(document.form.invoice_preceding_number).empty()) {
        customer.outdated.clear();
        std::erase_if(company.outdated,
            [](const OutdatedValue& each) { return each.value == PartyValue::taxation; });
    }
    std::vector<std::string> facts;
    if (!customer.outdated.empty())
        facts.push_back(tell(trimmed(customer.now->form.name), customer.outdated, "„Kunde“ den Kunden"));
    if (!company.outdated.empty())
        facts.push_back(tell(text_or(trimmed(company.now->form.name), company.now->profile), company.outdated,
            "„Firma“ die Firma"));
    return facts;
}

}
