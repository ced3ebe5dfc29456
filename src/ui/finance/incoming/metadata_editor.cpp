/*
 * Edits the recorded data of one received document through a form that works on a copy. The
 * constructor derives a ReceiptInput from the document, build_fields binds one widget to each of
 * its texts, and the binding then shows them. Nothing gathers the fields before saving or closing,
 * so input_ has to be kept current by the binding. Both ways out compare or pass on the same pair,
 * document_ as it was and input_ as it is now: save() hands it to the finance layer, reject() uses
 * it to see whether a question is due.
 */
#include "ui/finance/incoming/metadata_editor.h"

#include "einvoice/incoming/incoming_documents.h"
#include "foundation/json_access.h"
#include "ui/contracts/store_for_writing.h"
#include "ui/finance/incoming/receipt_rows.h"
#include "ui/widgets/dialogs/amount_field.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/date_field.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QPlainTextEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

constexpr int WIDTH = 640;
constexpr int NOTE_HEIGHT = 120;
// Added to the top left corner of the parent's window: with that window at (100, 50) the editor
// opens at (136, 142).
const QPoint FROM_WINDOW_CORNER(36, 92);

QLineEdit* make_amount()
{
    auto* field = new AmountField;
    field->setAlignment(Qt::AlignRight);
    return field;
}

}

// parent must not be null, since its window sets the position. The document is copied because the
// window is not modal and may outlive the caller's row.
MetadataEditor::MetadataEditor(
    AppContext& app, const Json& document, const std::string& file_name, QWidget* parent)
    : QDialog(parent), app_(app), document_(document), input_(finance::receipt_input(document)),
      binding_([] {})
{
    setObjectName("metadata_editor");
    // Requires creation with new, and a pointer kept elsewhere dangles once the window has closed.
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle(to_qt("Metadaten bearbeiten - " + shorten_middle(file_name, 54)));

    auto* hint = make_label("Hinweis: Es werden nur gültige Datumswerte (YYYY-MM-DD) und numerische Beträge "
                            "gespeichert. Leere Felder bleiben leer.",
        TextRole::caption);
    hint->setWordWrap(true);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, GAP_CARD, GAP_PAGE, GAP_CARD);
    column->setSpacing(GAP);
    column->addWidget(make_label(
        to_qt("Beleg: " + shorten_middle(file_name, 72) + " | ID: " + shorten_middle(document_id(), 18)),
        TextRole::section_title));
    column->addWidget(build_fields());
    column->addWidget(hint);
    column->addStretch();
    column->addLayout(build_buttons());
    binding_.show_record();
    // Comes after the layout is filled, because the height is taken from what the fields and
    // labels need.
    resize(WIDTH, sizeHint().height());
    move(parent->window()->pos() + FROM_WINDOW_CORNER);
}

// The names given here are also the keys of save errors: save() looks up the widget called
// error->field. If a name changes on one side, the message still appears but no field is marked.
QWidget* MetadataEditor::build_fields()
{
    auto* fields = new FormColumn;
    // field is generic so that line edits and the multi-line note share one path. value refers to
    // a member of input_, not to a copy, which is how typed text gets there.
    const auto add = [&](const char* name, const char* caption, auto* field, std::string& value) {
        binding_.bind(named(field, name), value);
        fields->add(caption, field);
    };
    add("vendor_name_raw", "Lieferant (roh)", new QLineEdit, input_.vendor_name_raw);
    add("vendor_number", "Lieferantennummer", new QLineEdit, input_.vendor_number);
    add("invoice_number", "Belegnummer", new QLineEdit, input_.invoice_number);
    add("invoice_date", "Rechnungsdatum (YYYY-MM-DD)",
        static_cast<QLineEdit*>(new DateField("Rechnungsdatum")), input_.invoice_date);
    add("due_date", "Fälligkeitsdatum (YYYY-MM-DD)",
        static_cast<QLineEdit*>(new DateField("Fälligkeitsdatum")), input_.due_date);
    add("amount_gross", "Bruttobetrag", make_amount(), input_.amount_gross);
    add("amount_payable", "Fälliger Betrag", make_amount(), input_.amount_payable);
    add("currency", "Währung (ISO, z.B. EUR)", new QLineEdit, input_.currency);
    auto* note = new QPlainTextEdit;
    note->setFixedHeight(NOTE_HEIGHT);
    // Tab moves on to the next widget instead of putting a tab character into the note.
    note->setTabChangesFocus(true);
    add("note", "Notiz", note, input_.note);
    return fields;
}

QLayout* MetadataEditor::build_buttons()
{
    auto* save_button = make_button("save", "Speichern", Tone::normal, Emphasis::filled, Place::dialog);
    auto* close_button = make_button("close", "Schließen", Tone::quiet, Emphasis::soft, Place::dialog);
    connect(save_button, &QPushButton::clicked, this, guarded("metadata.save", [this] { save(); }));
    // close() ends in reject(), as QDialog turns a close event into one, so this button asks about
    // unsaved changes just as Escape does.
    connect(close_button, &QPushButton::clicked, this, &QDialog::close);
    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(GAP);
    buttons->addStretch();
    for (auto* button : {save_button, close_button}) {
        button->setMinimumWidth(110);
        buttons->addWidget(button);
    }
    return buttons;
}

std::string MetadataEditor::document_id() const
{
    return text_at(document_, "id");
}

void MetadataEditor::reject()
{
    // Without the call to the base class the dialog stays open with its input. Unchanged input
    // skips the question.
    if (!finance::is_changed(document_, input_)
        || notify_confirm("Schließen", "Änderungen verwerfen?", this, {.loses_data = true}))
        QDialog::reject();
}

void MetadataEditor::save()
{
    const auto store = store_for_writing(app_, "Metadaten speichern", this);
    if (!store)
        return;
    // Kept as a local copy for the calls after the write.
    const auto id = document_id();
    std::string sent_before;
    try {
        const einvoice::IncomingDocuments documents(*store);
        // Looked up before the write, so that the warning about a second copy appears when this
        // save brings the match about. A match that existed before stays quiet: found before and
        // after gives no notice, empty before and found after gives one.
        const bool is_known = !documents.find_sent_before(id).empty();
        // Input that is refused comes back as an error value and leaves the window open for
        // correction; failures of the store arrive as exceptions below.
        if (const auto error = finance::save_receipt_input(*store, document_, input_)) {
            notify_warning(to_qt(error->title), to_qt(error->message), this);
            if (auto* field = findChild<QWidget*>(to_qt(error->field))) {
                set_invalid(field, true);
                field->setFocus();
            }
            return;
        }
        if (!is_known)
            sent_before = documents.find_sent_before(id);
    } catch (const std::exception& error) {
        notify_error(
            "Fehler", QString("Metadaten konnten nicht gespeichert werden:\n") + reason_of(error), this);
        return;
    }
    if (!sent_before.empty())
        notify_info("Schon vorhanden",
            to_qt("Mit dieser Nummer, diesem Datum und diesem Betrag gibt es schon:\n\n" + sent_before
                + "\n\nBitte nicht doppelt zahlen und buchen."),
            this);
    // accept() avoids the question in reject(). Deletion on close is deferred to the event loop,
    // so app_ can still be used in the next line.
    accept();
    app_.received_document_changed(id);
}

}
