/*
 * Links the document's buyer and seller with the stored parties. A choice goes to the party tab if
 * there is one; for customers there is a way without it, which fills the parties here and then
 * calls follow_customer. That function compares the former parties with the present ones, asks
 * what may stay from the former customer and lets the document drop the rest. It therefore needs
 * the parties from before the change, while the document already has the new ones.
 */
#include "ui/editor/party_sync.h"

#include "database/store.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "parties/customers.h"
#include "sales/document/lifecycle.h"
#include "sales/facts/same_job.h"
#include "sales/form/form_load.h"
#include "sales/form/prepayments.h"
#include "sales/parties/change/outdated_parties.h"
#include "sales/parties/present_parties.h"
#include "sales/store/sales_repository.h"
#include "ui/editor/document_number.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/contact_picker.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

const Logger LOG("document_editor");

PartyAccess* party_tab(const ShownDocument& shown)
{
    // Null when there is no such tab, so each caller has to test it.
    return shown.app().neighbour<PartyAccess>();
}

// Money that was paid for it. An offer only plans some, which is nobody's.
std::vector<std::string> down_payments(const sales::EditorForm& form)
{
    std::vector<std::string> names;
    for (const auto& row : form.prepay_rows) {
        // The amount is read from the converted row and not from its text, and rows worth zero are
        // left out. A row is listed by its invoice reference, or by its description if it has
        // none.
        const auto entry = prepayment_entry(row, form);
        const auto amount = number_at(entry, "amount_gross");
        if (amount != 0.0 && form.current_doc_type != sales::DocumentType::OFFER)
            names.push_back(trimmed(fmt::format("{} {} {}", text_or(row.invoice_reference, row.description),
                format_money(amount), text_at(entry, "currency"))));
    }
    return names;
}

struct Entries {
    const char* what;
    std::vector<std::string> names;
    // Handed on inverted as loses_data: false for attachments marks keeping them as the risky
    // answer, true for payments does not.
    bool stay_by_enter;
};

// What was entered for one customer may be meant for the next one, too: the user knows.
bool may_stay(ShownDocument& shown, const sales::PartyForms& before, const Entries& entries)
{
    // With nothing to keep the answer is false without a question.
    return !entries.names.empty()
        && notify_confirm(to_qt(fmt::format("{} behalten?", entries.what)),
            to_qt(fmt::format("Diese {} stammen aus dem Dokument für {}:\n\n• {}\n\nSollen sie im Dokument "
                              "bleiben?",
                entries.what, trimmed(before.buyer.name), join(entries.names, "\n• "))),
            shown.window(),
            {.ok_text = "Behalten", .cancel_text = "Entfernen", .loses_data = !entries.stay_by_enter});
}

// A spouse, a company or an insurer may pay for what somebody else has ordered.
bool may_bill_order(ShownDocument& shown, const sales::PartyForms& before)
{
    // Tells whether the link to the order may stay. Only an invoice with a source number can lead
    // to a question; for anything else the link stays unless the document was taken from its
    // customer.
    const auto& form = shown.form();
    const auto now = shown.parties();
    const auto number = text_or(form.source_oc, form.source_offer);
    if (form.current_doc_type != sales::DocumentType::INVOICE || number.empty())
        return !is_taken_from_customer(before, now);
    // No question when the new parties have no customer key, or when both keys mean the same
    // customer.
    if (customer_key(now).empty() || means_the_same(customer_key(before), customer_key(now)))
        return true;
    const auto repository = shown.app().repositories().sales_repo();
    // The order confirmation goes before the offer, as in the number above; both have to choose
    // alike, or the number would be looked up under the wrong type.
    const auto* type = form.source_oc.empty() ? sales::DocumentType::OFFER : sales::DocumentType::OC;
    const auto stored = repository ? repository->load_document(type, number) : std::nullopt;
    // If the order cannot be loaded, the former parties stand in for it, so the question can still
    // name somebody.
    const auto order = stored ? *stored : export_masterdata(before);
    const auto orderer = parties::name_with_department(parties::customer_from_json(get(order, "buyer")));
    // An order that was already made out to the new buyer keeps its link without a question.
    return sales::is_same_buyer(order, export_masterdata(now))
        || notify_confirm("Auftrag behalten?",
            to_qt(fmt::format("Die Rechnung gehört zum Auftrag {} von {}.\n\nSoll das so bleiben, zum "
                              "Beispiel weil jemand anders bezahlt?",
                number, orderer)),
            shown.window(), {.ok_text = "Behalten", .cancel_text = "Entfernen"});
}

}

std::vector<parties::PartyEntry> customers(const ShownDocument& shown)
{
    const auto* tab = party_tab(shown);
    return tab ? tab->customers() : std::vector<parties::PartyEntry>();
}

std::vector<parties::PartyEntry> companies(const ShownDocument& shown)
{
    const auto* tab = party_tab(shown);
    return tab ? tab->companies() : std::vector<parties::PartyEntry>();
}

void select_customer(ShownDocument& shown, const parties::PartyKey& customer)
{
    // The tab takes over the whole choice; calling follow_customer here as well could put the same
    // questions twice.
    if (auto* tab = party_tab(shown)) {
        tab->select_customer(customer);
        return;
    }
    // Two copies: one stays as it was for the comparison, the other is filled. A key that finds no
    // customer fills in an empty one.
    const auto before = shown.parties();
    auto parties = before;
    fill_customer(parties,
        sales::present_customer(shown.app().repositories().repo().get(), customer)
            .value_or(sales::PresentCustomer()));
    shown.set_parties(parties);
    follow_customer(shown, before);
}

void select_typed_parties(ShownDocument& shown)
{
    // The typed name is taken by value, because selecting changes the parties and may change the
    // form's own string during the loop. Case does not matter, and the first entry with that label
    // wins; without a match nothing happens.
    const auto select_typed = [&](const std::string typed, auto list, auto select) {
        if (typed.empty())
            return;
        for (const auto& entry : list(shown))
            if (equals_ignoring_case(entry.label, typed))
                return select(shown, entry.key);
    };
    select_typed(shown.form().unknown_customer, customers, select_customer);
    // Read only after the customer was selected, so it sees the form as that step left it.
    select_typed(shown.form().unknown_company, companies, select_company);
}

void follow_customer(ShownDocument& shown, const sales::PartyForms& former)
{
    // A document that cannot be edited keeps everything, and no question is asked.
    if (!shown.can_edit())
        return;
    // A customer who was merely renamed should not look like another one, so the former parties
    // are first put under their present name.
    const auto before = under_present_name(shown.app().repositories().repo().get(), former, shown.parties());
    ShownDocument::Kept kept;
    // Files and payments are asked about only when the document changes hands; otherwise both keep
    // their defaults in Kept. The order is decided in any case.
    if (is_taken_from_customer(before, shown.parties())) {
        // Files are seldom meant for another one: only a clear yes lets him have them.
        kept.files = may_stay(shown, before, {"Anhänge", sales::attached_files(shown.form()), false});
        kept.payments = may_stay(shown, before, {"Abschläge", down_payments(shown.form()), true});
    }
    kept.order = may_bill_order(shown, before);
    // All questions come before this, since it needs every answer and the lists are read from the
    // form as it was.
    shown.change_customer(before, kept);
    renew_proposed_number(shown);
}

bool select_customer_by_number(ShownDocument& shown, const std::string& number)
{
    const auto store = shown.app().repositories().repo();
    const parties::PartyKey key{.number = trimmed(number)};
    // The order matters: the store is tested before it is dereferenced. Blanks alone make an empty
    // key, and only an active customer is accepted.
    if (key.empty() || !store || !shown.has_active_document()
        || !parties::Customers(*store).find_active_customer(key))
        return false;
    select_customer(shown, key);
    return true;
}

void select_company(ShownDocument& shown, const parties::PartyKey& company)
{
    // Unlike a customer, a company can be chosen only through the tab; without it the call does
    // nothing.
    if (auto* tab = party_tab(shown))
        tab->select_company(company);
}

void pick_customer(ShownDocument& shown)
{
    try {
        const auto picked
            = open_contact_picker(shown.window(), shown.app().repositories().repo(), ContactTypes::customers);
        // Closing the picker, or a contact without a name, leaves the document as it is.
        if (picked && !picked->name.empty())
            select_customer(shown, picked->key);
    } catch (const std::exception& error) {
        LOG.error("Kontakt nicht übernommen: {}", error.what());
        notify_error(
            "Kunde", QString("Kontakt konnte nicht übernommen werden:\n") + reason_of(error), shown.window());
    }
}

void tell_replaced_address(AppContext& app, const parties::Customer& before, const parties::Customer& now)
{
    if (const auto address = sales::replaced_address(before, now))
        app.notify(
            to_qt(fmt::format("Der Kunde hat hier seine gespeicherte Anschrift: {}. Bisher stand dort: {}.",
                address->stored, address->written)),
            Notice::warning);
}

void edit_customer(ShownDocument& shown)
{
    // The tab is brought to the front first and looked up afterwards, as it may still be absent.
    shown.app().show_neighbour<PartyAccess>();
    if (auto* tab = party_tab(shown))
        tab->show_customer_form();
}

void edit_company(ShownDocument& shown)
{
    shown.app().show_neighbour<PartyAccess>();
    if (auto* tab = party_tab(shown))
        tab->show_company_form();
}

}
