/*
 * Builds the common controls and tells the style sheet how they look through dynamic properties
 * such as "role", "tone" and "place". Properties that may change later go through
 * set_style_property(), which polishes a widget again; a role is set once while the widget is new.
 * Captions of form fields also become their accessible names. The open state of foldable cards
 * lives in one map for the whole program, so a card built anew under the same name finds it again.
 */
#include "ui/widgets/look/controls.h"

#include "ui/widgets/look/symbol_icon.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QCompleter>
#include <QGridLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QStyle>
#include <QTabBar>
#include <map>

namespace orvedo::ui {

namespace {

// The names stand in the order of their enums, as name_of() uses the value as an index without a
// check. A new enum value needs its name at the same place here.
constexpr const char* ROLE_NAMES[]
    = {"body", "muted", "caption", "heading", "section_title", "card_title", "page_title", "total", "value"};
constexpr const char* PLACE_NAMES[] = {"card", "bar", "dialog"};
constexpr const char* LOOK_NAMES[] = {"main", "sub", "text", "segments"};

template <class Enum, size_t Count>
QString name_of(const char* const (&names)[Count], Enum value)
{
    return QLatin1String(names[static_cast<size_t>(value)]);
}

// The style sheet looks at properties when a widget is polished: a later change polishes it again.
void set_style_property(QWidget* widget, const char* property, const QVariant& value)
{
    // Polishing is costly, so an equal value ends here.
    if (widget->property(property) == value)
        return;
    widget->setProperty(property, value);
    // A widget not yet polished reads the property when its turn comes.
    if (widget->testAttribute(Qt::WA_WState_Polished)) {
        widget->style()->unpolish(widget);
        widget->style()->polish(widget);
        widget->update();
    }
}

// Does not polish again, so it suits only widgets that have not been shown.
void set_role(QWidget* widget, const char* role)
{
    widget->setProperty("role", QLatin1String(role));
}

// Which cards are open, by their names.
std::map<QString, bool>& card_states()
{
    // Lasts as long as the program runs and is not stored. Cards of the same name share one state.
    static std::map<QString, bool> cards;
    return cards;
}

template <class Layout>
Layout* bare_layout(Layout* layout, int spacing)
{
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(spacing);
    return layout;
}

// A screen reader names what has the focus: of several fields side by side each one, not the box around them.
void name_fields(QWidget* field, const QString& caption)
{
    // Only direct children, so that parts deep inside a composite field keep their own names.
    auto fields = field->findChildren<QWidget*>(Qt::FindDirectChildrenOnly);
    fields.removeIf(
        [](QWidget* part) { return !qobject_cast<QLineEdit*>(part) && !qobject_cast<QComboBox*>(part); });
    // The field itself is added last; a name given before stays. "Name*:" is read out as "Name".
    for (auto* each : fields << field)
        if (each->accessibleName().isEmpty())
            each->setAccessibleName(QString(caption).remove(':').remove('*').trimmed());
}

}

QPushButton* make_button(const char* name, const QString& text, Tone tone, Emphasis emphasis, Place place)
{
    auto* button = named(new QPushButton(text), name);
    // Buttons in a QDialog are auto-default by themselves, and whichever has the focus would then
    // take Enter.
    button->setAutoDefault(false);
    // Enter in a dialog takes its next step, unless that destroys something or the dialog says otherwise.
    button->setDefault(place == Place::dialog && emphasis == Emphasis::filled && tone != Tone::danger);
    set_tone(button, tone, emphasis);
    set_place(button, place);
    return button;
}

QPushButton* make_icon_button(
    const char* name, const QString& symbol, const QString& description, Tone tone, Place place)
{
    auto* button = make_button(name, {}, tone, Emphasis::soft, place);
    button->setIcon(symbol_icon(symbol));
    button->setIconSize({16, 16});
    // Without a text on the button, the description is all that a screen reader can name.
    button->setAccessibleName(description);
    button->setToolTip(description);
    button->setProperty("square", true);
    return button;
}

void set_tone(QPushButton* button, Tone tone, Emphasis emphasis)
{
    set_style_property(button, "tone", QLatin1String(tone_name(tone)));
    set_style_property(button, "filled", emphasis == Emphasis::filled);
}

void set_place(QWidget* control, Place place)
{
    set_style_property(control, "place", name_of(PLACE_NAMES, place));
}

// The text as it stands: a label with markup of its own says so with `setTextFormat`.
QLabel* make_label(const QString& text, TextRole role)
{
    auto* label = new QLabel(text);
    label->setTextFormat(Qt::PlainText);
    label->setProperty("role", name_of(ROLE_NAMES, role));
    label->setIndent(0);
    return label;
}

StatusChip::StatusChip(const QString& text, Tone tone, QWidget* parent) : QLabel(parent)
{
    setTextFormat(Qt::PlainText);
    setProperty("chip", true);
    setAlignment(Qt::AlignCenter);
    setIndent(0);
    // Keeps a layout from stretching the chip beyond its text.
    setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Fixed);
    set(text, tone);
}

void StatusChip::set(const QString& text, Tone tone)
{
    setText(text);
    set_style_property(this, "tone", QLatin1String(tone_name(tone)));
}

Tone document_status_tone(const QString& status)
{
    static const std::map<QString, Tone> tones{
        {QStringLiteral("DRAFT"), Tone::warning},
        {QStringLiteral("FINAL"), Tone::success},
        {QStringLiteral("SENT"), Tone::info},
        {QStringLiteral("ARCHIVED"), Tone::quiet},
        {QStringLiteral("CANCELED"), Tone::danger},
    };
    // Case does not matter, and an unknown status looks quiet instead of failing.
    const auto found = tones.find(status.toUpper());
    return found == tones.end() ? Tone::quiet : found->second;
}

// head_ is built on head_line_, so head_line_ must be declared before it in the class. The content
// sits in a widget of its own, reached as body_->parentWidget(), which can be hidden while the
// head stays.
Card::Card(const QString& title, QWidget* parent)
    : QFrame(parent), head_line_(new QFrame), head_(new QHBoxLayout(head_line_)),
      title_(make_label(title, TextRole::card_title)), body_(new QVBoxLayout(new QWidget))
{
    set_role(this, "card");
    set_role(head_line_, "card_head");
    head_line_->setFixedHeight(37);
    head_->setContentsMargins(GAP_CARD, 0, GAP_CARD, 0);
    head_->setSpacing(GAP);
    head_->addWidget(title_);
    head_->addStretch();

    auto* outer = bare_layout(new QVBoxLayout(this), 0);
    outer->addWidget(head_line_);
    outer->addWidget(body_->parentWidget()); // a widget, so that fixed rows do not push the title down
    body_->setContentsMargins(GAP_CARD, GAP_CARD, GAP_CARD, GAP_CARD);
    body_->setSpacing(GAP);
    // The label has its text already; this call hides the head line when the title is empty.
    set_title(title);
}

void Card::set_title(const QString& title)
{
    title_->setText(title);
    // The fold button sits in this line too, so a foldable card needs a title to be opened and
    // closed.
    head_line_->setVisible(!title.isEmpty());
}

void Card::make_foldable(const QString& name, bool open)
{
    fold_name_ = name;
    fold_ = make_button("fold", {}, Tone::quiet);
    fold_->setMinimumWidth(96);
    connect(fold_, &QPushButton::clicked, this, [this] { set_open(!is_open()); });
    head_->addWidget(fold_);
    // What the user left under this name wins over `open`, which counts only the first time.
    const auto former = card_states().find(name);
    // Must come after fold_ and fold_name_ are set, since set_open() labels the one and stores the
    // state under the other.
    set_open(former == card_states().end() ? open : former->second);
}

void Card::set_open(bool open)
{
    body_->parentWidget()->setVisible(open);
    // A card that cannot be folded has no name to remember its state by.
    if (!fold_)
        return;
    card_states()[fold_name_] = open;
    fold_->setText(open ? "Ausblenden" : "Anzeigen");
    fold_->setAccessibleName(fold_->text() + ": " + title_->text());
}

bool Card::is_open() const
{
    // isHidden() tells whether the body itself was hidden. isVisible() would also be false while
    // the window is not on screen, and the card would seem closed.
    return !body_->parentWidget()->isHidden();
}

Section::Section(const QString& title, QWidget* parent) : QFrame(parent), body_(new QVBoxLayout(this))
{
    set_role(this, "section");
    body_->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP_CARD);
    body_->setSpacing(GAP_ROW);
    body_->addWidget(make_label(title, TextRole::section_title));
}

Toolbar::Toolbar(QWidget* parent) : QFrame(parent), row_(new QHBoxLayout(this))
{
    set_role(this, "bar");
    row_->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
    row_->setSpacing(GAP);
}

void Toolbar::add(QWidget* control)
{
    set_place(control, Place::bar);
    row_->addWidget(control);
}

FormColumn::FormColumn(QWidget* parent) : QWidget(parent), grid_(bare_layout(new QGridLayout(this), GAP))
{
    // Column 0 holds captions, 1 the fields and takes the spare width, 2 what stands behind a
    // field.
    grid_->setVerticalSpacing(GAP_ROW);
    grid_->setColumnStretch(1, 1);
}

QLabel* FormColumn::add(const QString& caption, QWidget* field, QWidget* behind)
{
    const int row = grid_->rowCount();
    auto* label = make_label(caption, TextRole::muted);
    label->setBuddy(field);
    name_fields(field, caption);
    // Beside a field of several lines the caption stands at the top; up to 40 pixels it is
    // centred.
    const bool tall = field->sizeHint().height() > 40;
    grid_->addWidget(label, row, 0, tall ? Qt::AlignTop : Qt::AlignVCenter);
    // With nothing behind it the field also covers column 2, so that right edges line up.
    grid_->addWidget(field, row, 1, 1, behind ? 1 : 2);
    if (behind)
        grid_->addWidget(behind, row, 2);
    return label;
}

void FormColumn::add_wide(QWidget* widget)
{
    grid_->addWidget(widget, grid_->rowCount(), 0, 1, 3);
}

QWidget* captioned(const QString& caption, QWidget* field)
{
    auto* box = new QWidget;
    auto* column = bare_layout(new QVBoxLayout(box), GAP_SMALL);
    auto* label = make_label(caption, TextRole::caption);
    label->setBuddy(field);
    name_fields(field, caption);
    column->addWidget(label);
    column->addWidget(field);
    return box;
}

void make_searchable(QComboBox* list)
{
    // Must come first: a combo box has no completer until it is editable.
    list->setEditable(true);
    // Enter would otherwise add the typed text to the list as a new entry.
    list->setInsertPolicy(QComboBox::NoInsert);
    list->completer()->setCompletionMode(QCompleter::PopupCompletion);
    // Finds the typed part anywhere in an entry, so "uro" finds "Euro".
    list->completer()->setFilterMode(Qt::MatchContains);
    list->completer()->setCaseSensitivity(Qt::CaseInsensitive);
}

void set_tab_look(QTabBar* tabs, TabLook look)
{
    set_style_property(tabs, "look", name_of(LOOK_NAMES, look));
    tabs->setDrawBase(false);
    tabs->setExpanding(false);
}

// Returns the row to be filled; the box to place in a layout is its parentWidget().
QHBoxLayout* make_title_row(int margin)
{
    auto* box = new QWidget;
    box->setFixedHeight(TITLE_ROW_HEIGHT);
    auto* row = new QHBoxLayout(box);
    row->setContentsMargins(margin, 0, margin, 0);
    row->setSpacing(GAP);
    return row;
}

QFrame* make_line()
{
    auto* line = new QFrame;
    set_role(line, "line");
    line->setFixedHeight(1);
    return line;
}

void set_invalid(QWidget* field, bool invalid)
{
    set_style_property(field, "invalid", invalid);
}

bool is_invalid(const QWidget* field)
{
    // A field that was never marked has no such property, which reads as false.
    return field->property("invalid").toBool();
}

}
