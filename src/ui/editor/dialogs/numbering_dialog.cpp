/*
 * Edits the templates from which document numbers are made, with a builder, a preview and the
 * counters on further tabs. The template fields hold the working state: presets and the builder
 * write into them, the preview reads them, and only save() passes them to numbering_. Import and
 * the two resets change numbering_ directly. Each of these four then goes through check_stored(),
 * which reads the files back, and only after that are the views loaded again. builder_edited_
 * marks builder text that has not reached its template field yet.
 */
#include "ui/editor/dialogs/numbering_dialog.h"

#include "foundation/log.h"
#include "foundation/settings/ui_texts.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "ui/contracts/open_document.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QCloseEvent>
#include <QComboBox>
#include <QFileDialog>
#include <QGridLayout>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScrollArea>
#include <QStackedWidget>
#include <QTabBar>

namespace orvedo::ui {

namespace {

const Logger LOG("numbering_dialog");

const QString JSON_FILES = QStringLiteral("JSON-Dateien (*.json);;Alle Dateien (*.*)");
constexpr int CAPTION_WIDTH = 150;
constexpr int VARIABLE_WIDTH = 110;

// Sample data where the open document has none.
const sales::NumberingContext SAMPLES{"", "KD001", "TOOL123", "PROJ456", "", "01", {}};

// Ties a caption and a widget name to a member of the context, so that preview_page() can fill the
// fields and show_numbers() can read them back with the same table.
struct SampleField {
    const char* caption;
    const char* name;
    std::string sales::NumberingContext::*member;
};
constexpr SampleField SAMPLE_FIELDS[] = {
    {"Kundennummer:", "customer_number", &sales::NumberingContext::customer_number},
    {"Tool-Nummer:", "tool_number", &sales::NumberingContext::tool_number},
    {"Projekt-Nummer:", "project_number", &sales::NumberingContext::project_number},
    {"Stufe:", "stage", &sales::NumberingContext::stage},
    {"Datum:", "date_issue", &sales::NumberingContext::date_issue},
};

void set_fixed_font(QWidget* widget)
{
    widget->setStyleSheet(QStringLiteral("font-family: Consolas, \"DejaVu Sans Mono\", monospace;"));
}

QLineEdit* make_template_field(const QString& name)
{
    auto* field = named(new QLineEdit, qPrintable(name));
    set_fixed_font(field);
    return field;
}

QPlainTextEdit* make_report(const char* name, const QString& description)
{
    auto* text = named(new QPlainTextEdit, name);
    text->setReadOnly(true);
    text->setTabChangesFocus(true);
    text->setAccessibleName(description);
    set_fixed_font(text);
    return text;
}

// Installs the layout on the page, which then owns it; the page can be had back through
// parentWidget().
template <class Layout>
Layout* page_layout(QWidget* page)
{
    auto* layout = new Layout(page);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(GAP_CARD);
    return layout;
}

// The stretch between the groups pushes the second one to the right edge; without a second group
// the first simply stays left.
QHBoxLayout* make_row(std::initializer_list<QWidget*> left, std::initializer_list<QWidget*> right = {})
{
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    for (auto* widget : left)
        row->addWidget(widget);
    row->addStretch();
    for (auto* widget : right)
        row->addWidget(widget);
    return row;
}

QScrollArea* scrolling(QWidget* content)
{
    auto* area = new QScrollArea;
    area->setWidgetResizable(true);
    area->setFocusPolicy(Qt::NoFocus);
    area->setWidget(content);
    return area;
}

}

NumberingConfigDialog::NumberingConfigDialog(const sales::NumberingContext& samples, QWidget* parent)
    : QDialog(parent), tabs_(named(new QTabBar, "tabs")), pages_(new QStackedWidget)
{
    setObjectName("numbering_config");
    setWindowTitle(to_qt(ui_texts::t("dialog_numbering.title")));
    resize(1024, 576);
    set_tab_look(tabs_, TabLook::sub);
    add_page("📝", "dialog_numbering.tab_templates", scrolling(templates_page()));
    add_page("🔧", "dialog_numbering.tab_builder", builder_page());
    add_page("👁️", "dialog_numbering.tab_preview", preview_page(samples));
    add_page("📊", "dialog_numbering.tab_stats", statistics_page());
    // Connected after the pages are added, because QTabBar reports a change of the current tab
    // when it gets its first one, and show_numbers() needs fields that would not exist yet.
    connect(tabs_, &QTabBar::currentChanged, this, guarded("numbering.tab", [this](int index) {
        pages_->setCurrentIndex(index);
        show_numbers();
    }));

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, GAP, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_CARD);
    column->addWidget(tabs_);
    column->addWidget(pages_, 1);
    column->addLayout(button_bar());
    // Needs all four pages, since it fills the template fields, the builder, the preview and the
    // statistics.
    load_stored();
    template_fields_.at(NUMBERED_TYPES[0])->setFocus();
}

// Adds tab and page together, so both have the same index; the tab handler switches pages by that
// index alone.
void NumberingConfigDialog::add_page(const char* symbol, const char* title_key, QWidget* page)
{
    tabs_->addTab(QString::fromUtf8(symbol) + " " + to_qt(ui_texts::t(title_key)));
    pages_->addWidget(page);
}

QWidget* NumberingConfigDialog::templates_page()
{
    auto* page = new QWidget;
    auto* column = page_layout<QVBoxLayout>(page);
    auto* editor = new Card("📝 Template-Editor");
    editor->body()->addWidget(make_label("Hier können Sie die Nummerierungs-Templates direkt bearbeiten.\n"
                                         "Verwenden Sie Variablen in geschweiften Klammern: {VARIABLE}",
        TextRole::muted));
    auto* fields = new FormColumn;
    // A std::string of its own for each round, which the button's handler can capture by value and
    // which serves as the key in template_fields_.
    for (const std::string type : NUMBERED_TYPES) {
        auto* field = make_template_field("template_" + to_qt(type));
        auto* check = make_button(qPrintable("validate_" + to_qt(type)), "✓ Validieren");
        connect(check, &QPushButton::clicked, this,
            guarded("numbering.validate", [this, type] { validate(type); }));
        fields->add("📄 " + to_qt(numbered_type_label(type)) + ":", field, check)
            ->setMinimumWidth(CAPTION_WIDTH);
        template_fields_[type] = field;
    }
    editor->body()->addWidget(fields);
    column->addWidget(editor);

    auto* presets = new Card("🎯 Vordefinierte Templates:");
    // An empty row consists of the stretch only. The buttons are inserted in front of it by index
    // and so stay on the left.
    auto* row = make_row({});
    int index = 0;
    for (const auto& set : sales::get_template_sets()) {
        auto* button = make_button(qPrintable(QString("set_%1").arg(index)), to_qt(set.name), Tone::quiet);
        // The set is captured by reference, so the list behind get_template_sets() has to live as
        // long as the dialog.
        connect(
            button, &QPushButton::clicked, this, guarded("numbering.set", [this, &set] { load_set(set); }));
        row->insertWidget(index++, button);
    }
    presets->body()->addLayout(row);
    column->addWidget(presets);
    column->addStretch(1);
    return page;
}

QWidget* NumberingConfigDialog::builder_page()
{
    auto* list = new QWidget;
    auto* variables = page_layout<QGridLayout>(list);
    variables->setVerticalSpacing(GAP_ROW);
    variables->setColumnStretch(1, 1);
    for (const auto& variable : sales::get_available_variables()) {
        const auto placeholder = QString("{%1}").arg(variable.name);
        auto* button = make_button(qPrintable(QString("add_") + variable.name), placeholder, Tone::quiet);
        button->setMinimumWidth(VARIABLE_WIDTH);
        // Inserts at the cursor and replaces a selection, as typing would, and counts as an edit
        // in the same way.
        connect(button, &QPushButton::clicked, this, guarded("numbering.variable", [this, placeholder] {
            builder_text_->insert(placeholder);
            builder_edited_ = true;
        }));
        // rowCount() gives a row that is not in use yet, for the button and its description alike.
        const int row = variables->rowCount();
        variables->addWidget(button, row, 0);
        variables->addWidget(make_label(QString::fromUtf8(variable.description), TextRole::caption), row, 1);
    }
    // An empty last row takes the spare height, so the variables stay together at the top.
    variables->setRowStretch(variables->rowCount(), 1);
    auto* offered = new Card("📦 Verfügbare Variablen");
    offered->body()->addWidget(scrolling(list));

    auto* builder = new Card("🔧 Template Builder");
    builder_type_ = named(new QComboBox, "builder_type");
    // The box shows the label but carries the type as its data; the other methods look up the
    // template field by that data, so labels can change freely.
    for (const std::string type : NUMBERED_TYPES)
        builder_type_->addItem(to_qt(numbered_type_label(type)), to_qt(type));
    builder_type_->setCurrentIndex(1);
    builder_text_ = make_template_field("builder_template");
    builder_preview_ = make_report("builder_preview", "Live-Preview");
    auto* fields = new FormColumn;
    fields->add("Dokumenttyp:", builder_type_);
    fields->add("Template:", builder_text_);
    auto* clear = make_button("clear_builder", "🗑️ Leeren", Tone::quiet);
    auto* take = make_button("take_over_builder", "✅ Übernehmen");
    builder->body()->addWidget(fields);
    builder->body()->addWidget(make_label("Live-Preview:", TextRole::muted));
    builder->body()->addWidget(builder_preview_, 1);
    builder->body()->addLayout(make_row({clear}, {take}));
    // Choosing a type loads that type's template into the builder and clears builder_edited_.
    connect(
        builder_type_, &QComboBox::activated, this, guarded("numbering.type", [this] { show_builder(); }));
    // textEdited marks the user's typing, while textChanged below also follows setText(). Only
    // with the two apart can show_builder() fill the field without marking it as edited.
    connect(builder_text_, &QLineEdit::textEdited, this, [this] { builder_edited_ = true; });
    connect(builder_text_, &QLineEdit::textChanged, this,
        guarded("numbering.builder", [this] { show_builder_preview(); }));
    // clear() is no typing and does not report textEdited, so the mark is set by hand.
    connect(clear, &QPushButton::clicked, this, [this] {
        builder_text_->clear();
        builder_edited_ = true;
    });
    connect(take, &QPushButton::clicked, this, guarded("numbering.take", [this] { take_over_builder(); }));

    auto* page = new QWidget;
    auto* row = page_layout<QHBoxLayout>(page);
    row->addWidget(offered, 2);
    row->addWidget(builder, 3);
    return page;
}

QWidget* NumberingConfigDialog::preview_page(const sales::NumberingContext& samples)
{
    auto* input = new Card("👁️ Live-Preview mit Beispieldaten");
    // The layout is made on a new widget that has no variable of its own; it is fetched again
    // below with parentWidget().
    auto* fields = page_layout<QHBoxLayout>(new QWidget);
    fields->setSpacing(GAP_PAGE);
    FormColumn* columns[] = {new FormColumn, new FormColumn};
    for (auto* column : columns)
        fields->addWidget(column, 1, Qt::AlignTop);
    int index = 0;
    for (const auto& [caption, name, member] : SAMPLE_FIELDS) {
        auto value = samples.*member;
        // A blank value from the document is replaced so that the preview has something to show:
        // an empty customer number becomes "KD001", an empty date becomes today. The user can
        // still empty the field later, and then it stays empty.
        if (trimmed(value).empty())
            value = member == &sales::NumberingContext::date_issue ? to_iso(today()) : SAMPLES.*member;
        auto* field = named(new QLineEdit(to_qt(value)), name);
        connect(
            field, &QLineEdit::textChanged, this, guarded("numbering.sample", [this] { show_numbers(); }));
        // Deals the fields out in turn: indexes 0, 2 and 4 go to the left column, 1 and 3 to the
        // right.
        columns[index++ % 2]->add(caption, field);
        sample_fields_[name] = field;
    }
    input->body()->addWidget(fields->parentWidget());

    auto* output = new Card("📋 Generierte Nummern:");
    numbers_ = make_report("numbers", "Generierte Nummern");
    auto* refresh = make_button("refresh_numbers", "🔄 Aktualisieren");
    connect(refresh, &QPushButton::clicked, this, guarded("numbering.refresh", [this] { show_numbers(); }));
    output->body()->addWidget(numbers_, 1);
    output->body()->addLayout(make_row({refresh}));

    auto* page = new QWidget;
    auto* column = page_layout<QVBoxLayout>(page);
    column->addWidget(input);
    column->addWidget(output, 1);
    return page;
}

QWidget* NumberingConfigDialog::statistics_page()
{
    auto* card = new Card("📊 Counter-Statistiken");
    statistics_ = make_report("statistics", "Counter-Statistiken");
    auto* refresh = make_button("refresh_statistics", "🔄 Aktualisieren");
    auto* reset = make_button("reset_counters", "🗑️ Counter zurücksetzen", Tone::danger);
    connect(
        refresh, &QPushButton::clicked, this, guarded("numbering.statistics", [this] { show_statistics(); }));
    connect(reset, &QPushButton::clicked, this, guarded("numbering.reset", [this] { reset_counters(); }));
    card->body()->addWidget(statistics_, 1);
    card->body()->addLayout(make_row({refresh}, {reset}));
    return card;
}

QBoxLayout* NumberingConfigDialog::button_bar()
{
    // Takes the action as a pointer to a member function. For reject, which is virtual, the call
    // still ends in this class's override, so the cancel button asks about changes.
    const auto add = [this](const char* name, const char* text, Tone tone,
                         void (NumberingConfigDialog::*act)(), Emphasis emphasis = Emphasis::soft) {
        auto* button = make_button(name, QString::fromUtf8(text), tone, emphasis, Place::dialog);
        connect(button, &QPushButton::clicked, this, guarded(name, [this, act] { (this->*act)(); }));
        return button;
    };
    using Dialog = NumberingConfigDialog;
    return make_row({add("export", "📤 Export", Tone::quiet, &Dialog::export_config),
                        add("import", "📥 Import", Tone::quiet, &Dialog::import_config),
                        add("defaults", "🔄 Auf Standard", Tone::warning, &Dialog::reset_templates)},
        {add("save", "💾 Speichern", Tone::success, &Dialog::save, Emphasis::filled),
            add("cancel", "Abbrechen", Tone::quiet, &Dialog::reject)});
}

// Puts the state of numbering_ into all views and replaces what was typed, so it runs at the start
// and after a change has been confirmed as stored.
void NumberingConfigDialog::load_stored()
{
    const auto stored = numbering_.get_all_templates();
    for (const auto& [type, field] : template_fields_) {
        const auto text = stored.find(type);
        // A type without a stored template gets an empty field.
        field->setText(text == stored.end() ? QString() : to_qt(text->second));
    }
    // Taken from the fields and not from numbering_, so it is trimmed just as the later state that
    // reject() compares it with; stored blanks at the ends do not count as a change.
    stored_templates_ = templates();
    show_builder();
    show_numbers();
    show_statistics();
}

void NumberingConfigDialog::show_builder()
{
    // Reads the template field, which may hold text that is not saved yet.
    builder_text_->setText(template_fields_.at(from_qt(builder_type_->currentData().toString()))->text());
    builder_edited_ = false;
    // Called explicitly because setText() reports no change when two types have the same template,
    // while the preview also depends on the type.
    show_builder_preview();
}

void NumberingConfigDialog::show_builder_preview()
{
    // Uses the fixed samples and not the fields of the preview tab; only the document type is
    // replaced by the chosen one.
    auto samples = SAMPLES;
    samples.doc_type = from_qt(builder_type_->currentData().toString());
    builder_preview_->setPlainText(
        to_qt(template_preview(numbering_, from_qt(builder_text_->text()), samples)));
}

// Holds an entry for each template field, empty ones included, so at() with a numbered type finds
// its key. The texts are trimmed here, which makes a template of blanks count as empty.
NumberTemplates NumberingConfigDialog::templates() const
{
    NumberTemplates templates;
    for (const auto& [type, field] : template_fields_)
        templates[type] = trimmed(from_qt(field->text()));
    return templates;
}

void NumberingConfigDialog::show_numbers()
{
    sales::NumberingContext samples;
    for (const auto& [caption, name, member] : SAMPLE_FIELDS)
        samples.*member = from_qt(sample_fields_.at(name)->text());
    // Takes the templates from the fields, so the numbers follow edits before they are saved.
    numbers_->setPlainText(to_qt(next_numbers(numbering_, templates(), samples)));
}

void NumberingConfigDialog::show_statistics()
{
    statistics_->setPlainText(to_qt(counter_report(numbering_.get_counter_statistics())));
}

void NumberingConfigDialog::validate(const std::string& doc_type)
{
    // Checks the text in the field, not the stored template.
    const auto text = templates().at(doc_type);
    // An empty template gets a warning of its own here, while save() passes over it.
    if (text.empty()) {
        notify_warning("Warnung", "Template für " + to_qt(doc_type) + " ist leer", this);
        return;
    }
    if (!sales::is_valid_template(text)) {
        notify_error("✗ Validierung fehlgeschlagen", "Ungültige Variablen im Template.", this);
        return;
    }
    // The example uses fixed values, so it does not depend on the open document or the preview
    // tab.
    const auto example
        = numbering_.preview_template(text, {doc_type, "TEST", "T001", "P001", "2025-01-01", "01", {}});
    notify_info("✓ Validierung erfolgreich", "Template ist gültig.\nBeispiel: " + to_qt(example), this);
}

void NumberingConfigDialog::load_set(const sales::TemplateSet& set)
{
    const std::pair<const char*, const std::string&> texts[]
        = {{"invoice", set.invoice}, {"offer", set.offer}, {"oc", set.oc}};
    // Only fills the fields; numbering_ learns of the preset when save() runs.
    for (const auto& [type, text] : texts)
        template_fields_.at(type)->setText(to_qt(text));
    // Text being edited in the builder is kept. If it is not blank, save() will put it over the
    // preset's template for the chosen type.
    if (!builder_edited_)
        show_builder();
    show_numbers();
    notify_info("Template geladen", "Preset '" + to_qt(set.name) + "' wurde geladen.", this);
}

void NumberingConfigDialog::take_over_builder()
{
    // The field now holds the text, so the mark can go; storing it is still up to save().
    template_fields_.at(from_qt(builder_type_->currentData().toString()))->setText(builder_text_->text());
    builder_edited_ = false;
    notify_info(
        "Template übernommen", "Template für " + builder_type_->currentText() + " wurde übernommen.", this);
}

void NumberingConfigDialog::export_config()
{
    const auto path
        = ask_save_file(this, {"Konfiguration exportieren", "numbering_config.json", JSON_FILES, ".json"});
    if (path.isEmpty())
        return;
    try {
        // Writes the configuration held by numbering_. Edits that are only in the fields are not
        // part of it until they are saved.
        platform::write_file_atomic(path_from_qt(path), numbering_.export_config());
        notify_info("Export erfolgreich", "Konfiguration gespeichert:\n" + path, this);
    } catch (const std::exception& error) {
        notify_error("Export-Fehler", QString("Export fehlgeschlagen: ") + reason_of(error), this);
    }
}

void NumberingConfigDialog::import_config()
{
    const auto path = QFileDialog::getOpenFileName(this, "Konfiguration importieren", {}, JSON_FILES);
    if (path.isEmpty())
        return;
    const auto file = platform::read_file(path_from_qt(path));
    if (!file.ok()) {
        notify_error("Import-Fehler", "Import fehlgeschlagen: " + to_qt(file.error), this);
        return;
    }
    // A file that is refused ends here, before anything is compared or reloaded.
    if (!numbering_.import_config(file.text)) {
        notify_error("Import-Fehler", "Ungültige Konfigurationsdatei.", this);
        return;
    }
    if (!check_stored("Import"))
        return;
    // The imported templates replace the text in the fields, edits included.
    load_stored();
    notify_info("Import erfolgreich", "Konfiguration wurde importiert.", this);
}

void NumberingConfigDialog::reset_templates()
{
    if (!notify_confirm("Auf Standard zurücksetzen", "Alle Templates auf Standardwerte zurücksetzen?", this,
            {.loses_data = true}))
        return;
    // Takes effect at once and does not wait for save(); the same holds for the import and the
    // counters.
    numbering_.reset_to_defaults();
    if (!check_stored("Reset"))
        return;
    load_stored();
    notify_info("Erfolg", "Templates auf Standard zurückgesetzt.", this);
}

void NumberingConfigDialog::reset_counters()
{
    if (!notify_confirm("Counter zurücksetzen",
            "⚠️ ACHTUNG: Alle Counter werden zurückgesetzt!\n\nDies bedeutet, dass die Nummerierung von "
            "vorne beginnt.\nMöchten Sie wirklich fortfahren?",
            this, {.loses_data = true}))
        return;
    numbering_.reset_counters();
    if (!check_stored("Counter-Reset"))
        return;
    // Only the two views that depend on counters are refreshed. load_stored() would also overwrite
    // template edits, which have nothing to do with this action.
    show_statistics();
    show_numbers();
    notify_info("Erfolg", "Alle Counter wurden zurückgesetzt.", this);
}

void NumberingConfigDialog::save()
{
    // Text left in the builder is saved too, as if it had been taken over: with an offer chosen
    // and edited there, the offer's field receives it. A blank builder is passed over so that it
    // cannot wipe a template. This has to come before templates() collects the fields.
    if (builder_edited_ && !builder_text_->text().trimmed().isEmpty())
        template_fields_.at(from_qt(builder_type_->currentData().toString()))->setText(builder_text_->text());
    const auto edited = templates();
    // All templates are checked before the first one is set, so one invalid text leaves numbering_
    // as it was. Empty ones pass, as they are not stored.
    for (const std::string type : NUMBERED_TYPES) {
        if (const auto& text = edited.at(type); !text.empty() && !sales::is_valid_template(text)) {
            notify_error("Fehler",
                to_qt("Ungültiges Template für " + type + "\n\nWelche Variablen es gibt, steht unter „"
                    + ui_texts::t("dialog_numbering.tab_builder") + "“."),
                this);
            return;
        }
    }
    for (const auto& [type, text] : edited)
        if (!text.empty())
            numbering_.set_template(type, text);
    // If this fails, the fields keep the user's text and still differ from stored_templates_.
    if (!check_stored("Speichern"))
        return;
    load_stored();
    notify_info("Erfolg", "Konfiguration wurde gespeichert.", this);
}

// Finds out whether a change has reached the files by building a second Numbering and comparing it
// with the one in use. True means that both agree; false has already been reported to the user, so
// callers just return.
bool NumberingConfigDialog::check_stored(const std::string& action)
{
    // Comes before the second object is made, so that it does not start from cached values.
    sales::reset_numbering_cache();
    sales::Numbering stored;
    const auto counters
        = [](const auto& numbering) { return numbering.get_counter_statistics().total_counters; };
    // The exported text and the total of the counters must both match, and the files must be
    // writable. A different total alone, say 3 against 0 after a reset, is enough to fail.
    if (stored.is_writable() && stored.export_config() == numbering_.export_config()
        && counters(stored) == counters(numbering_)) {
        // From here on the dialog works with the state that was read back. After a failure
        // numbering_ keeps the change in memory instead.
        numbering_ = std::move(stored);
        return true;
    }
    LOG.error("{}: die Dateien der Nummerierung wurden nicht geschrieben", action);
    notify_error("Fehler",
        to_qt(action) + " fehlgeschlagen: Die Dateien der Nummerierung konnten nicht geschrieben werden.",
        this);
    return false;
}

void NumberingConfigDialog::reject()
{
    // Builder text that was not taken over counts as a change, even though the template fields are
    // still the same. After a successful save both conditions are false and no question appears.
    const bool has_changes = builder_edited_ || templates() != stored_templates_;
    if (!has_changes || notify_confirm("Abbrechen", "Änderungen verwerfen?", this, {.loses_data = true}))
        QDialog::reject();
}

void NumberingConfigDialog::closeEvent(QCloseEvent* event)
{
    QDialog::reject();
    event->accept();
}

void open_numbering_config(const OpenDocument& document, QWidget* parent)
{
    const auto& form = document.form();
    // The document type stays empty and the stage is fixed at "01"; blank values from the form are
    // filled in by preview_page(). exec() blocks until the dialog is closed.
    NumberingConfigDialog({"", document.parties().buyer.customer_number, form.tool_number, form.project_ref,
                              form.doc_date, "01", {}},
        parent)
        .exec();
    // Done however the dialog ended, because an import or a reset is in force even if the user
    // then cancels.
    sales::reset_numbering_cache();
}

}
