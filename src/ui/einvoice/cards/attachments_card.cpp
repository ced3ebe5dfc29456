/*
 * Edits those attachments of the document that go into the e-invoice, embedded files and web
 * addresses, and names the others in a line of text. The form's attachments_list is the only
 * store, and the handlers of a row find their item by its index in it. Adding, replacing and
 * removing end in changed(), which rebuilds the rows and then reports the change. shown_ is a copy
 * of the list as last displayed; show_record() compares with it and does nothing if they are
 * equal.
 */
#include "ui/einvoice/cards/attachments_card.h"

#include "ui/einvoice/cards/section_help.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "pdf/export/attachment_store.h"
#include "sales/form/form_load.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QFileDialog>
#include <QGridLayout>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

const Logger LOG("einvoice_form");

constexpr const char* FILTERS = "PDF (*.pdf);;Bilder (*.png *.jpg *.jpeg);;Text (*.txt);;CSV (*.csv);;Alle "
                                "Dateien (*)";

// The key alone decides, even with an empty value; a newly added address counts before anything is
// typed.
bool is_address(const Json& item)
{
    return item.is_object() && item.contains("uri");
}

bool belongs_here(const Json& item)
{
    return is_address(item) || flag_at(item, sales::EMBED_IN_XML);
}

// "412.6 KB"
QString size_text(const std::filesystem::path& path)
{
    // With an error code a missing file does not throw. The size is then meaningless, so the error
    // is checked before it is used.
    std::error_code error;
    const auto bytes = double(std::filesystem::file_size(path, error));
    if (error)
        return "Datei fehlt";
    // 422502 bytes give "412.6 KB"; 2621440 bytes are 2560 KB, which is not below 1024, and give
    // "2.5 MB".
    const double kilobytes = bytes / 1024;
    return kilobytes < 1024 ? QString::number(kilobytes, 'f', 1) + " KB"
                            : QString::number(kilobytes / 1024, 'f', 1) + " MB";
}

}

// list_ has to be declared before grid_ in the class, because members are initialised in that
// order and the grid is created on the list.
AttachmentsCard::AttachmentsCard(const FormSection& section)
    : Card("10. Anhänge (BG-24)"), section_(section),
      add_file_(make_button("add_file", "📁 Datei hochladen (embedded)")),
      add_address_(make_button("add_url", "🔗 URL hinzufügen (external)")), list_(new QWidget),
      grid_(new QGridLayout(list_)), others_(named(make_label({}, TextRole::caption), "other_attachments"))
{
    make_foldable("einvoice.attachments", false);
    head()->addWidget(add_file_);
    head()->addWidget(add_address_);
    head()->addWidget(make_section_help("Anhänge",
        {"Anhang Beschreibung", "Anhang Dateiname", "Anhang MIME-Type", "Anhang Embedded", "Anhang URL"}));
    grid_->setContentsMargins(0, 0, 0, 0);
    grid_->setHorizontalSpacing(GAP);
    grid_->setVerticalSpacing(GAP_ROW);
    // Columns 2 and 4 hold the file or address and the description; they share the spare width 3
    // to 2.
    grid_->setColumnStretch(2, 3);
    grid_->setColumnStretch(4, 2);
    others_->setWordWrap(true);
    auto* foot = new QHBoxLayout;
    foot->addWidget(others_, 1);
    foot->addWidget(
        make_label("ℹ️ Sie können ENTWEDER eine Datei hochladen (embedded) ODER eine URL angeben "
                   "(external).",
            TextRole::caption));
    body()->addWidget(list_);
    body()->addLayout(foot);
    connect(add_file_, &QPushButton::clicked, this, guarded("einvoice.add_file", [this] { add_file(); }));
    connect(
        add_address_, &QPushButton::clicked, this, guarded("einvoice.add_url", [this] { add_address(); }));
}

// The file is copied to the program's own attachments, so that it is still there when the invoice is sent.
std::optional<Json> AttachmentsCard::choose_file()
{
    const auto path = QFileDialog::getOpenFileName(this, "Datei auswählen", {}, FILTERS);
    // A cancelled dialog and a failed copy both return nothing, so callers just stop; the failure
    // has been reported here by then.
    if (path.isEmpty())
        return {};
    try {
        auto item = pdf::keep_attachment(path_from_qt(path));
        // Without this flag belongs_here() would refuse the item, and it would be listed among the
        // others instead of getting a row.
        item[sales::EMBED_IN_XML] = true;
        return item;
    } catch (const std::exception& error) {
        LOG.error("Anhang nicht übernommen: {}", error.what());
        notify_error("Fehler",
            "Der Anhang konnte nicht übernommen werden:\n" + path + "\n\n" + reason_of(error), this);
        return {};
    }
}

void AttachmentsCard::add_file()
{
    if (auto item = choose_file()) {
        section_.record.form.attachments_list.push_back(std::move(*item));
        set_open(true);
        changed();
    }
}

void AttachmentsCard::add_address()
{
    section_.record.form.attachments_list.push_back({{"uri", ""}, {"description", ""}});
    set_open(true);
    changed();
    // Must follow changed(), which creates the field. Old fields waiting for deletion are still
    // found, but the new row was added after them, so the last match is the right one.
    if (const auto field = list_->findChildren<QLineEdit*>("uri"); !field.isEmpty())
        field.last()->setFocus();
}

void AttachmentsCard::replace_file(size_t index)
{
    // The dialog comes first and the list is looked at afterwards, since it may have changed while
    // the dialog was open; hence the index is checked only then. The description typed for the old
    // file is carried over to the new one.
    auto item = choose_file();
    auto& items = section_.record.form.attachments_list;
    if (!item || index >= items.size())
        return;
    (*item)["description"] = text_at(items[index], "description");
    items[index] = std::move(*item);
    changed();
}

// Items behind the removed one move up, so 2 becomes 1 when 1 goes. The rows hold fixed indexes
// and would point to the wrong items if changed() did not rebuild them.
void AttachmentsCard::remove(size_t index)
{
    auto& items = section_.record.form.attachments_list;
    if (index < items.size())
        items.erase(index);
    changed();
}

void AttachmentsCard::changed()
{
    show_record();
    section_.changed();
}

// The key serves as JSON key and as object name, by which add_address() finds its field. The
// handler keeps the bare pointer, so it must be a string literal or live as long.
QWidget* AttachmentsCard::make_text(size_t index, const char* key, const QString& placeholder)
{
    const auto& items = section_.record.form.attachments_list;
    auto* field = named(new QLineEdit(to_qt(text_at(items[index], key))), key);
    field->setPlaceholderText(placeholder);
    connect(field, &QLineEdit::textEdited, this,
        guarded("einvoice.attachment_text", [this, index, key](const QString& text) {
            auto& items = section_.record.form.attachments_list;
            // The field may briefly outlive its item, as rows are deleted late.
            if (index >= items.size())
                return;
            items[index][key] = from_qt(text.trimmed());
            // Keeps the copy in step, so that a show_record() caused by changed() finds no
            // difference and does not replace the field while the user types in it.
            shown_ = items;
            section_.changed();
        }));
    if (std::string_view(key) == "uri") // without a scheme it would be a file of this PC
        connect(field, &QLineEdit::editingFinished, this, guarded("einvoice.attachment_address", [field] {
            const auto typed = field->text().trimmed();
            // An empty field stays empty instead of turning into a bare scheme.
            if (typed.isEmpty() || typed.contains("://"))
                return;
            field->setText("https://" + typed);
            // setText() does not emit textEdited, so it is emitted by hand; otherwise the
            // completed address would be shown but not stored.
            emit field->textEdited(field->text());
        }));
    return field;
}

QWidget* AttachmentsCard::make_source(size_t index, const Json& item)
{
    if (is_address(item))
        return make_text(index, "uri", "URL eingeben");
    const auto path = pdf::attachment_path(item);
    auto* box = new QWidget;
    auto* row = new QHBoxLayout(box);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP);
    auto* choose = make_button("choose_file", "📂 Datei auswählen");
    connect(choose, &QPushButton::clicked, this,
        guarded("einvoice.choose_file", [this, index] { replace_file(index); }));
    row->addWidget(choose);
    // All values go into one arg() call, so a percent sign in a file name is not taken for a
    // placeholder. For a missing file "Datei fehlt" stands in place of the size.
    auto* name = make_label(
        QString("✓ %1 (%2, %3)").arg(to_qt(path.filename()), size_text(path), to_qt(text_at(item, "mime"))));
    name->setProperty("mark", "info");
    row->addWidget(name, 1);
    return box;
}

void AttachmentsCard::add_row(size_t index, const Json& item)
{
    const bool address = is_address(item);
    const int row = grid_->rowCount();
    auto* remove_row = make_icon_button("remove", "✕", "Anhang löschen", Tone::danger);
    connect(remove_row, &QPushButton::clicked, this,
        guarded("einvoice.remove_attachment", [this, index] { remove(index); }));
    QWidget* cells[] = {
        make_label(address ? "🔗 External (URL)" : "📁 Embedded (Base64)", TextRole::section_title),
        make_label(address ? "URL:" : "Datei:", TextRole::muted),
        make_source(index, item),
        make_label("Beschreibung:", TextRole::muted),
        make_text(index, "description", "z.B. Lieferschein, Rechnung, Technische Zeichnung"),
        remove_row,
    };
    int column = 0;
    for (auto* cell : cells)
        grid_->addWidget(cell, row, column++);
}

void AttachmentsCard::show_record()
{
    const auto& items = section_.record.form.attachments_list;
    if (items == shown_)
        return;
    shown_ = items;
    // Only direct children are needed, as nested ones go with their box. They are hidden at once
    // but deleted later, because the click of one of them may have led here.
    for (auto* cell : list_->findChildren<QWidget*>(Qt::FindDirectChildrenOnly)) {
        grid_->removeWidget(cell);
        cell->hide();
        cell->deleteLater();
    }
    QStringList others;
    // The index counts the whole list, others included: if a file follows one other attachment,
    // its row is the first on screen but holds index 1.
    for (size_t i = 0; i < items.size(); ++i)
        if (belongs_here(items[i]))
            add_row(i, items[i]);
        else
            others << to_qt(sales::attachment_display_text(items[i]));
    others_->setText(others.isEmpty() ? QString() : "Prefill (aus Dokumenteneditor): " + others.join(", "));
}

void AttachmentsCard::set_editable(bool editable)
{
    add_file_->setEnabled(editable);
    add_address_->setEnabled(editable);
    list_->setEnabled(editable);
}

}
