/*
 * Builds the bar above the list of contacts from four groups in a grid of two by two. The search,
 * status, type, finance and sort controls are bound to the fields of the view that the owner
 * passes in, and a change there comes out as changed(). The list of saved views is not bound: it
 * and the buttons only send signals, and the owner answers with show_view_names() or show_view().
 * When the width changes, two of the groups trade places.
 */
#include "ui/contacts/contact_filter_bar.h"

#include "foundation/settings/ui_texts.h"
#include "ui/contacts/contact_rows.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/widget_habits.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QLineEdit>
#include <QPushButton>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

constexpr int TWO_GROUPS_WIDTH = 1240; // on narrower windows each group becomes one line

// The key is completed here: "sort.label" is looked up as "contacts.finance.sort.label", with the
// fallback as the text where there is none.
QString text(const char* key, const char* fallback)
{
    return to_qt(ui_texts::t(fmt::format("contacts.finance.{}", key), fallback));
}

QHBoxLayout* make_row(QWidget* group)
{
    auto* row = new QHBoxLayout(group);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP);
    return row;
}

// As wide as that many letters, less where there is no room.
QComboBox* make_list(const char* name, int letters)
{
    auto* list = named(new QComboBox, name);
    // The width follows from the number of letters and not from the longest entry, so a long name
    // of a saved view does not widen the bar.
    list->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    list->setMinimumContentsLength(letters);
    list->setMinimumWidth(90);
    set_place(list, Place::bar);
    return list;
}

}

// The order of the members in the class matters: make_finance_group() uses view_, binding_ and
// finance_controls_, and make_view_group() uses views_, so these have to be declared before
// finance_ and view_group_. The view is kept by reference and must outlive the bar.
ContactFilterBar::ContactFilterBar(ContactsSavedView& view, QWidget* parent)
    : QFrame(parent), view_(view), binding_([this] { emit changed(); }), views_(make_list("views", 24)),
      grid_(new QGridLayout(this)), finance_(make_finance_group()), view_group_(make_view_group())
{
    setProperty("role", "bar");
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    grid_->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
    grid_->setHorizontalSpacing(GAP_PAGE);
    grid_->setVerticalSpacing(GAP);
    grid_->setColumnStretch(0, 1);
    // This is the wide arrangement. resizeEvent() relies on cell (0, 1) being filled from here on.
    grid_->addWidget(make_search_group(), 0, 0);
    grid_->addWidget(finance_, 1, 0);
    grid_->addWidget(view_group_, 0, 1);
    grid_->addWidget(make_sort_group(), 1, 1);
    // Comes last, when the controls of every group are bound; one bound later would not show the
    // view's value yet.
    binding_.show_record();
}

QWidget* ContactFilterBar::make_search_group()
{
    auto* type = make_list("filter_type", 10);
    // The words are more than labels: shows() compares the view's type with "Kunden" and
    // "Lieferanten", and read_contacts() its status with "Archiviert" and "Aktiv". Change them in
    // both places or the filters stop working.
    type->addItems({"Alle", "Kunden", "Lieferanten"});
    binding_.bind(type, view_.type);
    auto* status = make_list("filter_status", 10);
    status->addItems({"Aktiv", "Archiviert"});
    binding_.bind(status, view_.status);
    auto* search = make_search_field("search");
    search->setPlaceholderText("Suche: Name, Nummer, E-Mail...");
    search->setAccessibleName("Suche");
    search->setClearButtonEnabled(true);
    set_place(search, Place::bar);
    binding_.bind(search, view_.search);
    auto* reload = make_icon_button("reload", "↻", "Liste neu laden", Tone::normal, Place::bar);
    connect(reload, &QPushButton::clicked, this, &ContactFilterBar::reload_wanted);

    auto* group = new QWidget;
    auto* row = make_row(group);
    row->addWidget(captioned("Typ:", type));
    row->addWidget(captioned("Status:", status));
    row->addWidget(search, 1, Qt::AlignBottom);
    row->addWidget(reload, 0, Qt::AlignBottom);
    return group;
}

QCheckBox* ContactFilterBar::make_check(const char* name, const char* fallback, bool& field)
{
    // The name serves twice, for the widget and for its text: "overdue" leads to the key
    // "filters.overdue".
    auto* box = named(new QCheckBox(text(fmt::format("filters.{}", name).c_str(), fallback)), name);
    set_place(box, Place::bar);
    binding_.bind(box, field);
    // Enrols the box with set_figures_known(), which switches it off while there are no figures.
    finance_controls_.push_back(box);
    return box;
}

QWidget* ContactFilterBar::make_finance_group()
{
    auto* boxes = new QWidget;
    auto* row = make_row(boxes);
    row->setSpacing(GAP_PAGE);
    row->addWidget(make_check("has_open", "hat OP", view_.finance_has_open));
    row->addWidget(make_check("overdue", "überfällig", view_.finance_overdue));
    row->addWidget(make_check("dunning_level_ge_1", "Mahnstufe ≥ 1", view_.finance_dunning));
    row->addStretch();
    return captioned(text("filters.label", "Finanzfilter:"), boxes);
}

QWidget* ContactFilterBar::make_view_group()
{
    auto* group = new QWidget;
    auto* row = make_row(group);
    row->addWidget(captioned("Ansicht:", views_), 1);
    // The signals are passed on as they are, so each button needs only its name, label and signal.
    const auto add = [&](const char* name, const char* label, auto signal) {
        auto* button = make_button(name, label, Tone::normal, Emphasis::soft, Place::bar);
        connect(button, &QPushButton::clicked, this, signal);
        row->addWidget(button, 0, Qt::AlignBottom);
    };
    add("save_view", "Ansicht speichern", &ContactFilterBar::save_wanted);
    add("rename_view", "Umbenennen", &ContactFilterBar::rename_wanted);
    add("delete_view", "Löschen", &ContactFilterBar::delete_wanted);
    // textActivated comes only when the user picks an entry. Filling the list in show_view_names()
    // therefore does not send view_chosen.
    connect(views_, &QComboBox::textActivated, this, &ContactFilterBar::view_chosen);
    return group;
}

QWidget* ContactFilterBar::make_sort_group()
{
    auto* sort = make_list("finance_sort", 24);
    sort->addItem("Standard", STANDARD_SORT);
    // The second argument is the key that sorted() in contact_rows.cpp compares letter by letter;
    // the label can change freely, the key only together with that code.
    sort->addItem("Überfälliger Betrag absteigend", "overdue_amount_total desc");
    sort->addItem("Offener Betrag absteigend", "open_amount_total desc");
    sort->addItem("Letzte Mahnung absteigend", "last_dunning_date desc");
    binding_.bind(sort, view_.finance_sort);
    finance_controls_.push_back(sort);
    auto* group = new QWidget;
    auto* row = make_row(group);
    row->addWidget(captioned(text("sort.label", "Sortierung:"), sort));
    row->addStretch();
    return group;
}

void ContactFilterBar::show_view_names(const std::vector<std::string>& names, const std::string& current)
{
    views_->clear();
    for (const auto& name : names)
        views_->addItem(to_qt(name));
    // Adding the first entry to an empty list selects it, so the selection is set afterwards. For
    // a name that is not in the list findText() gives -1, which leaves nothing selected.
    views_->setCurrentIndex(views_->findText(to_qt(current)));
}

void ContactFilterBar::set_figures_known(bool known)
{
    // Only the controls are switched off, the view keeps its values; shows() and sorted()
    // disregard them as long as they get no figures.
    for (auto* control : finance_controls_)
        control->setEnabled(known);
}

void ContactFilterBar::resizeEvent(QResizeEvent* event)
{
    QFrame::resizeEvent(event);
    const bool wide = width() >= TWO_GROUPS_WIDTH;
    auto* beside_search = wide ? view_group_ : finance_;
    // Most resizes do not cross the limit, and then the layout is left alone. At 1240 the view
    // group stands beside the search, at 1239 the finance filters.
    if (grid_->itemAtPosition(0, 1)->widget() == beside_search)
        return;
    // Both are taken out before either is put back, as they trade cells and would otherwise share
    // one for a moment. removeWidget() does not delete them; they remain children of the bar.
    for (auto* group : {finance_, view_group_})
        grid_->removeWidget(group);
    grid_->addWidget(beside_search, 0, 1);
    grid_->addWidget(wide ? finance_ : view_group_, 1, 0);
}

}
