/*
 * Builds the card for the texts printed with a document: a tab and a page for each entry of
 * TEXT_AREAS, a tick box for each entry of TAX_NOTES, and two buttons that load or clear texts.
 * Text fields and ticks are bound straight to members of the form through context.binding. Clicks
 * on ticks and buttons go through the shown document instead, which applies the change to its
 * form. The two tax notes can therefore change both by typing on their page and by their tick.
 */
#include "ui/editor/texts_card.h"

#include "foundation/settings/doc_texts.h"
#include "foundation/text.h"
#include "pdf/letter/default_texts.h"
#include "sales/form/form_texts.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QButtonGroup>
#include <QCheckBox>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QStackedWidget>

namespace orvedo::ui {

namespace {

using Form = sales::EditorForm;

constexpr int LEAST_HEIGHT = 120;
constexpr int TABS_IN_FIRST_ROW = 3;

// Describes a page by data alone; the pointer to member names the string of the form that the page
// edits, so a new text needs only a new line in the table.
struct TextArea {
    const char* title;
    std::string Form::*member;
    const char* object_name;
};

// The order here is the order of the tabs, and an entry's position is also the id of its button
// and the index of its page.
constexpr TextArea TEXT_AREAS[] = {
    {"Einleitung", &Form::text_intro, "text_intro"},
    {"Zahlung", &Form::text_payment, "text_payment"},
    {"Fußzeile", &Form::text_footer, "text_footer"},
    {"Reverse-Charge-Hinweis", &Form::text_reversecharge, "text_reversecharge"},
    {"Export-Hinweis", &Form::text_exportnote, "text_exportnote"},
    {"Notizen", &Form::text_notes, "text_notes"},
};

// Why the customer is charged no VAT.
struct TaxNote {
    const char* caption;
    const char* object_name;
    bool Form::*tick;
    std::string Form::*text;
    // Key of the standard wording, used both to fetch the text and to recognise it again.
    const char* usual;
};

// The click handlers keep references to these entries, so the table must live as long as the card;
// at namespace scope it does.
constexpr TaxNote TAX_NOTES[] = {
    {"RC", "use_default_reversecharge", &Form::use_default_reversecharge, &Form::text_reversecharge,
        "HINT_REVERSE_CHARGE_DEFAULT"},
    {"Export", "use_default_exportnote", &Form::use_default_exportnote, &Form::text_exportnote,
        "HINT_EXPORT_DEFAULT"},
};

// What the user has written himself stays, ticked or not.
void follow_tick(Form& form, const TaxNote& note)
{
    auto& text = form.*note.text;
    const bool is_ticked = form.*note.tick;
    // Only a blank text is filled on ticking, and spaces count as blank. Unticking clears the text
    // only if DefaultTexts knows it under this key, so a changed wording remains. A key without a
    // text yields the fallback " ", which trims to nothing.
    if (is_ticked && trimmed(text).empty())
        text = trimmed(current_doc_texts()->t(note.usual, " ")); // never the name of a missing text
    else if (!is_ticked && pdf::DefaultTexts().has(note.usual, trimmed(text)))
        text.clear();
}

}

TextsCard::TextsCard(const FormContext& context) : Card("Dokument-Texte")
{
    for (const auto& note : TAX_NOTES) {
        auto* box = named(new QCheckBox(note.caption), note.object_name);
        box->setAccessibleName(QString("Standardtext laden: %1").arg(note.caption));
        context.binding.bind(box, context.form.*note.tick);
        // The signal is clicked and not toggled, because setChecked() from code emits only the
        // latter; showing another record must not rewrite its texts. follow_tick reads the tick
        // from the form, so the binding has to have stored it by then.
        connect(
            box, &QCheckBox::clicked, this, guarded("editor.tax_note", [&shown = context.document, &note] {
                shown.change_form([&](Form& form) { follow_tick(form, note); });
            }));
        head()->addWidget(box);
    }
    add_commands(context);
    add_areas(context);
}

void TextsCard::add_commands(const FormContext& context)
{
    auto* row = new QHBoxLayout;
    auto* load = make_button("load_default_texts", "Standardtexte laden");
    auto* clear = make_button("clear_texts", "Texte leeren");
    row->addWidget(load);
    row->addWidget(clear);
    row->addStretch();
    body()->addLayout(row);
    auto& shown = context.document;
    connect(load, &QPushButton::clicked, this,
        guarded("editor.default_texts", [&shown] { shown.load_default_texts(); }));
    connect(clear, &QPushButton::clicked, this,
        guarded("editor.clear_texts", [&shown] { shown.change_form(sales::clear_document_texts); }));
}

// Six names do not fit into one row of tabs at the width of the column.
void TextsCard::add_areas(const FormContext& context)
{
    // A button group is exclusive by default, so checking one tab releases the others.
    auto* group = new QButtonGroup(this);
    auto* pages = new QStackedWidget;
    auto* tabs = new QVBoxLayout;
    tabs->setSpacing(0);
    body()->addLayout(tabs);
    QHBoxLayout* row = nullptr;
    for (const auto& area : TEXT_AREAS) {
        // Taken before the page is added at the end of the pass, so it equals the index that page
        // will get.
        const int index = pages->count();
        // With three to a row, indexes 0 to 2 fill the first row and 3 to 5 the second; index 0
        // also sets row before its first use.
        if (index % TABS_IN_FIRST_ROW == 0) {
            row = new QHBoxLayout;
            row->setSpacing(GAP_SMALL);
            tabs->addLayout(row);
        }
        const auto title = QString::fromUtf8(area.title);
        auto* tab = named(new QPushButton(title), qPrintable(QString("show_") + area.object_name));
        tab->setProperty("text_tab", true);
        tab->setCheckable(true);
        tab->setChecked(index == 0);
        group->addButton(tab, index);
        row->addWidget(tab);
        // The stretch follows indexes 2 and 5 and keeps the tabs to the left. If the number of
        // texts were no multiple of three, the last row would get none.
        if (index % TABS_IN_FIRST_ROW == TABS_IN_FIRST_ROW - 1)
            row->addStretch();

        auto* text = named(new QPlainTextEdit, area.object_name);
        text->setAccessibleName(title);
        // The Tab key moves on to the next field instead of putting a tab character into the text.
        text->setTabChangesFocus(true);
        text->setMinimumHeight(LEAST_HEIGHT);
        context.binding.bind(text, context.form.*area.member);
        pages->addWidget(text);
    }
    // Works without a lookup because button ids and page indexes are the same numbers.
    connect(group, &QButtonGroup::idClicked, pages, &QStackedWidget::setCurrentIndex);
    body()->addWidget(pages, 1);
}

}
