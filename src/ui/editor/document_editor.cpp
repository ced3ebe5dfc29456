/*
 * Passes calls from other parts of the program on to the open document, and tells autosave and the
 * neighbours when it changes. Much of the work is done by functions that take document_; several
 * methods here only add the check whether it may be edited. Unsaved documents are offered at the
 * start and again after a later login.
 */
#include "ui/editor/document_editor.h"

#include "sales/parties/present_parties.h"
#include "ui/contracts/contacts_access.h"
#include "ui/editor/editor_view.h"
#include "ui/editor/load.h"
#include "ui/editor/output.h"
#include "ui/editor/party_sync.h"
#include "ui/editor/recovered.h"
#include "ui/editor/save.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>

namespace orvedo::ui {

DocumentEditor::DocumentEditor(AppContext& app, QWidget* parent)
    : QWidget(parent), document_(app, *this), binding_([this] { document_.mark_dirty(); }),
      autosave_(document_), view_(new EditorView({document_, document_.record(), binding_}))
{
    setObjectName("document_editor");
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(view_);
    // Set before show_on, so that a change raised from there on reaches autosave and the
    // neighbours.
    document_.on_changed = [this] {
        autosave_.document_changed();
        for (auto* view : document_.app().neighbours<OpenDocumentConsumer>())
            view->on_open_document_changed();
    };
    document_.show_on(*view_);
}

// Qt would delete the child view only in the base class's destructor, when document_ and binding_
// are already gone. Here both still live.
DocumentEditor::~DocumentEditor()
{
    delete view_; // its fields are bound to the record
}

void DocumentEditor::new_document(const QString& doc_type)
{
    document_.begin(from_qt(doc_type));
}

bool DocumentEditor::open_draft(const Json& snapshot)
{
    return show_draft(document_, snapshot);
}

bool DocumentEditor::choose_customer(const QString& customer_number)
{
    return select_customer_by_number(document_, from_qt(customer_number));
}

bool DocumentEditor::save()
{
    return save_open_document(document_);
}

void DocumentEditor::generate_pdf()
{
    create_pdf(document_);
}

void DocumentEditor::close_document()
{
    close_open_document(document_);
}

// Calls close() directly, where close_document goes through close_open_document. Without an active
// document nothing happens.
void DocumentEditor::drop_document()
{
    if (document_.has_active_document())
        document_.close();
}

void DocumentEditor::add_position()
{
    if (document_.can_edit())
        view_->add_position();
}

void DocumentEditor::reload_default_texts()
{
    if (document_.can_edit())
        document_.load_default_texts();
}

// Gives an empty text on success, else the reason. The exception ends here, so the caller has to
// look at the text.
std::string DocumentEditor::keep_for_next_start()
{
    try {
        autosave_.leave_behind();
        return {};
    } catch (const std::exception& error) {
        return from_qt(reason_of(error));
    }
}

void DocumentEditor::on_started()
{
    offer_unsaved();
    // Until this is set, on_team_changed only notes the login state and offers nothing.
    has_started_ = true;
}

void DocumentEditor::offer_unsaved()
{
    autosave_.offer();
    offer_recovered_documents(document_);
}

// Whoever logs in again goes on with what could not be saved before.
void DocumentEditor::on_team_changed()
{
    const bool logged_in = document_.app().multi_user_state()->auth.logged_in();
    // Noted at each team change, so that only the step from logged out to logged in counts. A
    // logout makes the next login count again.
    const bool was_logged_in = std::exchange(is_logged_in_, logged_in);
    // The offer waits until control is back in the event loop, and Qt drops it if the editor is
    // gone by then.
    if (has_started_ && logged_in && !was_logged_in)
        QTimer::singleShot(0, this, guarded("editor.recovered", [this] { offer_unsaved(); }));
}

void DocumentEditor::on_runtime_repo_rebind()
{
    document_.refresh_lists();
    document_.follow_stored_version();
}

void DocumentEditor::on_customer_chosen(const sales::PartyForms& before)
{
    follow_customer(document_, before);
}

void DocumentEditor::on_company_chosen(const sales::PartyForms& before)
{
    if (document_.can_edit())
        document_.change_company(before);
}

void DocumentEditor::on_company_logo_changed()
{
    if (document_.can_edit())
        document_.change_form([logo = document_.parties().company.logo_path](
                                  sales::EditorForm& form) { form.logo_path = logo; });
}

// Says no only when a document is open, the contacts are shown and the buyer is another, known
// customer. An empty key means that there is no buyer to lose.
bool DocumentEditor::may_replace_buyer(const parties::PartyKey& customer) const
{
    if (!document_.has_active_document() || !document_.app().is_neighbour_shown<ContactsAccess>())
        return true;
    const auto own = customer_key(document_.parties());
    return own.empty() || means_the_same(own, customer);
}

}
