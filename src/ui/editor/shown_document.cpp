/*
 * Keeps the open document, the page that shows it and the tab with customer and company in step.
 * Edits go into the record inside `document_`; positions live on the page until `take_positions`
 * brings them over, so the code that reads or changes the whole form calls that first. A draft
 * takes buyer and seller from the neighbouring tab, an issued document from itself. Changes end in
 * `refresh_` and `notice_`, two timers that gather the follow-up work of one step into a single
 * run. `show_on` has to come before the commands, since they use `page_` without a test.
 */
#include "ui/editor/shown_document.h"

#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/settings/doc_texts.h"
#include "foundation/settings/named_settings.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "pdf/letter/letter_language.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/document/normalized.h"
#include "sales/document/same_contents.h"
#include "sales/form/form_fields.h"
#include "sales/form/form_load.h"
#include "sales/form/form_presets.h"
#include "sales/form/form_rules.h"
#include "sales/form/form_taxes.h"
#include "sales/form/form_texts.h"
#include "sales/parties/change/draft_parties.h"
#include "sales/parties/present_parties.h"
#include "sales/rules/payment_term.h"
#include "sales/store/sales_repository.h"
#include "ui/editor/document_settings.h"
#include "ui/editor/party_sync.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

namespace orvedo::ui {

ShownDocument::ShownDocument(AppContext& app, QWidget& window) : app_(app), window_(window)
{
    // No interval is set, so a started timer fires as soon as the event loop has control again.
    // Starting it several times within one step still gives one run.
    refresh_.setSingleShot(true);
    QObject::connect(&refresh_, &QTimer::timeout, &window, guarded("editor.refresh", [this] {
        // The order matters: tax goes first and the texts are fitted next, so that the refresh at
        // the end works out totals and hints from what will stay. An issued document skips both
        // changes and is merely refreshed.
        if (can_edit() && parties().company.small_business)
            page_->take_tax_away();
        if (can_edit() && fit_default_texts()) {
            page_->take_positions(); // one may just have been typed
            page_->show_record();
        }
        page_->refresh();
        app_.refresh_document_status();
    }));
    notice_.setSingleShot(true);
    // `on_changed` has to be set by the time the event loop runs: calling an empty `std::function`
    // throws.
    QObject::connect(&notice_, &QTimer::timeout, &window, guarded("editor.notice", [this] { on_changed(); }));
}

void ShownDocument::show_on(DocumentPage& page)
{
    page_ = &page;
    page.refresh_lists();
    page.show_record();
}

bool ShownDocument::has_unsaved_changes() const
{
    return sales::has_meaningful_unsaved_state(form(), parties(), state());
}

bool ShownDocument::is_saved() const
{
    page_->take_positions();
    return document_.is_saved();
}

const sales::EditorForm& ShownDocument::form() const
{
    // Const for the caller, yet it moves positions just typed from the page into the record.
    // Reading `record()` directly would miss them.
    page_->take_positions();
    return document_.form();
}

sales::PartyForms ShownDocument::parties() const
{
    return with_tax_status(chosen_parties());
}

// That of the invoice which the document corrects or cancels. The company itself keeps that of today.
sales::PartyForms ShownDocument::with_tax_status(sales::PartyForms parties) const
{
    // An empty status in the record means that of today. If the record says true and the company
    // is now false, the document is still treated as one of a small business.
    parties.company.small_business = record().small_business.value_or(parties.company.small_business);
    return parties;
}

sales::PartyForms ShownDocument::chosen_parties() const
{
    // An issued document keeps the parties it was issued with, whatever the tab shows by now. The
    // document's own are also the fallback when there is no such tab.
    const auto* tab = document_.is_issued() ? nullptr : app_.neighbour<PartyAccess>();
    return tab ? tab->party_forms() : document_.parties();
}

std::vector<sales::FormProblem> ShownDocument::fields_to_mend() const
{
    if (is_saved() && !can_edit())
        return {};
    const auto parties = this->parties();
    auto problems = sales::unreadable_fields(form());
    for (auto& unknown : {unknown_customer(form(), parties), unknown_company(form(), parties)})
        if (!unknown.empty())
            problems.push_back({"Name", unknown});
    return problems;
}

sales::SnapshotBuild ShownDocument::build_document() const
{
    // The first problem alone is reported, with an empty snapshot; the next one turns up at the
    // next attempt. `build_without_database` skips this check.
    if (const auto problems = fields_to_mend(); !problems.empty())
        return {{}, problems.front().message};
    return build_with([this] { return document_settings(app_); });
}

sales::SnapshotBuild ShownDocument::build_without_database() const
{
    // The language comes from the running program and stands in for `document_settings`, so that a
    // comparison needs no settings from the database.
    return build_with([this] { return Json{{"pdf_lang", from_qt(app_.pdf_language())}}; });
}

sales::SnapshotBuild ShownDocument::build_with(const std::function<Json()>& settings) const
{
    const auto parties = this->parties();
    const sales::FormSource source(form(), parties, settings);
    return sales::SnapshotService(source).build_snapshot_from_ui(document_.form().current_doc_type);
}

void ShownDocument::show_in_master_data(sales::PartyForms parties)
{
    auto* tab = app_.neighbour<PartyAccess>();
    if (!tab)
        return;
    const auto& shown = tab->party_forms();
    // The document's own tax status must not look like an edit of the same company. If the
    // document says true and the tab false, the tab keeps false, in the form and in both sets of
    // values it is compared with. Another company is handed over unchanged.
    if (record().small_business && means_the_same(company_key(parties), company_key(shown))) {
        parties.company.small_business = shown.company.small_business;
        for (auto known :
            {&sales::FilledForm<parties::Company>::database, &sales::FilledForm<parties::Company>::presets})
            (parties.filled_company.*known).small_business = (shown.filled_company.*known).small_business;
    }
    tab->set_party_forms(parties);
}

void ShownDocument::set_parties(const sales::PartyForms& parties, ChangedBy by)
{
    if (by == ChangedBy::user && document_.is_issued())
        return;
    document_.name_parties(parties);
    // Filling the tab reports back through `parties_changed`, which overwrites `last_parties_`.
    // Putting the old value back lets the call below compare with the parties from before, and
    // with the right `by`; otherwise it would find no difference and the buyer reference and
    // account would not follow.
    const auto before = last_parties_;
    show_in_master_data(parties); // which tells of it as of the program's own change
    last_parties_ = before;
    parties_changed(by);
}

void ShownDocument::parties_changed(ChangedBy by)
{
    if (by == ChangedBy::user && document_.is_issued())
        return;
    const auto now = chosen_parties();
    const auto before = std::exchange(last_parties_, now);
    // Read before `mark_dirty` and `change_form`, both of which reset `is_only_party_typed_` and
    // would make every change look like more than a party.
    const bool was_changed = has_more_than_party();
    if (by == ChangedBy::user && has_active_document()) {
        sales::update_buyer_reference(record(), before.buyer, now.buyer);
        sales::update_account(record(), before, now);
        if (now.buyer.name != before.buyer.name) // whom the field could not name has been entered
            record().unknown_customer.clear();
        if (now.company.name != before.company.name)
            record().unknown_company.clear();
        // A document with a tax status of its own is left out: the company of today has no say in
        // its rates.
        if (before.company.small_business && !now.company.small_business && !record().small_business)
            change_form([](sales::EditorForm& form) { sales::change_tax_status(form, true, false); });
        // The keys tell a corrected address from another customer. The same customer moved to
        // another country changes the document here; another customer is dealt with in
        // `change_customer`.
        if (before.buyer.country_code != now.buyer.country_code
            && means_the_same(customer_key(before), customer_key(now))) // else he is to be chosen
            change_form([&](sales::EditorForm&) { document_.change_country(before, now); });
    }
    if (by == ChangedBy::user)
        mark_dirty();
    // The second case is a change by the program while the party is all that is unsaved: storing a
    // typed customer in the other tab can thus clear the unsaved mark. With a position typed as
    // well, `was_changed` is true and the mark stays.
    if (by == ChangedBy::user || (state().dirty && !was_changed)) // who was typed may be saved by now
        forget_choice(was_changed);
    refresh_.start();
    notice_.start();
}

bool ShownDocument::has_more_than_party() const
{
    return state().dirty && !is_only_party_typed_;
}

// Who was chosen, and not typed, is in the lists: a new document has nothing to save by that, and a stored
// one only when it says something else than before. Whatever else was typed has still to be saved.
void ShownDocument::forget_choice(bool was_changed)
{
    // Set anew because the steps before have passed through `mark_dirty`, which clears it. The
    // document counts as unchanged when nothing else was typed, both parties match their saved
    // entries, and it was never stored or equals its stored version.
    is_only_party_typed_ = !was_changed;
    const auto now = chosen_parties();
    if (!was_changed && now.filled_buyer.is_saved(now.buyer) && now.filled_company.is_saved(now.company)
        && (record().last_saved_snapshot_id.empty() || is_as_stored()))
        document_.mark_unchanged();
}

bool ShownDocument::is_as_stored()
{
    try {
        const auto repository = app_.repositories().sales_repo();
        const auto now = build_without_database();
        // Whatever prevents the comparison counts as different, so the document stays unsaved
        // rather than losing its mark by mistake.
        if (!repository || !now.ok())
            return false;
        const auto& version = record().last_saved_snapshot_id;
        if (text_at(stored_, "meta.snapshot_id") != version) // a share may be slow: each version is read once
            stored_ = repository->load_document(record().current_doc_type, version).value_or(Json());
        return sales::same_contents(stored_, sales::normalized(now.snapshot));
    } catch (const std::exception&) { // the share is gone
        return false;
    }
}

void ShownDocument::change_form(const std::function<void(sales::EditorForm&)>& change, ChangedBy by)
{
    // First, so that `change` works on the positions as typed and the page does not show older
    // ones over its result.
    page_->take_positions();
    const auto variant = record().invoice_variant;
    change(record());
    if (by == ChangedBy::user) {
        // A change by the program is shown but leaves the document as saved as it was. The variant
        // is compared after `change`, since following the named invoice is needed only when it
        // became another one.
        mark_dirty();
        if (record().invoice_variant != variant) // chosen in the e-invoice form, or by a preset
            named_invoice_changed();
    }
    show_change();
}

void ShownDocument::replace_form(sales::EditorForm form)
{
    record() = std::move(form);
    document_.take_terms();
    // The text kept for the other side belonged to the replaced form and would otherwise come back
    // at the next change between invoice and credit note.
    other_payment_text_.clear();
    mark_dirty();
    show_anew();
}

void ShownDocument::mark_dirty()
{
    // `mark_changed` comes after this test, so the warning appears on the step from unchanged to
    // changed and not again with each further letter.
    if (document_.is_issued() && !state().dirty) // told at the first letter, not after an hour
        app_.notify(to_qt("Das Dokument hat den Status „" + sales::get_status_label(record().status)
                        + "“: Änderungen werden nicht gespeichert."),
            Notice::warning);
    document_.mark_changed();
    is_only_party_typed_ = false;
    if (!has_active_document())
        return;
    refresh_.start();
    notice_.start();
}

void ShownDocument::show_anew()
{
    is_only_party_typed_ = false;
    // Set before fitting, so that `fit_default_texts` sees the same place before and after: a form
    // just opened does not have its payment text swapped as if its type had changed.
    text_place_ = pdf::text_place(record());
    fit_default_texts();
    show_change();
}

// They say on the screen what they say on paper.
bool ShownDocument::fit_default_texts()
{
    // When the document turns from asking for money to giving it, the payment text trades places
    // with the one kept aside. An invoice text T gives way to the other text, and turning back
    // brings T again, with what the user wrote in it. The swap comes before the fitting, which
    // then works on the text of the right side.
    const auto before = std::exchange(text_place_, pdf::text_place(record()));
    const bool changes_sides = before.gives_money() != text_place_.gives_money();
    return document_.adjust_texts([&](sales::EditorForm& form) {
        if (changes_sides)
            std::swap(form.text_payment, other_payment_text_);
        return default_texts_.fit(form, before, text_or(form.language, current_doc_texts()->language()))
            || changes_sides;
    });
}

void ShownDocument::show_change()
{
    notice_.start();
    page_->show_record();
    app_.refresh_document_status();
}

void ShownDocument::change_doc_type(const std::string& doc_type)
{
    if (doc_type == record().current_doc_type)
        return;
    page_->take_positions();
    // Remembered because `change_type` may lead from an issued document to a draft or back.
    // Towards a draft, the values of today are taken; towards an issued one, its own parties are
    // shown. That is done as the program's change, since `set_parties` ignores the user's on an
    // issued document.
    const bool was_issued = document_.is_issued();
    document_.change_type(doc_type, chosen_parties(), *current_doc_texts(), default_choices(app_).any());
    if (was_issued)
        take_present_day();
    else if (document_.is_issued())
        set_parties(document_.parties(), ChangedBy::program);
    named_invoice_changed(); // a saved confirmation may become a correction again
    refresh_.start(); // its tax status may be another one
    show_anew();
    refresh_lists();
    // Last, since it may open a newer version in place of everything set up above.
    follow_stored_version(); // changed back, it may have been issued meanwhile
}

// For a draft made of an issued document, which keeps the dates, addresses and account of its own day.
void ShownDocument::take_present_day()
{
    auto& form = record();
    const auto choices = default_choices(app_);
    // An empty form made today lends the values that belong to the document itself; the rest of
    // the draft stays.
    const auto today = sales::new_form(form.current_doc_type, choices.payment, choices.due_days);
    sales::take_values(form, sales::Owner::document, today);
    // Days agreed in the terms win over the preset: terms of 14 days net and a preset of 30 give
    // 14.
    const auto agreed = sales::net_days(form.payment_terms_text); // by the offer that becomes an invoice
    sales::date_anew(form, choices.payment, agreed.value_or(choices.due_days));
    document_.count_dates();
    auto parties = document_.parties();
    // Copied before the present parties replace it, so that the message at the end can compare the
    // old address with the new one.
    const auto buyer = parties.buyer;
    sales::take_present_parties(app_.repositories().repo().get(), form, parties);
    set_parties(parties, ChangedBy::program);
    tell_replaced_address(app_, buyer, parties.buyer);
}

void ShownDocument::load_default_texts()
{
    change_form([&](sales::EditorForm&) { document_.load_default_texts(*current_doc_texts()); });
}

void ShownDocument::change_customer(const sales::PartyForms& before, const Kept& kept)
{
    // What stays was never the former one's: it does not come back with him.
    const auto payments
        = kept.payments ? std::exchange(record().prepay_rows, {}) : std::vector<sales::PrepaymentRow>();
    // Copied after the payments were taken out and before the change, which may clear the links to
    // the order. Were the payments still in the record, the document would keep them with the
    // former customer.
    const auto former = form();
    const auto files = kept.files ? sales::Files::stay : sales::Files::go;
    // Asked before the first `change_form`, which marks the document as more than a chosen party.
    // `forget_choice` at the end needs the answer from before.
    const bool was_changed = has_more_than_party();
    change_form([&](sales::EditorForm&) { document_.change_customer(before, parties(), files); });
    named_invoice_changed(); // it was the former customer's
    if (kept.payments)
        change_form([&](sales::EditorForm& form) { form.prepay_rows = payments; });
    // Applies when the document was made from an order or offer. If that is kept, the links are
    // written back from the copy; if not, an empty form supplies them and so clears them.
    if (!text_or(former.source_oc, former.source_offer).empty())
        change_form([&, from = kept.order ? former : sales::EditorForm()](sales::EditorForm& form) {
            form.workflow_link_context = from.workflow_link_context;
            for (const auto member : {&sales::EditorForm::doc_thread_id, &sales::EditorForm::source_oc,
                     &sales::EditorForm::source_offer})
                form.*member = from.*member;
        });
    forget_choice(was_changed);
}

void ShownDocument::change_company(sales::PartyForms before)
{
    // A company may have been renamed since the document was made. If A is called B today and B is
    // chosen, the former name becomes B as well, and the document sees the same company instead of
    // a change.
    const auto former = sales::present_company(app_.repositories().repo().get(), before);
    if (former && former->form.name == parties().company.name) // the same one, whatever it was called then
        before.company.name = former->form.name;
    const bool was_changed = has_more_than_party();
    change_form([&](sales::EditorForm&) { document_.change_company(with_tax_status(before), parties()); });
    forget_choice(was_changed);
}

void ShownDocument::named_invoice_changed()
{
    const auto repository = app_.repositories().sales_repo();
    page_->take_positions();
    // Nothing is marked as changed unless following the named invoice has altered the document, so
    // calling this once too often does no harm to the saved state.
    if (!repository || !can_edit() || !document_.follow_named_invoice(*repository, chosen_parties().company))
        return;
    mark_dirty();
    show_change();
}

// It was meant for the document that was open.
void ShownDocument::forget_typing()
{
    take_refusals(*window_.window());
    other_payment_text_.clear();
}

// For another document: its buyer and seller are shown already. Nothing of the one before stays, its buyer
// and the seller as he was then included.
sales::EditorForm ShownDocument::empty_form(const std::string& doc_type, bool with_defaults)
{
    // Read first: without its database the open document stays whole.
    const auto choices = with_defaults ? default_choices(app_) : DefaultChoices();
    // Set before the default texts are loaded, because they follow this language.
    app_.set_pdf_language(to_qt(SettingsStore(get_config_path()).get(settings::PDF_LANGUAGE)));
    forget_typing();
    document_.forget_stored_version();
    auto form = sales::new_form(doc_type, choices.payment, choices.due_days);
    if (choices.any())
        sales::load_default_texts(form, *current_doc_texts(), sales::Texts::fill_empty);
    auto parties = this->parties();
    // The buyer is emptied and the seller kept. It is done as the program's change, which also
    // gets through when the document open until now is an issued one.
    fill_customer(parties, {});
    set_parties(parties, ChangedBy::program);
    if (auto* tab = app_.neighbour<PartyAccess>())
        tab->show_own_forms();
    if (with_defaults) {
        // Read again, since `show_own_forms` may have put other values of the company in the tab.
        const auto company = this->parties().company;
        form.logo_path = company.logo_path;
        sales::sync_payment_from_company(form, company);
    }
    return form;
}

void ShownDocument::begin(const std::string& doc_type)
{
    // The empty form is finished before `begin` runs; if reading the presets throws, the open
    // document has not been touched.
    document_.begin(empty_form(doc_type, true));
    refresh_lists();
    show_anew();
    page_->focus_first_field();
}

void ShownDocument::close()
{
    document_.close(empty_form(record().current_doc_type, false));
    refresh_lists();
    show_anew();
}

void ShownDocument::show(sales::EditorForm form, const sales::PartyForms& parties)
{
    // Compared before `form` is moved away and the record replaced; afterwards both would be of
    // the same type.
    const bool other_presets = form.current_doc_type != record().current_doc_type;
    forget_typing();
    document_.open(std::move(form), app_.repositories().sales_repo().get());
    set_parties(parties, ChangedBy::program);
    show_anew();
    if (other_presets)
        refresh_lists();
}

bool ShownDocument::open_snapshot(const Json& snapshot)
{
    // Loading works on a separate form, so a snapshot that cannot be read leaves the open document
    // and the language as they are.
    auto loaded = sales::load_form(snapshot, form(), parties());
    if (!loaded.ok()) {
        notify_error("Fehler", to_qt(loaded.error), &window_);
        return false;
    }
    app_.set_pdf_language(to_qt(pdf::written_language(snapshot))); // first: the usual texts follow it
    if (!loaded.has_texts)
        sales::load_default_texts(loaded.form, *current_doc_texts(), sales::Texts::fill_empty);
    show(std::move(loaded.form), loaded.parties);
    return true;
}

bool ShownDocument::open_copy(const Json& snapshot)
{
    if (!open_snapshot(snapshot))
        return false;
    // Without its stored version the copy no longer counts as the document it was read from. It is
    // shown anew because `open_snapshot` has already shown it as stored.
    document_.forget_stored_version();
    show_anew();
    return true;
}

void ShownDocument::set_saved(
    const sales::SnapshotSaveReceipt& receipt, const sales::SalesRepository& repository)
{
    // Before `set_saved`: if the save issues the document, `chosen_parties` stops asking the tab
    // and relies on what the document itself holds.
    document_.name_parties(parties());
    document_.set_saved(receipt, repository);
    show_anew();
}

void ShownDocument::follow_stored_version()
{
    const auto repository = app_.repositories().sales_repo();
    if (!repository)
        return;
    page_->take_positions();
    // Remembered because `follow` can change the id without returning a version. A newer version
    // is opened whole; a changed id alone needs just a new display; otherwise the page is left
    // alone.
    const auto id = record().current_doc_id;
    if (const auto newer = document_.follow(*repository))
        open_snapshot(*newer);
    else if (record().current_doc_id != id) // it has still to be saved there
        show_anew();
}

}
