#include "ui/editor/document_editor.h"

#include "foundation/settings/doc_texts.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/form/form_export.h"
#include "sales/form/form_load.h"
#include "sales/form/form_presets.h"
#include "sales/form/form_rules.h"
#include "sales/form/form_texts.h"
#include "sales/form/present_parties.h"
#include "sales/steps/edited_document.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/unsaved_work.h"
#include "ui/editor/autosave.h"
#include "ui/editor/document_settings.h"
#include "ui/editor/editor_view.h"
#include "ui/editor/load.h"
#include "ui/editor/output.h"
#include "ui/editor/party_sync.h"
#include "ui/editor/recovered.h"
#include "ui/editor/save.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QApplication>
#include <QBoxLayout>
#include <QTimer>

namespace orvedo::ui {

struct DocumentEditor::Parts {
    Parts(AppContext& context, DocumentEditor& editor)
        : app(context), binding([&editor] { editor.mark_dirty(); }), autosave(editor)
    {
    }

    PartyAccess* party_tab() const { return app.neighbour<PartyAccess>(); }

    AppContext& app;
    sales::EditedDocument document;
    sales::EditorForm& form = document.form();
    sales::BuyerForm buyer; // the last one, whose reference goes with him
    FormBinding binding;
    EditorView* view = nullptr;
    QTimer refresh; // once for all that a key press changes
    QTimer notice; // the same for the other views of the document
    Autosave autosave;
    bool has_started = false;
    bool is_logged_in = false;
};

DocumentEditor::DocumentEditor(AppContext& app, QWidget* parent)
    : QWidget(parent), parts_(std::make_unique<Parts>(app, *this))
{
    setObjectName("document_editor");
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    parts_->view = new EditorView({*this, parts_->form, parts_->binding});
    column->addWidget(parts_->view);
    parts_->refresh.setSingleShot(true);
    connect(&parts_->refresh, &QTimer::timeout, this, guarded("editor.refresh", [this] {
        if (can_edit() && parties().company.small_business)
            parts_->view->take_tax_away();
        parts_->view->refresh();
        parts_->app.refresh_document_status();
    }));
    parts_->notice.setSingleShot(true);
    connect(&parts_->notice, &QTimer::timeout, this, guarded("editor.notice", [this] {
        parts_->autosave.document_changed();
        for (auto* view : parts_->app.neighbours<OpenDocumentConsumer>())
            view->on_open_document_changed();
    }));
    refresh_lists();
    parts_->view->show_record();
}

DocumentEditor::~DocumentEditor()
{
    delete parts_->view; // its fields are bound to the record
}

AppContext& DocumentEditor::app() const
{
    return parts_->app;
}

const sales::EditorForm& DocumentEditor::form() const
{
    parts_->view->take_positions();
    return parts_->form;
}

const sales::EditorState& DocumentEditor::state() const
{
    return parts_->document.state();
}

sales::PartyForms DocumentEditor::parties() const
{
    const auto* tab = parts_->document.is_issued() ? nullptr : parts_->party_tab();
    return tab ? tab->party_forms() : parts_->document.parties();
}

sales::SnapshotBuild DocumentEditor::build_document() const
{
    if (const auto problems = fields_to_mend(*this); !problems.empty())
        return {{}, problems.front().message};
    return build_with([this] { return document_settings(parts_->app); });
}

sales::SnapshotBuild DocumentEditor::build_without_database() const
{
    return build_with([] { return Json::object(); });
}

sales::SnapshotBuild DocumentEditor::build_with(const std::function<Json()>& settings) const
{
    const auto parties = this->parties();
    const sales::FormSource source(form(), parties, settings);
    return sales::SnapshotService(source).build_snapshot_from_ui(parts_->form.current_doc_type);
}

void DocumentEditor::set_parties(const sales::PartyForms& parties, ChangedBy by)
{
    if (by == ChangedBy::user && parts_->document.is_issued())
        return;
    parts_->document.name_parties(parties);
    if (auto* tab = parts_->party_tab())
        tab->set_party_forms(parties);
    on_parties_changed(by);
}

void DocumentEditor::change_form(const std::function<void(sales::EditorForm&)>& change, ChangedBy by)
{
    parts_->view->take_positions();
    change(parts_->form);
    if (by == ChangedBy::user)
        mark_dirty();
    parts_->notice.start();
    parts_->view->show_record();
    parts_->app.refresh_document_status();
}

void DocumentEditor::mark_dirty()
{
    parts_->document.mark_changed();
    if (!has_active_document())
        return;
    parts_->refresh.start();
    parts_->notice.start();
}

void DocumentEditor::finish_typing()
{
    auto* field = QApplication::focusWidget();
    if (!field || !isAncestorOf(field))
        return;
    field->clearFocus();
    field->setFocus();
}

void DocumentEditor::show_anew()
{
    parts_->notice.start();
    parts_->view->show_record();
    parts_->app.refresh_document_status();
}

void DocumentEditor::change_doc_type(const QString& doc_type)
{
    const auto type = from_qt(doc_type);
    if (type == parts_->form.current_doc_type)
        return;
    parts_->document.forget_stored_version(); // that one has the former type
    change_form([&](sales::EditorForm& form) {
        form.current_doc_type = type;
        if (!form.edit_mode)
            form.doc_number.clear();
        form.status = sales::validate_status(type, form.status);
        sales::apply_text_policy(form, *current_doc_texts(), default_choices(parts_->app).any());
    });
    refresh_lists();
}

void DocumentEditor::show_document(sales::EditorForm form, const sales::PartyForms& parties)
{
    const bool other_presets = form.current_doc_type != parts_->form.current_doc_type;
    parts_->view->forget_typed_customer();
    parts_->document.open(std::move(form), parts_->app.repositories().sales_repo().get());
    set_parties(parties, ChangedBy::program);
    show_anew();
    if (other_presets)
        refresh_lists();
}

void DocumentEditor::set_saved(
    const sales::SnapshotSaveReceipt& receipt, const sales::SalesRepository& repository)
{
    parts_->document.name_parties(parties());
    parts_->document.set_saved(receipt, repository);
    show_anew();
}

void DocumentEditor::keep_until_saved(const std::filesystem::path& copy)
{
    parts_->document.keep_until_saved(copy);
}

// Nothing of the document before stays, its buyer and the seller as he was then included.
sales::EditorForm DocumentEditor::empty_form(const std::string& doc_type, bool with_defaults)
{
    parts_->view->forget_typed_customer();
    parts_->document.forget_stored_version();
    const auto choices = with_defaults ? default_choices(parts_->app) : DefaultChoices();
    auto form = sales::new_form(doc_type, choices.payment, choices.due_days);
    if (choices.any())
        sales::load_default_texts(form, *current_doc_texts(), sales::Texts::fill_empty);
    auto parties = this->parties();
    fill_customer(parties, {});
    set_parties(parties, ChangedBy::program);
    if (auto* tab = parts_->party_tab())
        tab->reload_company();
    if (with_defaults) {
        const auto company = this->parties().company;
        form.logo_path = company.logo_path;
        sales::sync_payment_from_company(form, company);
    }
    return form;
}

void DocumentEditor::new_document(const QString& doc_type)
{
    parts_->document.begin(empty_form(from_qt(doc_type), true));
    refresh_lists();
    show_anew();
    parts_->view->focus_first_field();
}

bool DocumentEditor::start_new_document(bool confirm_discard)
{
    if (confirm_discard && !parts_->app.confirm_discard_if_needed("Neues Dokument"))
        return false;
    new_document(current_doc_type());
    return true;
}

bool DocumentEditor::close_open_document()
{
    if (!has_active_document())
        return true;
    if (!confirm_leaving_tabs(parts_->app, "Dokument schließen"))
        return false;
    if (has_unsaved_changes()) {
        const auto answer = ask_to_save("Dokument schließen", "Es gibt ungespeicherte Änderungen.", this);
        if (answer == Answer::cancel)
            return false;
        if (answer == Answer::yes)
            save_document();
        if (answer == Answer::yes && has_unsaved_changes())
            return false;
    }
    parts_->document.close(empty_form(parts_->form.current_doc_type, false));
    refresh_lists();
    show_anew();
    parts_->app.notify("Dokument geschlossen.", Notice::info);
    return true;
}

void DocumentEditor::refresh_lists()
{
    parts_->view->refresh_lists();
}

bool DocumentEditor::has_active_document() const
{
    return state().active;
}

bool DocumentEditor::has_unsaved_changes() const
{
    return sales::has_meaningful_unsaved_state(form(), parties(), state());
}

QString DocumentEditor::current_doc_type() const
{
    return to_qt(parts_->form.current_doc_type);
}

QString DocumentEditor::current_doc_id() const
{
    return to_qt(parts_->form.current_doc_id);
}

QString DocumentEditor::current_doc_number() const
{
    return to_qt(parts_->form.doc_number);
}

bool DocumentEditor::open_snapshot(const Json& snapshot)
{
    auto loaded = sales::load_form(snapshot, form(), parties());
    if (!loaded.ok()) {
        notify_error("Fehler", to_qt(loaded.error), this);
        return false;
    }
    if (!loaded.has_texts)
        sales::load_default_texts(loaded.form, *current_doc_texts(), sales::Texts::fill_empty);
    show_document(std::move(loaded.form), loaded.parties);
    return true;
}

bool DocumentEditor::open_draft(const Json& snapshot)
{
    return show_draft(*this, snapshot);
}

// What is not stored anywhere must be saved, whatever the snapshot was made from.
bool DocumentEditor::open_copy(const Json& snapshot)
{
    if (!open_snapshot(snapshot))
        return false;
    parts_->document.forget_stored_version();
    show_anew();
    return true;
}

bool DocumentEditor::choose_customer(const QString& customer_number)
{
    return select_customer_by_number(*this, from_qt(customer_number));
}

bool DocumentEditor::can_edit() const
{
    return parts_->document.can_edit();
}

bool DocumentEditor::save()
{
    return save_open_document(*this);
}

void DocumentEditor::save_document()
{
    save_open_document(*this);
}

void DocumentEditor::generate_pdf()
{
    create_pdf(*this);
}

void DocumentEditor::close_document()
{
    close_open_document();
}

void DocumentEditor::add_position()
{
    if (can_edit())
        parts_->view->add_position();
}

void DocumentEditor::reload_default_texts()
{
    if (can_edit())
        change_form([](sales::EditorForm& form) {
            sales::load_default_texts(form, *current_doc_texts(), sales::Texts::replace);
        });
}

bool DocumentEditor::keep_for_next_start()
{
    try {
        parts_->view->take_positions();
        parts_->autosave.leave_behind();
        return true;
    } catch (const std::exception& error) {
        notify_error("Nicht aufgehoben",
            QString("Ihre Eingaben konnten auf diesem PC nicht aufgehoben werden:\n\n") + error.what(), this);
        return false;
    }
}

QString DocumentEditor::last_save_dir() const
{
    return to_qt(parts_->form.save_path);
}

void DocumentEditor::on_started()
{
    parts_->autosave.offer();
    offer_recovered_documents(*this);
    parts_->has_started = true;
}

// Whoever logs in again goes on with what could not be saved before.
void DocumentEditor::on_team_changed()
{
    const bool logged_in = parts_->app.multi_user_state()->auth.logged_in();
    const bool was_logged_in = std::exchange(parts_->is_logged_in, logged_in);
    if (parts_->has_started && logged_in && !was_logged_in)
        QTimer::singleShot(
            0, this, guarded("editor.recovered", [this] { offer_recovered_documents(*this); }));
}

void DocumentEditor::on_runtime_repo_rebind()
{
    refresh_lists();
    on_documents_changed();
}

// Another tab may have stored the open document, with a new status for instance.
void DocumentEditor::on_documents_changed()
{
    const auto repository = parts_->app.repositories().sales_repo();
    if (!repository)
        return;
    parts_->view->take_positions();
    const auto id = parts_->form.current_doc_id;
    if (const auto newer = parts_->document.follow(*repository))
        open_snapshot(*newer);
    else if (parts_->form.current_doc_id != id) // it has still to be saved there
        show_anew();
}

// The buyer's data may be typed on another tab: the reference that came from them follows.
void DocumentEditor::on_parties_changed(ChangedBy by)
{
    if (by == ChangedBy::user && parts_->document.is_issued())
        return;
    const auto buyer = parties().buyer;
    const auto before = std::exchange(parts_->buyer, buyer);
    if (by == ChangedBy::user && has_active_document())
        sales::update_buyer_reference(parts_->form, before, buyer);
    if (by == ChangedBy::user)
        mark_dirty();
    parts_->refresh.start();
    parts_->notice.start();
}

void DocumentEditor::on_customer_chosen(const sales::PartyForms& before)
{
    if (can_edit())
        change_form([&](sales::EditorForm& form) { change_customer(form, before, parties()); });
}

void DocumentEditor::on_company_chosen(const sales::PartyForms& before)
{
    if (can_edit())
        change_form([&](sales::EditorForm& form) { change_company(form, before, parties()); });
}

void DocumentEditor::on_company_logo_changed()
{
    if (can_edit())
        change_form([logo = parties().company.logo_path](sales::EditorForm& form) { form.logo_path = logo; });
}

void DocumentEditor::on_party_lists_changed()
{
    refresh_lists();
}

bool DocumentEditor::may_replace_buyer(const parties::PartyKey& customer) const
{
    if (!has_active_document() || parts_->app.current_tab() != "Kontakte")
        return true;
    const auto own = customer_key(parties());
    return own.empty() || means_the_same(own, customer);
}

bool DocumentEditor::is_saved() const
{
    parts_->view->take_positions();
    return parts_->document.is_saved();
}

}
