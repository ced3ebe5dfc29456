#pragma once

#include "foundation/time.h"
#include "sales/form/editor_form.h"
#include "sales/parties/party_forms.h"

#include <filesystem>
#include <initializer_list>

// Rules between fields of the document editor.
namespace orvedo::sales {

struct DisplayTotals {
    double net_total = 0.0;
    double tax_total = 0.0;
    double gross_total = 0.0;
    double allowance_total = 0.0;
    double charge_total = 0.0;
    double prepayment_gross = 0.0;
    double due = 0.0; // never negative: the caption says which way the money goes
    std::string due_caption; // "Restbetrag:", "Ausgeglichen:" or "Erstattungsbetrag:"
};

DisplayTotals display_totals(const EditorForm& form);

struct Guidance {
    std::string message; // empty: nothing to say
    std::string color = "#2B2B2B";
};

// What to mind with the chosen kind of invoice.
Guidance special_invoice_guidance(const EditorForm& form);

// How a cash discount has to be written. Who takes one that is only agreed in words would be dunned for the
// rest. Empty when the terms name none or say it so.
std::string cash_discount_hint(const std::string& payment_terms);

// The day that was typed, as 2026-01-31, 31.1.2026 or 31.1.26, or in another form of ISO 8601.
std::optional<Date> typed_date(const std::string& text);
// A date as typed, rewritten as 2026-01-31; unchanged when it is no existing day.
std::string normalize_date_input(const std::string& text);

// Fills empty bank fields from the company, and names a transfer where the document asks for one.
void sync_payment_from_company(EditorForm& form, const parties::Company& company);
// The company's own account was typed anew, or that of a customer who is debited: the document follows,
// unless it names another one. Who was chosen brings his along by `change_company` or `change_customer`.
void update_account(EditorForm& form, const PartyForms& before, const PartyForms& now);
// The user has picked a means of payment: a transfer needs that account, and any other way no word of one.
void follow_payment_means(EditorForm& form, const parties::Company& company);

// Whoever has a Leitweg-ID is an authority and accepts nothing else as BT-10, unless the user has said that
// he is none.
bool is_for_authority(const EditorForm& form, const parties::Customer& buyer);
void switch_authority(EditorForm& form, const parties::Customer& buyer, bool is_authority);
// BT-10 is what the buyer's data say. A reference that was typed stays.
void drop_buyer_reference(EditorForm& form, const parties::Customer& buyer);
void take_over_buyer_reference(EditorForm& form, const parties::Customer& buyer);
// The same buyer has other data now.
void update_buyer_reference(
    EditorForm& form, const parties::Customer& before, const parties::Customer& buyer);
// False where another account than the customer's was given for the document.
bool debits_own_account(const EditorForm& form, const parties::Customer& buyer);
void update_debited_account(
    EditorForm& form, const parties::Customer& before, const parties::Customer& buyer);

// Called by nothing yet: dialogs ask the window, `AppContext::resolve_default_export_dir`.
// The folder that a save dialog opens first: the first candidate that exists or can be created, else the
// user's downloads.
std::filesystem::path resolve_default_export_dir(std::initializer_list<std::string> candidates);

}
