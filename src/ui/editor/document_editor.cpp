#include "ui/editor/document_editor.h"

#include "foundation/doc_texts.h"
#include "foundation/text.h"
#include "sales/form_load.h"
#include "sales/form_presets.h"
#include "sales/form_rules.h"
#include "sales/form_texts.h"
#include "ui/editor/document_settings.h"
#include "ui/widgets/notifications.h"
#include "ui/widgets/qt_text.h"

namespace orvedo::ui {

struct DocumentEditor::Parts {
    explicit Parts(AppContext& context) : app(context) { }

    PartyAccess* party_tab() const { return app.neighbour<PartyAccess>("Stammdaten"); }

    AppContext& app;
    sales::EditorForm form;
    sales::EditorState state;
    sales::PartyForms own_parties; // as long as no tab "Stammdaten" keeps them
};

DocumentEditor::DocumentEditor(AppContext& app, QWidget* parent)
    : QWidget(parent), parts_(std::make_unique<Parts>(app))
{
    setObjectName("document_editor");
}

DocumentEditor::~DocumentEditor() = default;

AppContext& DocumentEditor::app() const
{
    return parts_->app;
}

const sales::EditorForm& DocumentEditor::form() const
{
    return parts_->form;
}

const sales::EditorState& DocumentEditor::state() const
{
    return parts_->state;
}

sales::PartyForms DocumentEditor::parties() const
{
    const auto* tab = parts_->party_tab();
    return tab ? tab->party_forms() : parts_->own_parties;
}

void DocumentEditor::set_parties(const sales::PartyForms& parties, ChangedBy by)
{
    if (auto* tab = parts_->party_tab())
        tab->set_party_forms(parties);
    else
        parts_->own_parties = parties;
    on_parties_changed(by);
}

void DocumentEditor::change_form(const std::function<void(sales::EditorForm&)>& change, ChangedBy by)
{
    change(parts_->form);
    if (by == ChangedBy::user)
        mark_dirty();
}

void DocumentEditor::mark_dirty()
{
    if (!parts_->state.active)
        return;
    parts_->state.dirty = true;
    parts_->app.refresh_document_status();
}

void DocumentEditor::show_document(sales::EditorForm form, const sales::PartyForms& parties)
{
    parts_->form = std::move(form);
    set_parties(parties, ChangedBy::program);
    parts_->state = {.active = true, .dirty = false};
    parts_->app.refresh_document_status();
}

void DocumentEditor::set_saved(
    const sales::SaveIdentity& identity, const std::string& thread_id, const std::string& status)
{
    auto& form = parts_->form;
    form.current_doc_id = identity.doc_id;
    form.last_saved_snapshot_id = identity.snapshot_id;
    form.last_saved_doc_number = trimmed(form.doc_number);
    form.doc_thread_id = thread_id;
    form.status = status;
    parts_->state = {.active = true, .dirty = false};
    parts_->app.refresh_document_status();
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
    parts_->state = {};
    return true;
}

void DocumentEditor::refresh_lists() { }

bool DocumentEditor::has_active_document() const
{
    return parts_->state.active;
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

void DocumentEditor::new_document(const QString& doc_type)
{
    const auto choices = default_choices(parts_->app);
    parts_->form = sales::new_form(from_qt(doc_type), choices.payment);
    parts_->state = {.active = true, .dirty = false};
}

bool DocumentEditor::open_snapshot(const Json& snapshot)
{
    const auto loaded = sales::load_form(snapshot, form(), parties());
    if (!loaded.ok()) {
        notify_error("Fehler", "Dokument konnte nicht geladen werden:\n" + to_qt(loaded.error), this);
        return false;
    }
    show_document(loaded.form, loaded.parties);
    return true;
}

void DocumentEditor::save_document() { }

void DocumentEditor::generate_pdf() { }

void DocumentEditor::close_document()
{
    close_open_document();
}

void DocumentEditor::add_position() { }

void DocumentEditor::reload_default_texts() { }

QString DocumentEditor::last_save_dir() const
{
    return to_qt(parts_->form.save_path);
}

void DocumentEditor::on_runtime_repo_rebind()
{
    refresh_lists();
}

void DocumentEditor::on_parties_changed(ChangedBy by)
{
    if (by == ChangedBy::user)
        mark_dirty();
}

void DocumentEditor::on_party_lists_changed() { }

bool DocumentEditor::may_replace_buyer(const std::string&) const
{
    return true;
}

Json DocumentEditor::export_document_data() const
{
    return sales::export_document_data(form(), parties());
}

Json DocumentEditor::export_allowances_charges() const
{
    return sales::export_allowances_charges(form(), parties());
}

Json DocumentEditor::export_masterdata() const
{
    return sales::export_masterdata(parties());
}

Json DocumentEditor::export_settings_to_dict() const
{
    return document_settings(parts_->app);
}

sales::SaveIdentity DocumentEditor::identity() const
{
    const auto& form = parts_->form;
    return {form.current_doc_id, form.last_saved_snapshot_id, form.current_doc_type};
}

bool DocumentEditor::is_saved() const
{
    return sales::is_saved_state(form(), state());
}

bool DocumentEditor::save(sales::SalesRepository&)
{
    return false;
}

}
