/*
 * Lets the user attach a picture to the open document, from the clipboard or from an image file.
 * Both ways end in take_over, which writes a PNG to a path made from the typed heading and then
 * enters that path in the form. The form holds the state: show_status reads it anew after each
 * import or removal and sets badge, texts and the remove button from it.
 */
#include "ui/editor/dialogs/spec_dialog.h"

#include "foundation/log.h"
#include "pdf/export/attachment_store.h"
#include "platform/file.h"
#include "ui/contracts/open_document.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QApplication>
#include <QBoxLayout>
#include <QBuffer>
#include <QClipboard>
#include <QFileDialog>
#include <QFileInfo>
#include <QImageReader>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

const Logger LOG("spec_dialog");

// Stands in wherever the heading is blank, and so also goes into the path of the stored picture.
const QString DEFAULT_TITLE = QStringLiteral("Excel-Spezifikation");

QPushButton* wide_button(const char* name, const QString& text)
{
    auto* button = make_button(name, text);
    button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    return button;
}

}

// Keeps a reference to the document, which must outlive the dialog. Badge, status and file name
// start out blank; show_status fills them at the end.
SpecDialog::SpecDialog(OpenDocument& document, QWidget* parent)
    : QDialog(parent), document_(document), badge_(named(new StatusChip, "badge")),
      title_(named(new QLineEdit, "spec_title")), status_(named(make_label({}), "status")),
      file_(named(make_label({}, TextRole::caption), "file")),
      remove_(make_button("remove_spec", "🗑️ Entfernen", Tone::danger, Emphasis::soft, Place::dialog))
{
    setObjectName("spec_dialog");
    setWindowTitle("Excel-Spezifikation verwalten");
    file_->setWordWrap(true);

    auto* head = new QHBoxLayout;
    head->addWidget(make_label("📊 Excel-Spezifikation", TextRole::card_title));
    head->addStretch();
    head->addWidget(badge_);

    auto* heading = new Card("✏️ Überschrift im PDF");
    // The heading is won back from the name of the stored file: "Preisliste.png" gives
    // "Preisliste". Without a stored picture the default is used.
    const auto stored = QFileInfo(to_qt(document.form().excel_spec_path)).completeBaseName();
    title_->setText(document.form().has_excel_spec && !stored.isEmpty() ? stored : DEFAULT_TITLE);
    title_->setPlaceholderText("z. B. Technische Zeichnung, Preisliste …");
    title_->setAccessibleName("Überschrift im PDF");
    heading->body()->addWidget(title_);

    auto* source = new Card("📥 Bild importieren");
    auto* clipboard = wide_button("from_clipboard", "📋 Aus Zwischenablage");
    auto* file = wide_button("from_file", "📁 Bilddatei wählen …");
    auto* sources = new QHBoxLayout;
    sources->setSpacing(GAP);
    sources->addWidget(clipboard, 1);
    sources->addWidget(file, 1);
    source->body()->addLayout(sources);

    auto* state = new Card("📋 Status");
    state->body()->addWidget(status_);
    state->body()->addWidget(file_);

    auto* close = make_button("close", "Schließen", Tone::quiet, Emphasis::soft, Place::dialog);
    auto* foot = new QHBoxLayout;
    foot->addWidget(remove_);
    foot->addStretch();
    foot->addWidget(close);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_CARD);
    column->addLayout(head);
    for (auto* card : {heading, source, state})
        column->addWidget(card);
    column->addStretch();
    column->addLayout(foot);
    setFixedSize(500, 440);

    connect(
        clipboard, &QPushButton::clicked, this, guarded("spec.clipboard", [this] { import_clipboard(); }));
    connect(file, &QPushButton::clicked, this, guarded("spec.file", [this] { import_file(); }));
    connect(remove_, &QPushButton::clicked, this, guarded("spec.remove", [this] { remove_spec(); }));
    connect(close, &QPushButton::clicked, this, &QDialog::accept);
    // Set once, when the dialog is built. The remove button also depends on the form and is
    // therefore set in show_status.
    for (auto* button : {clipboard, file})
        button->setEnabled(document.can_edit());
    show_status();
}

void SpecDialog::show_status()
{
    const auto& form = document_.form();
    // Takes both the flag and a path to count as active; a flag alone shows as not configured.
    const bool active = form.has_excel_spec && !form.excel_spec_path.empty();
    badge_->set(active ? "✅ Aktiv" : "⚪ Nicht konfiguriert", active ? Tone::success : Tone::quiet);
    status_->setText(active ? "✅ Spezifikation vorhanden — wird als letzte PDF-Seite eingebettet"
                            : "Noch keine Spezifikation hinterlegt");
    file_->setText(active ? "📎 " + QFileInfo(to_qt(form.excel_spec_path)).fileName() : QString());
    // Asks for the flag alone, so a flag left without a path can still be cleared.
    remove_->setEnabled(form.has_excel_spec && document_.can_edit());
}

void SpecDialog::import_clipboard()
{
    const auto image = QApplication::clipboard()->image();
    if (image.isNull())
        notify_warning("⚠️ Kein Bild",
            "Kein Bild in der Zwischenablage gefunden.\n\nBitte zuerst in Excel einen Bereich markieren\n"
            "und als Bild kopieren (Strg+C).",
            this);
    else
        take_over(image, {"aus Zwischenablage übernommen", "Clipboard-Import"});
}

void SpecDialog::import_file()
{
    const auto path = QFileDialog::getOpenFileName(
        this, "Spezifikations-Bild auswählen", {}, "Bilder (*.png *.jpg *.jpeg *.bmp);;Alle Dateien (*.*)");
    // An empty path means that the user cancelled, which needs no message.
    if (path.isEmpty())
        return;
    QImageReader reader(path);
    // Goes by the file's bytes and not by its ending, so a JPEG named "plan.png" is read all the
    // same.
    reader.setDecideFormatFromContent(true);
    // Applies the orientation noted in the file, so a photo taken upright does not end up on its
    // side.
    reader.setAutoTransform(true);
    const auto image = reader.read();
    if (image.isNull())
        notify_error("Fehler", "Bild-Import fehlgeschlagen:\n" + reader.errorString(), this);
    else
        take_over(image, {"importiert", "Bild-Import"});
}

// The file is written first and the form changed afterwards. When encoding or writing throws, the
// method returns before change_form, so the form never points to a picture that was not stored.
void SpecDialog::take_over(const QImage& image, const ImageSource& source)
{
    // A heading of nothing but blanks counts as empty. The trimmed title serves both the path and
    // the closing message.
    const auto title = title_->text().trimmed().isEmpty() ? DEFAULT_TITLE : title_->text().trimmed();
    const auto target = pdf::spec_image_path(from_qt(title));
    try {
        // Encoded in memory first, so a picture that can't become a PNG fails before the target is
        // touched.
        QByteArray png;
        QBuffer buffer(&png);
        if (!image.save(&buffer, "PNG"))
            throw std::runtime_error("Das Bild lässt sich nicht als PNG speichern.");
        platform::write_file_atomic(target, {png.constData(), size_t(png.size())});
    } catch (const std::exception& error) {
        LOG.error("Spezifikation nicht gespeichert: {}", error.what());
        notify_error("Fehler", source.action + " fehlgeschlagen:\n" + error.what(), this);
        return;
    }
    // Flag and path change together in one step, as show_status needs both.
    document_.change_form([&](sales::EditorForm& form) {
        form.has_excel_spec = true;
        form.excel_spec_path = from_path(target);
    });
    show_status();
    notify_info("✅ Erfolg", "Spezifikation '" + title + "' " + source.done + ".", this);
}

void SpecDialog::remove_spec()
{
    if (!notify_confirm("Bestätigung", "Excel-Spezifikation wirklich entfernen?", this, {.loses_data = true}))
        return;
    // Clears the form's entries; the picture's file is not deleted here.
    document_.change_form([](sales::EditorForm& form) {
        form.has_excel_spec = false;
        form.excel_spec_path.clear();
    });
    show_status();
}

}
