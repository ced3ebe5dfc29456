/*
 * Holds one form with its state and keeps the values that depend on its type, parties, dates and
 * named invoice in step. open, begin and close pass through start, which replaces form and state
 * and drops what was remembered of the document before. change_type puts the form aside in
 * former_type_ and change_type_back uses that up, while a save or another start discards it.
 * follow compares the stored version with the ids in the form and answers a document only when
 * another version is to be shown.
 */
#include "sales/steps/edited_document.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "sales/form/form_fields.h"
#include "sales/form/form_taxes.h"
#include "sales/form/form_texts.h"
#include "sales/form/named_invoice.h"
#include "sales/store/preceding_invoice.h"
#include "sales/store/sales_repository.h"

#include <algorithm>
#include <utility>

namespace orvedo::sales {

bool EditedDocument::can_edit() const
{
    // Qualified, because the member of the same name hides the free function here.
    return state_.active && sales::can_edit(form_.current_doc_type, form_.status);
}

bool EditedDocument::is_issued() const
{
    // can_edit is also false for a closed document, so active has to be asked here as well.
    return state_.active && !form_.last_saved_snapshot_id.empty() && !can_edit();
}

void EditedDocument::open(EditorForm form, const SalesRepository* repository)
{
    begin(std::move(form));
    database_ = repository ? repository->db_path() : std::filesystem::path();
}

void EditedDocument::begin(EditorForm form)
{
    start(std::move(form), {.active = true});
}

void EditedDocument::close(EditorForm empty)
{
    start(std::move(empty), {});
}

void EditedDocument::start(EditorForm form, EditorState state)
{
    form_ = std::move(form);
    state_ = std::move(state);
    // Reads form_, as the next two lines do, so the new form must be in place by now.
    named_invoice_ = named_invoice();
    dates_ = CountedDates(form_);
    // If both days are the 3rd, the 3rd counts as proposed. With the service on the 1st and the
    // document on the 3rd this stays empty.
    proposed_day_ = form_.service_date == form_.doc_date ? form_.doc_date : std::string();
    former_parties_ = {};
    former_type_.reset();
}

void EditedDocument::mark_changed()
{
    state_.dirty = state_.active;
    if (state_.active)
        dates_.follow(form_);
}

void EditedDocument::count_dates()
{
    dates_.follow(form_);
    dates_ = CountedDates(form_);
}

void EditedDocument::forget_stored_version()
{
    // Thread, number and status stay. Without a snapshot id is_issued answers false from here on.
    form_.current_doc_id.clear();
    form_.last_saved_snapshot_id.clear();
    form_.last_saved_doc_number.clear();
    mark_changed();
}

void EditedDocument::set_saved(const SnapshotSaveReceipt& receipt, const SalesRepository& repository)
{
    form_.current_doc_id = receipt.doc_id;
    form_.last_saved_snapshot_id = receipt.snapshot_id;
    form_.last_saved_doc_number = trimmed(form_.doc_number);
    form_.doc_thread_id = receipt.thread_id;
    form_.status = receipt.status;
    form_.settled_before = receipt.settled_before;
    // A whole new state: the dirty mark and the list of recovery copies go with the old one.
    state_ = {.active = true};
    former_parties_ = {};
    former_type_.reset();
    database_ = repository.db_path();
}

EditedDocument::NamedInvoice EditedDocument::named_invoice() const
{
    if (form_.current_doc_type != DocumentType::INVOICE)
        return {};
    return {trimmed(form_.invoice_preceding_number), form_.invoice_variant};
}

bool EditedDocument::follow_named_invoice(const SalesRepository& repository, const parties::Company& company)
{
    const auto now = named_invoice();
    // named_invoice_ is emptied below when the invoice wasn't found, so a number that is still
    // unknown differs here at the next call too.
    if (now == named_invoice_)
        return false;
    const auto find = [&](const NamedInvoice& named) {
        return named.number.empty() ? Json() : find_issued_invoice(repository, named.number).value_or(Json());
    };
    // Built before named_invoice_ moves on: the first lookup needs the old number, so that what
    // came from that invoice can be told from what was typed.
    const NamedInvoices named{find(named_invoice_), named_invoice_.variant, find(now), proposed_day_};
    // One that isn't issued yet is looked for again.
    named_invoice_ = named.now.is_null() ? NamedInvoice() : now;
    // The answer is about the form itself: a new number that brings no other values gives false.
    const auto before = form_;
    follow_named(form_, named, company.small_business);
    return form_ != before;
}

void EditedDocument::change_customer(const PartyForms& before, const PartyForms& now, Files files)
{
    former_parties_.change_customer(form_, before, now, files);
}

void EditedDocument::change_country(const PartyForms& before, const PartyForms& now)
{
    former_parties_.change_country(form_, before, now);
}

void EditedDocument::change_company(const PartyForms& before, const PartyForms& now)
{
    former_parties_.change_company(form_, before, now);
}

void EditedDocument::change_type(
    const std::string& doc_type, const PartyForms& parties, const DocTexts& texts, bool use_default_texts)
{
    if (doc_type == form_.current_doc_type)
        return;
    form_.unknown_company.clear(); // it stands in the e-invoice form, which other types close
    if (former_type_ && former_type_->form.current_doc_type == doc_type)
        return change_type_back(parties);
    // Read before forget_stored_version, which marks an open document as dirty.
    const bool has_typed = state_.dirty;
    // Only the first change is remembered: from invoice to offer to order confirmation, the
    // invoice stays the one to go back to. is_issued() needs the snapshot id, which the next step
    // clears.
    if (!former_type_)
        former_type_ = FormerType{form_, parties, has_typed, is_issued(), {}};
    forget_stored_version(); // that one has the former type
    const bool was_stored = !former_type_->form.last_saved_snapshot_id.empty();
    // Undoes the mark that forget_stored_version has set. A stored draft is dirty under its new
    // type, an issued document or a new one only if something was typed.
    state_.dirty = has_typed || (was_stored && !former_type_->is_issued);
    if (!form_.edit_mode)
        form_.doc_number.clear();
    form_.status = DocumentStatus::DRAFT;
    take_tax_status(form_, {}, parties.company.small_business);
    // Has to run while form_ still bears the old type, which it compares with the new one.
    drop_other_payments(doc_type);
    forget_corrected(form_, proposed_day_);
    named_invoice_ = {};
    form_.current_doc_type = doc_type;
    // An unchanged due date is nobody's new entry, so the agreed terms may replace it.
    if (doc_type == DocumentType::INVOICE && form_.due_date == former_type_->form.due_date)
        dates_.take_agreed_terms(form_);
    apply_text_policy(form_, texts, use_default_texts);
    // Comes last, since change_type_back takes a value that still equals the one in begun for
    // untouched.
    former_type_->begun = form_;
}

// A plan is no money received, and what was received is no plan.
bool EditedDocument::drop_other_payments(const std::string& doc_type)
{
    // From offer to invoice the sides differ and the rows go. From order confirmation to invoice
    // neither is an offer, and they stay.
    const bool are_other
        = (form_.current_doc_type == DocumentType::OFFER) != (doc_type == DocumentType::OFFER);
    if (are_other)
        form_.prepay_rows.clear();
    return are_other;
}

void EditedDocument::change_type_back(const PartyForms& parties)
{
    // Bound by value: the exchange empties former_type_ and its result is gone after this
    // statement, while the parts are needed to the end.
    const auto [former, former_parties, was_dirty, was_issued, begun]
        = *std::exchange(former_type_, std::nullopt);
    // Nothing was typed, so the issued document returns whole, with the parties that it named.
    if (was_issued && !state_.dirty) {
        form_ = former;
        parties_ = former_parties;
        state_.dirty = was_dirty;
        return;
    }
    // If the type began with text A and the former one had B, an A still standing becomes B again,
    // while a typed C stays.
    const auto take_back = [&](auto member) {
        if (form_.*member == begun.*member)
            form_.*member = former.*member;
    };
    for_each_value(Owner::type, take_back);
    if (form_.doc_date == former.doc_date) // else it has followed that
        take_back(&EditorForm::due_date);
    if (corrects_another(former))
        std::ranges::for_each(SERVICE_DAYS, take_back);
    // Money received is the former customer's, a plan nobody's.
    if ((drop_other_payments(former.current_doc_type) || form_.prepay_rows == begun.prepay_rows)
        && (former.current_doc_type == DocumentType::OFFER
            || !is_taken_from_customer(former_parties, parties)))
        form_.prepay_rows = former.prepay_rows;
    // Not earlier: drop_other_payments above needs the type that the form is leaving.
    form_.current_doc_type = former.current_doc_type;
    dates_.follow(form_); // a term may have been agreed on meanwhile
    if (was_issued) // it takes nothing that was typed since: this one stays a draft
        return;
    // Needs the type set above, as named_invoice answers nothing for other types. Noting the
    // number here keeps follow_named_invoice from treating it as new.
    named_invoice_ = named_invoice();
    form_.settled_before = former.settled_before;
    // These return without a look at begun: they belong to the stored version, so even a number
    // typed meanwhile gives way.
    for (const auto member :
        {&EditorForm::current_doc_id, &EditorForm::last_saved_snapshot_id, &EditorForm::last_saved_doc_number,
            &EditorForm::doc_number, &EditorForm::proposed_number, &EditorForm::status})
        form_.*member = former.*member;
    if (form_.small_business != former.small_business) {
        take_tax_status(form_, former.small_business, parties.company.small_business);
        take_taxes(form_, former, TaxesOf::untaxed);
    }
    // Compared after all values are back, so only what still differs from the former document
    // makes it dirty.
    state_.dirty = was_dirty || form_ != former || parties != former_parties;
}

void EditedDocument::load_default_texts(const DocTexts& texts)
{
    adjust_texts([&](EditorForm& form) {
        sales::load_default_texts(form, texts, Texts::replace);
        return true;
    });
    // change_type_back can put the former form back whole, and it then carries the present
    // language.
    if (former_type_)
        former_type_->form.language = form_.language;
}

bool EditedDocument::adjust_texts(const std::function<bool(EditorForm&)>& change)
{
    if (!former_type_)
        return change(form_);
    const auto before = form_;
    const bool has_changed = change(form_);
    // What the change has altered is noted in begun as well, so take_back still sees it as
    // untouched. Where begun and form both had A and now have B, the former type's text can
    // return. A typed text that the change left alone still differs from begun and stays.
    for_each_value(Owner::type, [&, &begun = former_type_->begun](auto member) {
        if (before.*member != form_.*member)
            begun.*member = form_.*member;
    });
    return has_changed;
}

std::optional<Json> EditedDocument::follow(const SalesRepository& repository)
{
    const auto& id = form_.current_doc_id;
    if (!state_.active || id.empty())
        return {};
    if (repository.db_path() != database_)
        return follow_into(repository);
    if (!repository.document_exists(form_.current_doc_type, id)) {
        // With a read-only binding the ids are kept, and the document still counts as stored.
        if (!repository.read_only())
            forget_stored_version(); // it was deleted: what stands here is all that is left of it
        return {};
    }
    // Else the next save asks which version counts.
    auto stored = is_saved() ? repository.load_document(form_.current_doc_type, id) : std::nullopt;
    if (!stored)
        return {};
    // The number now leads to another snapshot, so the one that this form was saved as is loaded
    // by its own id. Only if that is gone does the other one take its place.
    if (text_at(*stored, "meta.snapshot_id") != form_.last_saved_snapshot_id) {
        // A colleague's may bear the number by now, and this version another one.
        auto own = repository.load_document(form_.current_doc_type, form_.last_saved_snapshot_id);
        return own ? std::move(own) : std::move(stored);
    }
    // Same snapshot, but its status may have moved on: a form in DRAFT whose stored document is
    // FINAL gets the stored one. The stored status is validated first, so that both sides are
    // comparable.
    const bool is_newer = validate_status(form_.current_doc_type, document_status(*stored)) != form_.status;
    return is_newer ? std::move(stored) : std::nullopt;
}

// Another database may hold another document under that number, or none. What cannot be written may be a
// passing binding: the document then stays as it is.
std::optional<Json> EditedDocument::follow_into(const SalesRepository& other)
{
    if (other.read_only())
        return {};
    // Set only past the read-only check: after a passing binding, follow finds the old path again
    // and nothing has changed.
    database_ = other.db_path();
    const auto stored = other.load_document(form_.current_doc_type, form_.current_doc_id);
    // The same id isn't enough. Only the same snapshot proves that this database holds this very
    // version; otherwise the form has to be saved there.
    if (!stored || text_at(*stored, "meta.snapshot_id") != form_.last_saved_snapshot_id)
        forget_stored_version();
    return {};
}

}
