/*
 * Builds the editor's page, a title row with commands above a scrolling form of cards, and keeps
 * it in step with the record. show_record fills the fields from the record and ends in refresh,
 * which updates what depends on the values. While the view is hidden both put the drawing off by
 * setting is_outdated_, and showEvent catches up. Positions also go the other way: take_positions
 * has their card hand them over. The cards are made once, and arrange moves them between two
 * layouts.
 */
#include "ui/editor/editor_view.h"

#include "foundation/settings/ui_texts.h"
#include "sales/form/editor_state.h"
#include "sales/form/form_export.h"
#include "ui/contracts/workflow_access.h"
#include "ui/editor/advanced_tabs.h"
#include "ui/editor/dialogs/numbering_dialog.h"
#include "ui/editor/dialogs/spec_dialog.h"
#include "ui/editor/document_bar.h"
#include "ui/editor/document_data_card.h"
#include "ui/editor/load.h"
#include "ui/editor/output.h"
#include "ui/editor/positions_card.h"
#include "ui/editor/save.h"
#include "ui/editor/texts_card.h"
#include "ui/widgets/dialogs/typing_on.h"
#include "ui/widgets/look/cut_label.h"
#include "ui/widgets/look/entry_menu.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/scroll_page.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QGridLayout>
#include <QMenu>
#include <QPushButton>
#include <QScrollArea>

namespace orvedo::ui {

namespace {

constexpr int LEFT_COLUMN_WIDTH = 400;
constexpr int WIDE = 1270; // from here on the positions have room for all their columns beside the data

}

EditorView::EditorView(const FormContext& context) : context_(context)
{
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(build_title_row());
    column->addWidget(build_form(), 1);
}

// The commands hold the document by reference, so it has to outlive this view.
QWidget* EditorView::build_title_row()
{
    auto* row = make_title_row();
    title_ = named(new CutLabel("body", "Kein Dokument geöffnet"), "document_title");
    row->addWidget(
        make_label(to_qt(ui_texts::t("tab_titles.document_editor", "Dokumenteditor")), TextRole::page_title));
    row->addSpacing(GAP_CARD);
    row->addWidget(title_, 1);

    auto& shown = context_.document;
    pdf_ = add_command(row, "create_pdf", "PDF", [&shown] { create_pdf(shown); });
    save_ = add_command(row, "save_document", "Speichern", [&shown] { save_open_document(shown); });
    row->addSpacing(GAP);
    new_ = add_command(row, "new_document", "Neu", [&shown] { start_new_document(shown); });
    add_command(row, "open_document", "Laden", [&shown] { shown.app().show_neighbour<WorkflowAccess>(); });
    close_ = add_command(row, "close_document", "Schließen", [&shown] { close_open_document(shown); });
    more_ = add_command(row, "more_commands", "Mehr…", [this] { show_more_menu(); });
    spec_mark_ = named(make_label("✅ Spec", TextRole::caption), "excel_spec_status");
    row->addWidget(spec_mark_);
    set_tone(pdf_, Tone::success);
    press_on_save_key(save_, this);
    return row->parentWidget();
}

// The name serves twice, for the button and for guarded, which wraps the action.
QPushButton* EditorView::add_command(
    QHBoxLayout* row, const char* name, const QString& text, std::function<void()> action)
{
    auto* button = make_button(name, text, Tone::normal, Emphasis::soft, Place::bar);
    connect(button, &QPushButton::clicked, this, guarded(name, std::move(action)));
    row->addWidget(button);
    return button;
}

// Positions, data and texts get their parent here but no place yet: grid_ stays empty until
// arrange runs from resizeEvent.
QWidget* EditorView::build_form()
{
    auto* page = new ScrollPage;
    area_ = page;
    inputs_ = named(page->widget(), "document_form");
    auto* column = page->column();
    bar_ = new DocumentBar(context_);
    data_ = new DocumentDataCard(context_);
    texts_ = new TextsCard(context_);
    positions_ = new PositionsCard(context_);
    advanced_ = new AdvancedTabs(context_);
    grid_ = new QGridLayout;
    grid_->setSpacing(GAP_CARD);
    column->addWidget(bar_);
    // The Tab key follows the order in which they come to the page: after the customer the user writes what
    // he gets.
    for (QWidget* card :
        {static_cast<QWidget*>(positions_), static_cast<QWidget*>(data_), static_cast<QWidget*>(texts_)})
        card->setParent(inputs_);
    // The stretch gives spare height to the cards in the grid and not to the bar or the tabs.
    column->addLayout(grid_, 1);
    column->addWidget(advanced_);
    return area_;
}

void EditorView::resizeEvent(QResizeEvent* event)
{
    QWidget::resizeEvent(event);
    arrange();
}

// is_put_away_ has to fall first, or show_record would put itself off again. If nothing was marked
// while the view was hidden, nothing is drawn anew.
void EditorView::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    is_put_away_ = false;
    if (std::exchange(is_outdated_, false))
        guarded("editor.show", [this] { show_record(); })();
}

void EditorView::hideEvent(QHideEvent* event)
{
    QWidget::hideEvent(event);
    is_put_away_ = true;
}

// Runs at each resize but moves the cards only when the width crosses WIDE: 1269 is narrow, 1270
// is wide.
void EditorView::arrange()
{
    const bool wide = width() >= WIDE;
    if (arranged_ == int(wide))
        return;
    arranged_ = wide;
    // A widget taken out of a Qt layout keeps its parent, so the cards lose only their place.
    for (QWidget* card :
        {static_cast<QWidget*>(data_), static_cast<QWidget*>(texts_), static_cast<QWidget*>(positions_)})
        grid_->removeWidget(card);
    data_->setFixedWidth(LEFT_COLUMN_WIDTH);
    // Wide puts data above texts on the left and positions across both rows on the right. Narrow
    // puts positions across both columns, with data and texts side by side below.
    if (wide) {
        texts_->setFixedWidth(LEFT_COLUMN_WIDTH);
        grid_->addWidget(data_, 0, 0);
        grid_->addWidget(texts_, 1, 0);
        grid_->addWidget(positions_, 0, 1, 2, 1);
    } else {
        // setFixedWidth sets minimum and maximum alike, so both have to be undone before the texts
        // can grow. data_ keeps its 400 in either layout.
        texts_->setMinimumWidth(0);
        texts_->setMaximumWidth(QWIDGETSIZE_MAX);
        grid_->addWidget(positions_, 0, 0, 1, 2);
        grid_->addWidget(data_, 1, 0);
        grid_->addWidget(texts_, 1, 1);
    }
    // Spare height goes to the row of the texts when wide and to the positions when narrow. Spare
    // width goes to column 1, which holds the positions or the texts.
    grid_->setRowStretch(0, wide ? 0 : 1);
    grid_->setRowStretch(1, wide ? 1 : 0);
    grid_->setColumnStretch(1, 1);
}

void EditorView::show_more_menu()
{
    auto& shown = context_.document;
    // The menu lives on the stack, which is enough because exec returns only once it is closed.
    QMenu menu(this);
    menu.addAction("E-Rechnung (XR)", this,
        guarded("editor.xrechnung", [&shown] { show_einvoice_form(shown, EInvoiceView::xrechnung); }));
    menu.addAction("E-Rechnung (ZUGFeRD)", this,
        guarded("editor.zugferd", [&shown] { show_einvoice_form(shown, EInvoiceView::zugferd); }));
    menu.addSeparator();
    menu.addAction(
        "Dokument schließen", this, guarded("editor.close", [&shown] { close_open_document(shown); }));
    menu.addSeparator();
    menu.addAction(
        "Excel-Spec", this, guarded("editor.spec", [this, &shown] { SpecDialog(shown, window()).exec(); }));
    menu.addAction("Nr-Cfg", this,
        guarded("editor.numbering", [this, &shown] { open_numbering_config(shown, window()); }));
    menu.exec(below(*more_));
}

void EditorView::show_record()
{
    // Hidden, this only leaves the mark; shown, it clears it, since the whole record is drawn
    // below.
    is_outdated_ = is_put_away_;
    if (is_put_away_)
        return;
    context_.binding.show_record();
    // Has to come before refresh, which begins by taking the positions from this card.
    positions_->show_positions();
    advanced_->show_record();
    refresh();
}

void EditorView::refresh()
{
    // Stands before the check for hidden, so the positions are taken even when nothing is drawn.
    take_positions();
    // An earlier mark is kept, as only show_record draws everything.
    is_outdated_ = is_outdated_ || is_put_away_;
    if (is_put_away_)
        return;
    context_.binding.show_record(); // some values stand at two places
    const auto& state = context_.document.state();
    title_->show_text(to_qt(sales::editor_title(context_.form, state)));
    // Neu and Laden are left out, because they are the way to a document when none is open.
    for (auto* command : {pdf_, save_, close_, more_})
        command->setEnabled(state.active);
    // One button stands out as the next step: Speichern while a document is open, Neu while none
    // is.
    set_tone(save_, Tone::info, state.active ? Emphasis::filled : Emphasis::soft);
    set_tone(
        new_, state.active ? Tone::normal : Tone::info, state.active ? Emphasis::soft : Emphasis::filled);
    // Disabling the parent covers the cards inside. Fields that a card switched off itself stay
    // off when the parent is enabled again.
    inputs_->setEnabled(state.active);
    spec_mark_->setVisible(context_.form.has_excel_spec);
    bar_->refresh();
    data_->refresh();
    positions_->show_totals();
    advanced_->refresh();
}

// Runs while the view is hidden too, since it does not look at is_put_away_.
void EditorView::refresh_lists()
{
    bar_->refresh_lists();
    positions_->refresh_presets();
}

void EditorView::take_positions()
{
    positions_->take_positions();
}

void EditorView::take_tax_away()
{
    // Taken first, so that the defaults below meet the positions as they stand on the card.
    take_positions();
    if (sales::apply_smallbusiness_defaults(context_.form) && !is_put_away_)
        positions_->show_untaxed();
}

void EditorView::focus_first_field()
{
    // The bar is at the top of the page, so the page scrolls there before the customer gets the
    // focus.
    area_->ensureVisible(0, 0);
    bar_->focus_customer();
}

void EditorView::add_position()
{
    positions_->add_position();
}

}
