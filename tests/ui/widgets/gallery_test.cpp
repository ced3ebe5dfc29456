/*
 * Builds pages of controls, a document list, findings, positions and dialogs, and shows them in
 * the default and in the dark theme. The builder functions return widgets without a parent, which
 * the tests put into a layout or hold themselves. All tests but the one for the dialogs measure
 * the widgets for text that is cut off. Sizes are settled only after show and a run of the event
 * loop, so both come before the measuring. Pictures are a by-product that needs an environment
 * variable.
 */
#include "application.h"

#include "foundation/json_access.h"
#include "ui/widgets/dialogs/contact_picker.h"
#include "ui/widgets/dialogs/findings_dialog.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/save_as_dialogs.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/lists/findings_list.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/marked_field.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/positions/allowance_dialog.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTabBar>
#include <QTableView>
#include <QTimer>
#include <QVBoxLayout>

using namespace orvedo;
using namespace orvedo::ui;

namespace {

// Makes one row per tone with a soft, a filled and a disabled button. The buttons pass to the card
// through its layout, and the card passes to the caller.
QWidget* buttons()
{
    auto* card = new Card(QStringLiteral("Buttons"));
    const std::pair<const char*, Tone> tones[] = {{"Generieren", Tone::normal},
        {"Neue Rechnung", Tone::accent}, {"Bearbeiten", Tone::info}, {"PDF", Tone::success},
        {"Rabatte/Zuschläge", Tone::warning}, {"Zurücksetzen", Tone::danger}, {"Als Vorlage", Tone::quiet}};
    for (const auto& [text, tone] : tones) {
        auto* row = new QHBoxLayout;
        for (const Emphasis emphasis : {Emphasis::soft, Emphasis::filled})
            row->addWidget(make_button("button", QString::fromUtf8(text), tone, emphasis));
        // Takes the default emphasis of make_button, to show the tone on a button that cannot be
        // pressed.
        auto* disabled = make_button("button", QString::fromUtf8(text), tone);
        disabled->setEnabled(false);
        row->addWidget(disabled);
        card->body()->addLayout(row);
    }
    return card;
}

// Puts the states of a field under each other: filled, empty with a placeholder, wrong, read-only,
// disabled and with each of four marks. The fields come to belong to the form as they are added,
// and the caller owns the card.
QWidget* fields()
{
    auto* card = new Card(QStringLiteral("Fields"));
    auto* form = new FormColumn;
    const auto line = [](const char* text) { return new QLineEdit(QString::fromUtf8(text)); };
    auto* empty = line("");
    empty->setPlaceholderText(QStringLiteral("Interne Notiz"));
    auto* wrong = line("31.02.2026");
    // The frame comes from this call and not from the impossible date in the text.
    set_invalid(wrong, true);
    auto* read_only = line("logo.png");
    read_only->setReadOnly(true);
    auto* disabled = line("Hellweg 18");
    disabled->setEnabled(false);
    auto* choice = new QComboBox;
    choice->addItems({QStringLiteral("Entwurf"), QStringLiteral("Final")});
    form->add(QStringLiteral("Straße *:"), line("Hellweg 18"));
    form->add(QStringLiteral("Notiz:"), empty);
    // The same number stands under all four marks, so these rows differ in nothing but the mark.
    for (const Mark value : {Mark::ok, Mark::wrong, Mark::unusual, Mark::empty}) {
        auto* marked = line("02999 4410");
        // The mark is made for its field and then also handed to the form, which places it in the
        // same row.
        auto* mark = new FieldMark(marked);
        mark->set(value);
        form->add(QStringLiteral("Telefon:"), marked, mark);
    }
    form->add(QStringLiteral("Datum:"), wrong, make_button("today", QStringLiteral("Heute")));
    auto* date = named(new QLineEdit, "date");
    date->setText(QStringLiteral("2026-04-14"));
    form->add(QStringLiteral("Fällig am:"), date);
    form->add(QStringLiteral("Logo:"), read_only);
    form->add(QStringLiteral("Ort:"), disabled);
    form->add(QStringLiteral("Status:"), choice);
    auto* text = new QPlainTextEdit(QStringLiteral("Sehr geehrte Damen und Herren,"));
    text->setFixedHeight(64);
    form->add(QStringLiteral("Text:"), text);
    auto* check = new QCheckBox(QStringLiteral("Als Standardprofil"));
    check->setChecked(true);
    form->add_wide(check);
    form->add_wide(new QCheckBox(QStringLiteral("Export")));
    card->body()->addWidget(form);
    card->body()->addStretch();
    return card;
}

QWidget* labels()
{
    auto* card = new Card(QStringLiteral("Type, chips and tabs"));
    const std::pair<const char*, TextRole> roles[] = {{"4.217,17 €", TextRole::value},
        {"Dokumenten-Workflows", TextRole::page_title}, {"6008.25", TextRole::total},
        {"Positionen", TextRole::card_title}, {"Lüttmoor Bäckerei KG", TextRole::body},
        {"Dokumentdatum:", TextRole::muted}, {"Alle Angaben in EUR", TextRole::caption}};
    for (const auto& [text, role] : roles)
        card->body()->addWidget(make_label(QString::fromUtf8(text), role));
    auto* chips = new QHBoxLayout;
    // The tone is derived from the status by the same function that colours the chips in the list
    // below, so the two agree.
    for (const char* status : {"DRAFT", "FINAL", "SENT", "ARCHIVED", "CANCELED"})
        chips->addWidget(new StatusChip(QLatin1String(status), document_status_tone(QLatin1String(status))));
    card->body()->addLayout(chips);
    for (const TabLook look : {TabLook::main, TabLook::sub, TabLook::text, TabLook::segments}) {
        auto* tabs = new QTabBar;
        set_tab_look(tabs, look);
        for (const char* text : {"Dashboard", "Dokumenteditor", "Kontakte"})
            tabs->addTab(QLatin1String(text));
        // The middle one of three is current, so a resting tab is seen on either side of it.
        tabs->setCurrentIndex(1);
        // Aligned to the left, a tab bar keeps its own width and is not stretched across the card.
        card->body()->addWidget(tabs, 0, Qt::AlignLeft);
    }
    return card;
}

QWidget* bar()
{
    auto* toolbar = new Toolbar;
    toolbar->add(new QLineEdit(QStringLiteral("RE-2026-0042")));
    auto* choice = new QComboBox;
    choice->addItem(QStringLiteral("Rechnung"));
    toolbar->add(choice);
    // These symbols lie outside Latin-1, hence fromUtf8: QLatin1String would turn each of their
    // bytes into a character of its own.
    for (const char* symbol : {"💾", "🗑️", "🔄", "…", "⚙", "✖", "▼", "↻"})
        toolbar->add(make_icon_button("icon", QString::fromUtf8(symbol), QString::fromUtf8(symbol)));
    // Takes the free room, which pushes the save button to the right edge.
    toolbar->row()->addStretch();
    toolbar->add(make_button("save", QStringLiteral("Speichern"), Tone::info, Emphasis::filled));
    return toolbar;
}

// Fills a list with six rows that differ only in their status, FINAL being there twice. The caller
// owns the view.
QWidget* list()
{
    std::vector<ColumnDef> columns{{.id = "type", .label = "Typ", .width = 150},
        {.id = "number", .label = "Nummer"},
        {.id = "customer", .label = "Kunde", .width = 180, .stretch = true}, {.id = "date", .label = "Datum"},
        {.id = "amount", .label = "Betrag", .anchor = Anchor::right},
        {.id = "status", .label = "Status", .width = 100, .anchor = Anchor::center},
        {.id = "dunning", .label = "Mahn", .width = 60, .anchor = Anchor::center}};
    // Reached by index, so this line and the next depend on the order above: 5 is status and 6 is
    // dunning. Both have to be set before the columns are moved into the view.
    columns[5].chip = [](const Json& row) { return document_status_tone(to_qt(text_at(row, "status"))); };
    // Does not look at the row, so each one gets the same mark.
    columns[6].mark = [](const Json&) { return Tone::danger; };
    auto* view = new DocumentListView(std::move(columns),
        {.header_text = QStringLiteral("Dokumente"),
            .filter_defs
            = {{"status", "Status:", FilterDef::Kind::dropdown, {{"", "Alle"}, {"FINAL", "Final"}}},
                {"open", "Nur offene:", FilterDef::Kind::checkbox}}});
    std::vector<Json> rows;
    for (const char* status : {"DRAFT", "FINAL", "SENT", "ARCHIVED", "CANCELED", "FINAL"})
        rows.push_back({{"type", "Auftragsbestätigung"}, {"number", "RE-2026-0042"},
            {"customer", "Lüttmoor Bäckerei KG"}, {"date", "2026-04-13"}, {"amount", "1284.61 EUR"},
            {"status", status}, {"dunning", "D1"}});
    view->set_data(std::move(rows));
    view->refresh();
    // Comes last, because index 1 needs a row to point to.
    view->select_by_index(1);
    return view;
}

// Does nothing unless ORVEDO_GALLERY is set, so an ordinary run leaves no pictures. Widget and
// theme make up the name, for example controls-dark.png. The folder has to exist already, as
// saving a pixmap does not create it.
void save_picture(QWidget& widget, const char* name, const char* theme)
{
    const QString folder = qEnvironmentVariable("ORVEDO_GALLERY");
    if (!folder.isEmpty())
        widget.grab().save(
            QStringLiteral("%1/%2-%3.png").arg(folder, QLatin1String(name), QLatin1String(theme)));
}

// Fails for a label that is too small for its text. With word wrap the width is given and the
// height has to suffice for it; without, the whole text has to fit beside itself, so the width is
// compared with the size hint.
void expect_readable(const QWidget& widget)
{
    for (const auto* label : widget.findChildren<QLabel*>()) {
        // isVisibleTo asks whether the label would be seen if the widget were, so hidden parts are
        // passed over. They may never have been laid out, and their sizes would mean nothing.
        if (!label->isVisibleTo(&widget) || label->text().isEmpty())
            continue;
        if (label->wordWrap())
            EXPECT_GE(label->height(), label->heightForWidth(label->width())) << label->text().toStdString();
        else
            EXPECT_GE(label->width(), label->sizeHint().width()) << label->text().toStdString();
    }
}

// Compares the bare text with the column and leaves padding and marks out of account. It therefore
// finds text that cannot fit, but not text that is merely tight.
void expect_readable_cells(const QTableView& table)
{
    const auto& model = *table.model();
    // Without rows the loops below would pass without having checked anything. A failure here
    // leaves this function but not the test that called it.
    ASSERT_GT(model.rowCount(), 0);
    for (int column = 0; column < model.columnCount(); ++column)
        for (int row = 0; row < model.rowCount(); ++row) {
            const auto text = model.index(row, column).data().toString();
            EXPECT_GE(table.columnWidth(column), table.fontMetrics().horizontalAdvance(text))
                << text.toStdString();
        }
}

class Gallery : public orvedo::ui::test::WidgetTest { };

}

// Pictures of everything in both themes, for the eye: set ORVEDO_GALLERY to a folder.
TEST_F(Gallery, ShowsEveryControlInBothThemes)
{
    for (const char* theme : {"default", "dark"}) {
        // Comes before the page is built, so its widgets are created under the theme they are
        // shown in.
        apply_theme(theme);
        QWidget page;
        page.setObjectName(QStringLiteral("page"));
        auto* columns = new QHBoxLayout;
        columns->setSpacing(GAP_CARD);
        // columns has no parent widget yet. The cards come to belong to the page when it is added
        // to layout below, and are deleted with the page at the end of the round.
        for (QWidget* card : {buttons(), fields(), labels()})
            columns->addWidget(card);
        auto* layout = new QVBoxLayout(&page);
        layout->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
        layout->addWidget(bar());
        layout->addLayout(columns);
        page.resize(1200, 560);
        page.show();
        QApplication::processEvents();

        // The minimum size hint is the least a button needs for its content, so a narrower one
        // cuts its text.
        for (const QPushButton* button : page.findChildren<QPushButton*>())
            EXPECT_GE(button->width(), button->minimumSizeHint().width()) << button->text().toStdString();
        save_picture(page, "controls", theme);
    }
}

TEST_F(Gallery, ShowsTheListInBothThemes)
{
    for (const char* theme : {"default", "dark"}) {
        apply_theme(theme);
        // Nothing else owns the view, so it is deleted at the end of each round, before the next
        // theme is applied.
        const std::unique_ptr<QWidget> view(list());
        view->resize(960, 420);
        view->show();
        QApplication::processEvents();
        expect_readable_cells(*view->findChild<QTableView*>());
        save_picture(*view, "list", theme);
    }
}

TEST_F(Gallery, ShowsFindingsInBothThemes)
{
    using einvoice::Severity;
    for (const char* theme : {"default", "dark"}) {
        apply_theme(theme);
        FindingsList list;
        list.resize(900, 300);
        list.show();
        // One finding has a path of four steps with a long message, the other a short place that
        // is no path, so both kinds are laid out in one list.
        list.show_findings({{.severity = Severity::error,
                                .rule = "BR-CO-15",
                                .place = "/a:Invoice[1]/a:SupplyChainTradeTransaction[1]"
                                         "/a:ApplicableHeaderTradeSettlement[1]"
                                         "/a:SpecifiedTradeSettlementHeaderMonetarySummation[1]",
                                .message = "Der Rechnungsbetrag mit Umsatzsteuer (BT-112) muss der Summe aus "
                                           "Nettobetrag (BT-109) und Umsatzsteuer (BT-110) entsprechen."},
            {.severity = Severity::warning,
                .rule = "BR-DE-21",
                .place = "lines[0].Itemname",
                .message = "Die Kennung der Spezifikation entspricht nicht der aktuellen Fassung."}});
        QApplication::processEvents();
        expect_readable(list);
        save_picture(list, "findings", theme);
    }
}

TEST_F(Gallery, ShowsThePositionsInBothThemes)
{
    // The same row is shown three times in both themes. Its description has a line break, its unit
    // is not plain ASCII, and it carries an allowance of 5 percent.
    sales::PositionRow row;
    row.description = "Wände spachteln, schleifen\nBüroetage, 1. OG";
    row.quantity = 186;
    row.unit = "m²";
    row.unit_price = 14.5;
    row.tax_rate = 19.0;
    row.line_allowances = Json::array({{{"percent", 5}}});
    for (const char* theme : {"default", "dark"}) {
        apply_theme(theme);
        Card card(QStringLiteral("Positionen"));
        auto* table = new PositionsTable;
        card.body()->addWidget(table);
        table->set_data({row, row, row});
        // Index 2 is the last of the three rows, so two without a message stand above it for
        // comparison.
        table->set_row_validation_status(2, QStringLiteral("Menge fehlt"));
        card.resize(960, 460);
        card.show();
        QApplication::processEvents();
        // processEvents does not carry out deleteLater here, so widgets that have been replaced
        // would still be found as children. They have to be gone before the button is looked up
        // and the labels are measured.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        // findChild takes the first match, so a single button is pressed although there are three
        // rows.
        table->findChild<QPushButton*>(QStringLiteral("toggle_details"))->click();
        // What the click brought into sight gets its size only now, and expect_readable relies on
        // that.
        QApplication::processEvents();
        expect_readable(card);
        save_picture(card, "positions", theme);
    }
}

// Each opens for a moment: its picture is taken and it is closed.
TEST_F(Gallery, ShowsTheDialogsInBothThemes)
{
    // Parent of all the dialogs and context of the timers, so it is made once and outlives both
    // rounds.
    QWidget root;
    root.resize(1000, 640);
    root.show();
    // The timer has to be started before open, which blocks until the dialog is gone. Its function
    // copies name and theme, which are pointers to literals and so stay valid. The 50 ms give the
    // dialog time to come up before its picture is taken.
    const auto show = [&](const char* name, const char* theme, const auto& open) {
        QTimer::singleShot(50, &root, [=] {
            QWidget* dialog = QApplication::activeModalWidget();
            ASSERT_TRUE(dialog) << name;
            save_picture(*dialog, name, theme);
            // Ends the dialog's event loop, so that open returns. Its result is not looked at.
            dialog->close();
        });
        open();
    };
    const Json item{{"amount", 100}, {"reason", "Mengenrabatt"}, {"reason_code", "95"}};
    for (const char* theme : {"default", "dark"}) {
        apply_theme(theme);
        show("question", theme, [&] {
            notify_question(QStringLiteral("Neues Dokument"),
                QStringLiteral(
                    "Es gibt ungespeicherte Änderungen.\n\nMöchten Sie diese verwerfen und fortfahren?"),
                &root);
        });
        show("error", theme, [&] {
            notify_error(QStringLiteral("Fehler"),
                QStringLiteral("Ordner nicht gefunden:\nC:\\Belege\\Ausgang"), &root);
        });
        show("date", theme, [&] { pick_date(&root, QStringLiteral("2026-04-14")); });
        // The dialog is a temporary that lives to the end of the statement, which ask reaches only
        // after the dialog is closed.
        show("save-as", theme, [&] { PresetSaveDialog(QStringLiteral("Preset"), {}, {}, &root).ask(); });
        show("adjustments", theme, [&] {
            // The same item goes into both arrays, so that neither side of the dialog is empty.
            RabatteZuschlaegeDialog({Json::array({item}), Json::array({item})}, {}, &root)
                .show_and_get_result();
        });
        show("check", theme, [&] {
            show_findings_dialog(&root,
                {.title = "Vorprüfung fehlgeschlagen",
                    .verdict = "STATUS: UNGÜLTIG",
                    .explanation = "Kritische Fehler gefunden. Bitte beheben Sie diese.",
                    .figures = {{"Fehler\n(XRechnung)", 1}, {"Fehler\n(Business)", 0},
                        {"Warnungen", 1, Tone::warning}},
                    .groups = {{.heading = "PREFLIGHT-FEHLER (XRechnung P0-Rules)",
                                   .lines = {"Käuferreferenz (BT-10): Die Prüfziffer der Leitweg-ID stimmt "
                                             "nicht."}},
                        {.heading = "WARNUNGEN (bitte prüfen)",
                            .tone = Tone::warning,
                            .lines = {"[BR-DE-27] Die Telefonnummer hat weniger als drei Ziffern."}}}});
        });
        // There is no store here, and the picker has to open all the same.
        show("contacts", theme, [&] { open_contact_picker(&root, nullptr); });
    }
}
