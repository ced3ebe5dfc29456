/*
 * Compares the customer and the user's company as an invoice has them with what is stored now. One
 * entry point tells the differences in German sentences, the other builds the invoice anew with
 * the present values. Both begin with read_outdated, so they agree on what counts as outdated and
 * treat a correction of another invoice alike. An empty list of differences means that the party
 * is neither mentioned nor replaced.
 */
#include "sales/steps/outdated_party_facts.h"

#include "database/store.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/form/form_export.h"
#include "sales/form/form_rules.h"
#include "sales/form/named_invoice.h"
#include "sales/form/outdated_parties.h"
#include "sales/form/party_change.h"
#include "sales/form/snapshot_builder.h"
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
    const auto* note = each.value == PartyValue::taxation
        ? ". Das ist richtig für Leistungen vor dem Wechsel; für andere wählen Sie bitte im Dokumenteditor "
          "die Firma noch einmal aus"
        : "";
    // A value that the invoice lacks reads as "nichts", so a missing one is told in the same form
    // as a different one.
    return fmt::format("• {}: {}, auf der Rechnung steht: {}{}", NAMES[size_t(each.value)], each.stored,
        text_or(each.written, "nichts"), note);
}

std::string tell(const std::string& party, const OutdatedValues& outdated)
{
    std::vector<std::string> lines;
    for (const auto& each : outdated)
        lines.push_back(describe(each));
    return fmt::format("Zu {} ist etwas anderes gespeichert:\n{}", party, join(lines, "\n"));
}

struct Outdated {
    FormLoad document;
    CustomerSince customer;
    CompanySince company;
};

Outdated read_outdated(const SalesRepository& repository, const Json& invoice)
{
    const database::SQLiteStore store(
        repository.db_path(), {.read_only = true, .shared_mode = repository.shared_mode()});
    Outdated found{load_form(invoice), {}, {}};
    const auto& form = found.document.form;
    found.customer = customer_since(&store, found.document);
    found.company = company_since(&store, found.document);
    // What corrects another invoice goes where that one went, and is taxed as it was.
    if (corrects_another(form) && !trimmed(form.invoice_preceding_number).empty()) {
        // With this list empty, neither caller touches the customer. Of the company only the tax
        // difference is dropped: a changed IBAN is still told and replaced.
        found.customer.outdated.clear();
        std::erase_if(found.company.outdated,
            [](const OutdatedValue& each) { return each.value == PartyValue::taxation; });
    }
    return found;
}

}

std::vector<std::string> facts_of_outdated_parties(const SalesRepository& repository, const Json& invoice)
{
    const auto [document, customer, company] = read_outdated(repository, invoice);
    std::vector<std::string> facts;
    if (!customer.outdated.empty())
        facts.push_back(tell(trimmed(customer.now->form.name), customer.outdated));
    if (!company.outdated.empty())
        facts.push_back(
            tell(text_or(trimmed(company.now->form.name), company.now->profile), company.outdated));
    return facts;
}

Json with_present_parties(const SalesRepository& repository, const Json& invoice)
{
    auto [document, customer, company] = read_outdated(repository, invoice);
    auto& [form, parties, has_texts, error] = document;
    const auto before = parties;
    if (!customer.outdated.empty()) {
        // This writes over the parties, so the two updates below take the former buyer from the
        // copy made before.
        fill_customer(parties, *customer.now);
        update_buyer_reference(form, before.buyer, parties.buyer);
        update_debited_account(form, before.buyer, parties.buyer);
    }
    // A tax difference alone replaces nothing. Beside other differences it is held back by keeping
    // the former small_business, since the right taxation depends on when the work was done.
    if (std::ranges::any_of(
            company.outdated, [](const OutdatedValue& each) { return each.value != PartyValue::taxation; })) {
        // Copied after the customer is filled in, so that former and present parties differ in the
        // company alone.
        auto former = parties;
        former.company.name = company.now->form.name; // it is the same one, however it is called
        company.now->form.small_business = before.company.small_business;
        fill_company(parties, *company.now);
        change_company(form, former, parties);
    }
    // Null tells the caller that there was nothing to replace.
    if (parties == before)
        return nullptr;
    const FormSource source(form, parties, [&] { return object_at(invoice, "settings"); });
    auto build = SnapshotService(source).build_snapshot_from_ui(DocumentType::INVOICE);
    // The snapshot is built from the form, so the invoice's meta is carried over separately.
    if (build.ok())
        build.snapshot["meta"] = get(invoice, "meta");
    return std::move(build.snapshot);
}

}
