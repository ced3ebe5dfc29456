/*
 * Shows the attachments of one document as a list with a preview, and lets the user add, open and
 * remove them. show_attachments takes the document and its files and rebuilds the list; from there
 * show_selected sets the buttons and the preview for the current row. PDF files are loaded
 * directly, pictures through picture_reader_, whose answer fills the preview later. upload and
 * remove change only the store and then call on_changed_; the list here stays as it is until
 * show_attachments is called again.
 */
#include "ui/workflow/attachments_view.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/stored_document.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/cut_label.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/previews/image_preview_canvas.h"
#include "ui/widgets/previews/pdf_preview_canvas.h"

#include <QBoxLayout>
#include <QFileDialog>
#include <QListWidget>
#include <QPushButton>
#include <QStackedWidget>
#include <algorithm>

namespace orvedo::ui {

namespace {

const Logger LOG("workflow");

constexpr int LIST_HEIGHT = 96;
constexpr const char* FILES
    = "Unterstützte Dateien (*.pdf *.png *.jpg *.jpeg *.gif *.bmp *.webp *.tif *.tiff);;"
      "Alle Dateien (*)";
// Decides for files whose stored type does not say that they are pictures. The endings are in
// lower case with the dot, as extension_of returns them.
constexpr std::string_view PICTURES[] = {".bmp", ".gif", ".jpg", ".jpeg", ".png", ".tif", ".tiff", ".webp"};

std::string name_of(const sales::DocumentAttachment& file)
{
    // The name shown to the user goes first, then the original file name, then a plain word, so
    // that a line in the list has a name.
    return text_or(file.display_filename, text_or(file.original_filename, "Anhang"));
}

std::string extension_of(const sales::DocumentAttachment& file)
{
    // The stored ending goes before the one in the name. "Scan.PDF" without a stored ending gives
    // ".pdf".
    return to_lower(text_or(trimmed(file.file_ext), to_path(name_of(file)).extension().string()));
}

// 2026-01-31 10:15
std::string added_at(const sales::DocumentAttachment& file)
{
    constexpr size_t TO_THE_MINUTE = 16;
    // "2026-01-31T10:15:42" is cut after 16 characters and the T becomes a space. A shorter or
    // empty text passes through without an error.
    return replace_all(file.created_at.substr(0, TO_THE_MINUTE), "T", " ");
}

// A file that is gone stays in the list and is marked, so that its entry can still be selected and
// removed.
QString line_of(const sales::DocumentAttachment& file)
{
    QStringList parts{
        to_qt(name_of(file)), to_qt(text_or(extension_of(file), "-")), file_size_text(file.size_bytes)};
    if (!file.created_at.empty())
        parts << to_qt(added_at(file));
    if (!file.exists)
        parts << "fehlt";
    return parts.join(" | ");
}

}

QString file_size_text(int64_t bytes)
{
    // A negative size is shown as 0 B.
    if (bytes < 1024)
        return QString("%1 B").arg(std::max<int64_t>(bytes, 0));
    double size = static_cast<double>(bytes);
    const char* unit = "B";
    // Each step divides by 1024 until the number is below it: 5242880 becomes 5120, then 5.0, and
    // the result is "5.0 MB". GB is the last unit, so two terabytes read "2048.0 GB".
    for (const char* larger : {"KB", "MB", "GB"}) {
        if (size < 1024)
            break;
        size /= 1024;
        unit = larger;
    }
    return QString("%1 %2").arg(QString::number(size, 'f', 1), unit);
}

AttachmentsView::AttachmentsView(AppContext& app, std::function<void()> on_changed, QWidget* parent)
    : QWidget(parent), app_(app), on_changed_(std::move(on_changed)),
      list_(named(new QListWidget, "attachments"))
{
    setObjectName("attachments_view");
    list_->setFixedHeight(LIST_HEIGHT);
    connect(list_, &QListWidget::currentRowChanged, this,
        guarded("attachments.select", [this] { show_selected(); }));
    connect(list_, &QListWidget::itemActivated, this, guarded("attachments.open", [this] { open(); }));
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, GAP_ROW, 0, 0);
    column->setSpacing(GAP);
    column->addWidget(build_toolbar());
    column->addWidget(list_);
    column->addWidget(build_preview(), 1);
    // Has to come last, as it sets the buttons, the summary and the preview that build_toolbar and
    // build_preview create.
    show_attachments(nullptr, {});
}

QWidget* AttachmentsView::build_toolbar()
{
    auto* bar = new QWidget;
    auto* row = new QHBoxLayout(bar);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP_ROW);
    add_ = make_button("add_attachment", "+ Hochladen");
    open_ = make_button("open_attachment", "Öffnen", Tone::quiet);
    remove_ = make_button("remove_attachment", "Entfernen", Tone::danger);
    connect(add_, &QPushButton::clicked, this, guarded("attachments.add", [this] { upload(); }));
    connect(open_, &QPushButton::clicked, this, guarded("attachments.open", [this] { open(); }));
    connect(remove_, &QPushButton::clicked, this, guarded("attachments.remove", [this] { remove(); }));
    for (auto* button : {add_, open_, remove_})
        row->addWidget(button);
    summary_ = named(new CutLabel("muted"), "attachment_summary");
    summary_->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    row->addWidget(summary_, 1);
    return bar;
}

QWidget* AttachmentsView::build_preview()
{
    auto* box = new QWidget;
    details_ = named(make_label({}, TextRole::muted), "attachment_details");
    note_ = named(make_label({}, TextRole::muted), "attachment_note");
    for (auto* label : {details_, note_})
        label->setWordWrap(true);
    pdf_ = new PdfPreviewCanvas("Kein PDF verfügbar");
    image_ = new ImagePreviewCanvas("Kein Bild verfügbar");
    preview_ = new QStackedWidget;
    preview_->addWidget(pdf_);
    preview_->addWidget(image_);
    auto* column = new QVBoxLayout(box);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP_ROW);
    column->addWidget(details_);
    column->addWidget(note_);
    column->addWidget(preview_, 1);
    column->addStretch();
    return box;
}

void AttachmentsView::show_attachments(
    const Json& document, std::vector<sales::DocumentAttachment> attachments, const std::string& error)
{
    const auto* before = selected();
    // The id of a file just uploaded goes before the current selection and is used up here, so
    // that it counts for one call only. The id is copied because `before` points into
    // attachments_, which is replaced below.
    const auto wanted = wanted_.empty() && before ? before->attachment_id : std::exchange(wanted_, {});
    document_ = document;
    attachments_ = std::move(attachments);
    error_ = error;
    {
        // Clearing and filling the list would report row changes halfway through and show files
        // that are about to be replaced. With the signals blocked, show_selected runs just once,
        // at the end.
        const QSignalBlocker quiet(list_);
        list_->clear();
        for (const auto& file : attachments_)
            list_->addItem(line_of(file));
        const auto found = std::ranges::find(attachments_, wanted, &sales::DocumentAttachment::attachment_id);
        // No files means no row, a wanted file that is gone means the first row. If the wanted
        // file is the third, row 2 is selected.
        list_->setCurrentRow(attachments_.empty() ? -1
                : found == attachments_.end()     ? 0
                                                  : static_cast<int>(found - attachments_.begin()));
    }
    add_->setEnabled(!document_.is_null());
    show_selected();
}

// Only the buttons change; the list and the preview stay on display.
void AttachmentsView::forget_document()
{
    for (auto* button : {add_, open_, remove_})
        button->setEnabled(false);
}

// The pointer leads into attachments_ and is void once show_attachments has replaced them. Whoever
// opens a dialog in between must copy what is needed afterwards.
const sales::DocumentAttachment* AttachmentsView::selected() const
{
    const int row = list_->currentRow();
    return row >= 0 && size_t(row) < attachments_.size() ? &attachments_[size_t(row)] : nullptr;
}

void AttachmentsView::show_selected()
{
    const auto* file = selected();
    open_->setEnabled(file);
    // What stands in the document itself is changed in the editor.
    remove_->setEnabled(file && !file->attachment_id.empty());
    summary_->show_text(file ? to_qt(name_of(*file)) + " (" + file_size_text(file->size_bytes) + ")"
                             : QString("Keine Anhänge ausgewählt."));
    // Hidden until there is something to show: show_file brings it back for a PDF, show_picture
    // only once the picture has been read.
    preview_->hide();
    // A picture still being read belongs to the earlier selection and must not turn up beside the
    // new one.
    picture_reader_.forget();
    // The buttons and the summary are already set at this point. The rest waits for showEvent,
    // which calls this method again.
    if (!isVisible())
        return;
    if (file) {
        show_file(*file);
        return;
    }
    // An error explains the empty list best and goes first. Then comes the missing document, and
    // only then the document without files.
    details_->setText(!error_.empty() ? to_qt("Anhänge konnten nicht geladen werden: " + error_)
            : document_.is_null()     ? QString("Wählen Sie links ein Dokument aus.")
                                      : QString("Keine Anhänge vorhanden. Verwenden Sie '+ Hochladen'."));
    note_->clear();
}

void AttachmentsView::show_file(const sales::DocumentAttachment& file)
{
    const auto extension = extension_of(file);
    const auto type = to_lower(trimmed(file.mime_type));
    // The type falls back from the stored one to the ending and then to "unbekannt".
    details_->setText(QString("Datei: %1\nTyp: %2 | Größe: %3 | Erstellt: %4")
                          .arg(to_qt(name_of(file)), to_qt(text_or(type, text_or(extension, "unbekannt"))),
                              file_size_text(file.size_bytes), to_qt(text_or(added_at(file), "—"))));
    if (!file.exists) {
        note_->setText("Anhang ist in der Datenbank verknüpft, aber die Datei ist nicht auflösbar.\n"
                       "Bitte Pfad/Datei prüfen oder den Anhang neu hochladen.");
        return;
    }
    note_->clear();
    // Ending or stored type is enough, so a PDF with a wrong or missing type is still shown. As
    // this is asked first, a ".pdf" stored as an image is loaded as a PDF too.
    if (extension == ".pdf" || type == "application/pdf") {
        pdf_->load_pdf(to_qt(file.abs_path));
        preview_->setCurrentWidget(pdf_);
    } else if (type.starts_with("image/") || std::ranges::count(PICTURES, extension) > 0) {
        show_picture(to_qt(file.abs_path));
        // Leaves without showing the preview, which show_picture does itself when the picture is
        // there.
        return;
    } else {
        note_->setText("Für diesen Dateityp ist keine Inline-Vorschau verfügbar.\n"
                       "Sie können den Anhang über 'Öffnen' extern prüfen.");
        return;
    }
    preview_->show();
}

void AttachmentsView::show_picture(const QString& path)
{
    note_->setText("Bild wird geladen …");
    // The path is captured by value, so reading does not depend on the caller's string. Until the
    // answer comes the note says that the picture is loading; on a problem the preview stays
    // hidden and the note tells the reason.
    picture_reader_.ask([path] { return read_picture(path); },
        [this](const ReadPicture& read) {
            if (!read.problem.isEmpty()) {
                note_->setText("Bild-Vorschau konnte nicht geladen werden.\n" + read.problem);
                return;
            }
            note_->clear();
            preview_->setCurrentWidget(image_);
            preview_->show();
            image_->show_picture(read);
        });
}

void AttachmentsView::upload()
{
    // The list may be read anew while the dialogs are open.
    const auto owner = document_;
    // Asked before the file dialog, so that nobody picks a file that may not be stored.
    if (owner.is_null()
        || !app_.ensure_shared_db_write_allowed(QStringLiteral("Dokument-Anhang hinzufügen"), this))
        return;
    const auto file = QFileDialog::getOpenFileName(this, "Dokumentanhang auswählen", {}, FILES);
    if (file.isEmpty())
        return;
    try {
        // The work refers to `owner` and to this view, so it has to end before run_with_progress
        // returns.
        run_with_progress(this, "Anhang wird kopiert …",
            [&, repository = app_.repositories().sales_repo(), path = path_from_qt(file)] {
                // Remembered for the next show_attachments, which then selects the new file. If
                // adding throws, nothing is assigned and on_changed_ is not called.
                wanted_
                    = repository
                          ->add_document_attachment(text_at(owner, "doc_type"), text_at(owner, "id"), path)
                          .attachment_id;
            });
    } catch (const std::exception& error) {
        LOG.error("Anhang nicht hinzugefügt: {}", error.what());
        notify_error(
            "Upload fehlgeschlagen", "Anhang konnte nicht hinzugefügt werden:\n" + reason_of(error), this);
        return;
    }
    on_changed_();
}

void AttachmentsView::open()
{
    // The button and the activation of a list entry both end here; without a selection nothing
    // happens.
    if (const auto* file = selected())
        open_stored_file(file->abs_path, this,
            {"Datei nicht gefunden", "Der ausgewählte Anhang ist nicht mehr auflösbar."});
}

void AttachmentsView::remove()
{
    const auto* file = selected();
    if (!file)
        return;
    // Copied before the questions: while they are open the list may be replaced, and `file` would
    // then point to nothing.
    const auto id = file->attachment_id;
    const auto name = to_qt(name_of(*file));
    // Write access comes first, so the user is asked to confirm only what may be done.
    if (!app_.ensure_shared_db_write_allowed(QStringLiteral("Dokument-Anhang entfernen"), this)
        || !notify_confirm(
            "Anhang entfernen", "Anhang '" + name + "' wirklich entfernen?", this, {.loses_data = true}))
        return;
    try {
        // False means that the store removed nothing, which is a warning and not an error. Either
        // way the list is not read anew.
        if (!app_.repositories().sales_repo()->remove_document_attachment(id)) {
            notify_warning("Nicht geändert", "Der Anhang konnte nicht entfernt werden.", this);
            return;
        }
    } catch (const std::exception& error) {
        LOG.error("Anhang nicht entfernt: {}", error.what());
        notify_error(
            "Entfernen fehlgeschlagen", "Anhang konnte nicht entfernt werden:\n" + reason_of(error), this);
        return;
    }
    on_changed_();
}

}
