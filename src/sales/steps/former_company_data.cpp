/*
 * Compares the company as the invoice states it with the company as it is stored now, and words
 * the differences in German for the user. The invoice is read through load_form and the stored
 * side through present_company on a read-only store. Nothing is changed: the text leaves the
 * choice to the user.
 */
#include "sales/steps/former_company_data.h"

#include "database/store.h"
#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/text.h"
#include "sales/form/form_load.h"
#include "sales/form/present_parties.h"
#include "sales/store/sales_repository.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

std::string address_of(const parties::Company& company)
{
    // Without any parts the comma still remains, so compare has to judge the reduced text and not
    // this one.
    return collapse_blanks(
        fmt::format("{} {}, {} {}", company.street, company.house_no, company.postcode, company.city));
}

}

std::string former_company_data(const SalesRepository& repository, const Json& invoice)
{
    const auto parties = load_form(invoice).parties;
    const auto& said = parties.company;
    const database::SQLiteStore store(
        repository.db_path(), {.read_only = true, .shared_mode = repository.shared_mode()});
    const auto company = present_company(&store, parties);
    // With no stored company there is nothing to compare, which reads the same as no difference.
    if (!company)
        return {};
    const auto& now = company->form;
    std::vector<std::string> changes;
    const auto compare = [&](const char* name, const std::string& before, const std::string& after) {
        // Both sides are reduced before they are compared, but the message shows them as written.
        // A blank side is no contradiction: a tax number that only one of them has gives no line.
        const auto former = letters_and_digits(before);
        const auto present = letters_and_digits(after);
        if (!former.empty() && !present.empty() && former != present)
            changes.push_back(
                fmt::format("{}: {}, auf der Rechnung steht {}", name, trimmed(after), trimmed(before)));
    };
    // An account of its own was chosen for this document.
    if (is_company_account(trimmed(first_text(invoice, {"payment.bank.iban", "seller.iban"})), said.iban))
        compare("IBAN", said.iban, now.iban);
    compare("Anschrift", address_of(said), address_of(now));
    compare("USt-IdNr.", said.vat_id, now.vat_id);
    compare("Steuernummer", said.tax_no, now.tax_no);
    return changes.empty()
        ? std::string()
        : fmt::format("Zu {} ist etwas anderes gespeichert:\n• {}\nSoll die Rechnung das Gespeicherte "
                      "tragen, wählen Sie im Dokumenteditor oben bei „Firma“ die Firma noch einmal aus.",
            text_or(trimmed(now.name), company->profile), join(changes, "\n• "));
}

}
