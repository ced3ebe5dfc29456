/*
 * Turns a theme into one Qt style sheet and a palette and puts both on the running program. The
 * sheet is joined from base, button and chip rules in that order, because the later of two equally
 * specific rules wins. Its @name marks are replaced at the very end, in one pass, from a table of
 * theme colours, colours derived from them, sizes and icon paths. The applied theme is kept in one
 * place, where code that colours a single widget later finds it. Putting a theme on the screen
 * needs a running QApplication and belongs to the GUI thread.
 */
#include "ui/widgets/look/theme_style.h"

#include "foundation/paths.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme_color.h"
#include "ui/widgets/look/tone.h"
#include "ui/widgets/look/widget_habits.h"

#include <QApplication>
#include <QDir>
#include <QFontDatabase>
#include <QScopeGuard>
#include <QStyleFactory>
#include <QWidget>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

// In order of preference: Qt takes the first family it can find, so a later name counts only when
// those before it are missing.
constexpr const char* FONT_FAMILIES[] = {"Inter Tabular", "Inter", "Segoe UI"};

// `@name` stands for a colour, a size or a picture of the theme.
constexpr const char* BASE_STYLE = R"(
QWidget { color: @text; }
QWidget:disabled { color: @faint; }
QMainWindow, QDialog, QMessageBox { background: @bg; }
QScrollArea, QScrollArea > QWidget > QWidget { background: transparent; border: none; }
QAbstractScrollArea::corner { background: transparent; border: none; }
QToolTip { background: @card; color: @text; border: 1px solid @border_strong; padding: 4px; }

QLabel { background: transparent; border: none; }
QLabel[role="muted"] { color: @text_muted; }
QLabel[role="caption"] { color: @text_muted; font-size: @small; }
QLabel[role="heading"] { color: @text_muted; font-size: @small; font-weight: 600; }
QLabel[role="section_title"] { font-weight: 600; }
QLabel[role="card_title"] { font-size: @header; font-weight: 600; }
QLabel[role="page_title"] { font-size: 20px; font-weight: 600; }
QLabel[role="total"] { font-size: 15px; font-weight: 600; }
QLabel[role="value"] { font-size: 22px; font-weight: 600; }
QLabel[invalid="true"] { color: @error_text; }
QLabel[mark="error"] { color: @error_text; }
QLabel[mark="warning"] { color: @warning_text; }
QLabel[mark="success"] { color: @success_text; }
QLabel[mark="info"] { color: @info_label; }
QLabel[chip="true"] { font-size: @small; font-weight: 500; border-radius: 10px; padding: 0 10px;
    min-height: 20px; max-height: 20px; }

QFrame[role="card"] { background: @card; border: 1px solid @border; border-radius: @radius; }
QFrame[role="card_head"] { background: @content_bg; border: none; border-bottom: 1px solid @border;
    border-top-left-radius: 9px; border-top-right-radius: 9px; }
QFrame[role="setup_head"] { background: @info_bg; border: none; }
QFrame[role="bar"] { background: @toolbar_bg; border: none; border-radius: @radius; }
QFrame[role="inset"] { background: @summary_bg; border: 1px solid @border; border-radius: 8px; }
QFrame[role="choice"] { background: @card; border: 1px solid @border; border-radius: 8px; }
QFrame[role="choice"][chosen="true"] { background: @hover_row; border-color: @button; }
QFrame[role="choice"] QRadioButton { font-weight: 600; }
QFrame[role="notice"] { background: @warning_bg; border: 1px solid @warning; border-radius: 8px; }
QFrame[role="notice"] > QLabel { color: @warning_text; font-weight: 600; }
QLabel[role="icon_tile"] { background: @info_tile; border-radius: 8px; }
QLabel[mark="success"] { color: @success_text; }
QFrame[role="section"] { background: @card; border: 1px solid @border; border-radius: 8px; }
QFrame[role="section"][tone="success"] { border-color: @success; }
QFrame[role="section"][tone="warning"] { border-color: @warning; }
QFrame[role="line"] { background: @border; border: none; }
QFrame[role="title_bar"], QFrame[role="tab_strip"] { background: @titlebar_bg; border: none; }
QFrame[role="tab_strip"] { border-bottom: 1px solid @border; }
QFrame[role="popover"] { background: @card; border: 1px solid @border_strong; border-radius: 8px; }
QLabel[role="brand"] { color: @accent_text; font-size: @header; font-weight: 600; }
QFrame[role="toast"] { background: @content_bg; border: 1px solid @accent_text; border-radius: 8px; }

QPushButton, QTabBar, QCheckBox, QRadioButton { outline: none; }
QWidget[role="sticky_head"] { background: @card; }
QPushButton { font-weight: 500; border: 1px solid; border-radius: 8px; padding: 0 12px;
    min-height: @button_inner; max-height: @button_inner; }
QPushButton[place="bar"] { min-height: 30px; max-height: 30px; padding: 0 14px; }
QPushButton[place="dialog"] { min-height: 28px; max-height: 28px; min-width: 84px; }
QPushButton[square="true"] { padding: 0; min-width: @button_inner; max-width: @button_inner; }
QPushButton[square="true"][place="bar"] { min-width: 30px; max-width: 30px; }
QPushButton::menu-indicator { image: none; width: 0; }
QPushButton[leading="true"] { text-align: left; }
QPushButton[role="row"] { background: @summary_bg; border: 1px solid transparent; border-radius: 6px; }
QPushButton[role="row"]:hover { background: @hover_row; }
QPushButton[role="row"]:focus { border-color: @focus; }

QLineEdit, QComboBox, QAbstractSpinBox, QPlainTextEdit, QTextEdit { background: @field; color: @text;
    border: 1px solid @border_strong; border-radius: 6px; selection-background-color: @selection;
    selection-color: @selection_text; }
QLineEdit, QComboBox, QAbstractSpinBox { min-height: @entry_inner; max-height: @entry_inner; }
QLineEdit { padding: 0 6px; }
QComboBox, QAbstractSpinBox { padding: 0 8px; }
QPlainTextEdit, QTextEdit { padding: 1px 3px; }
QLineEdit[place="bar"], QComboBox[place="bar"], QAbstractSpinBox[place="bar"] { min-height: 30px;
    max-height: 30px; }
QLineEdit:hover, QComboBox:hover, QAbstractSpinBox:hover, QPlainTextEdit:hover, QTextEdit:hover {
    border-color: @button_secondary; }
QLineEdit:read-only, QPlainTextEdit:read-only, QTextEdit:read-only { background: @content_bg; color: @text_muted; }
QLineEdit:focus, QComboBox:focus, QAbstractSpinBox:focus, QPlainTextEdit:focus, QTextEdit:focus {
    border: 2px solid @focus; }
QLineEdit[invalid="true"], QComboBox[invalid="true"], QAbstractSpinBox[invalid="true"],
QPlainTextEdit[invalid="true"], QTextEdit[invalid="true"] { border: 2px solid @error;
    background-image: url(@icon_wrong); background-repeat: no-repeat; background-position: top left; }
QLineEdit[invalid="true"], QComboBox[invalid="true"], QAbstractSpinBox[invalid="true"] {
    min-height: @invalid_inner; max-height: @invalid_inner; }
QLineEdit[place="bar"][invalid="true"], QComboBox[place="bar"][invalid="true"] { min-height: 28px; max-height: 28px; }
QPlainTextEdit[mark="error"] { border: 2px solid @error; padding: 0 2px; }
QPlainTextEdit[mark="warning"] { border: 2px solid @warning; padding: 0 2px; }
QPlainTextEdit[mark="info"] { border: 2px solid @info; padding: 0 2px; }
QLineEdit:focus, QLineEdit[invalid="true"] { padding: 0 5px; }
QComboBox:focus, QComboBox[invalid="true"], QAbstractSpinBox:focus { padding: 0 7px; }
QPlainTextEdit:focus, QTextEdit:focus, QPlainTextEdit[invalid="true"], QTextEdit[invalid="true"] {
    padding: 0 2px; }
QLineEdit:disabled, QComboBox:disabled, QAbstractSpinBox:disabled, QPlainTextEdit:disabled, QTextEdit:disabled {
    background: @content_bg; color: @faint; border-color: @border; }
QComboBox:editable { padding-left: 6px; } /* its text field has a margin of its own */
QComboBox:editable:focus, QComboBox:editable[invalid="true"] { padding-left: 5px; }
QComboBox { combobox-popup: 0; }
QComboBox::drop-down { border: none; width: 22px; }
QComboBox::down-arrow { image: url(@icon_chevron); width: 12px; height: 12px; }
QComboBox QLineEdit, QComboBox QLineEdit:focus, QAbstractSpinBox QLineEdit, QAbstractSpinBox QLineEdit:focus {
    border: none; background: transparent; padding: 0; min-height: 0; }
QAbstractSpinBox::up-button, QAbstractSpinBox::down-button { width: 0; border: none; }
QComboBox QAbstractItemView { background: @card; border: 1px solid @border_strong; border-radius: 6px;
    padding: 4px; outline: none; }
QComboBox QAbstractItemView::item { min-height: 26px; padding: 0 8px; border-radius: 4px; color: @text; }
QComboBox QAbstractItemView::item:hover, QComboBox QAbstractItemView::item:selected { background: @selected_row;
    color: @text; }

QCheckBox, QRadioButton { spacing: 8px; background: transparent; }
QCheckBox::indicator, QRadioButton::indicator { width: 14px; height: 14px; border: 1px solid @border_strong;
    background: @field; border-radius: 4px; }
QRadioButton::indicator { border-radius: 8px; }
QCheckBox::indicator:hover, QRadioButton::indicator:hover { border-color: @button_secondary; }
QCheckBox::indicator:focus, QRadioButton::indicator:focus { border-color: @focus; }
QCheckBox::indicator:checked { background: @filled_accent; border-color: @filled_accent; image: url(@icon_check); }
QRadioButton::indicator:checked { border: 5px solid @filled_accent; width: 6px; height: 6px; background: #FFFFFF; }
QCheckBox::indicator:disabled, QRadioButton::indicator:disabled { background: @content_bg; border-color: @border; }
QCheckBox:focus, QRadioButton:focus { color: @accent_text; }

QMenu { background: @card; border: 1px solid @border_strong; border-radius: 8px; padding: 5px; }
QMenu::item { min-height: 26px; padding: 0 16px 0 12px; border-radius: 4px; color: @text; }
QMenu::item:selected { background: @selected_row; }
QMenu::item:disabled { color: @faint; }
QMenu::separator { height: 1px; background: @border; margin: 4px 8px; }

QAbstractItemView { background: @card; alternate-background-color: @toolbar_bg; border: none; outline: none;
    selection-background-color: @selected_row; selection-color: @text; }
QListView, QTreeView { border: 1px solid @border; border-radius: 6px; }
QListView::item, QTreeView::item { min-height: 28px; padding: 0 8px; border: none; }
QListView::item:hover, QTreeView::item:hover { background: @hover_row; }
QListView::item:selected, QTreeView::item:selected { background: @selected_row; color: @text; }
QTableView { gridline-color: transparent; }
QHeaderView { background: @content_bg; border: none; }
QHeaderView::section { background: @content_bg; color: @text_muted; font-size: @small; font-weight: 600;
    border: none; border-bottom: 1px solid @border; padding: 0 8px; min-height: 31px; }
QHeaderView::section:first { padding-left: 12px; }
QHeaderView::section:hover { color: @text; }
QHeaderView::up-arrow, QHeaderView::down-arrow { image: none; width: 0; }

QTabWidget::pane { border: none; }
QTabBar { background: transparent; border: none; qproperty-drawBase: 0; }
QTabBar::tab { background: transparent; color: @text_muted; font-weight: 500; border: none;
    border-bottom: 2px solid transparent; padding: 0 10px; height: 28px; }
QTabBar::tab:hover, QTabBar::tab:selected { color: @text; }
QTabBar::tab:selected { border-bottom-color: @primary; }
QTabBar[by_keyboard="true"]::tab:focus { color: @accent_text; background: @hover_row; border-top-left-radius: 6px;
    border-top-right-radius: 6px; }
QTabBar::tab:disabled { color: @faint; }
QTabBar[compact="true"]::tab { padding: 0 5px; font-size: @small; }
QTabBar[look="main"]::tab { height: 32px; padding: 4px 14px 0 14px; border-bottom-width: 3px; }
#tab_host[tight="true"] QTabBar::tab { padding: 0 6px; }
#tab_host[tight="true"] QTabBar[look="main"]::tab { padding: 4px 6px 0 6px; }
#tab_host[tight="true"] QTabBar[look="segments"]::tab { padding: 0 12px; }
QTabBar[look="text"]::tab { height: 24px; border: none; border-radius: 6px; font-size: @small; padding: 0 8px; }
QTabBar[look="text"]::tab:selected { background: @selected_row; }
QTabBar[look="text"][by_keyboard="true"]::tab:focus { border: 1px solid @focus; padding: 0 7px; height: 22px; }
QTabBar[look="segments"] { background: @disabled_bg; border: 1px solid @border_strong; border-radius: 8px; }
QTabBar[look="segments"]::tab { height: 24px; margin: 2px; border: 1px solid transparent; border-radius: 6px;
    padding: 0 16px; }
QTabBar[look="segments"]::tab:selected { background: @card; border-color: @border_strong; }
QTabBar[look="segments"][by_keyboard="true"]::tab:focus { border-color: @focus; }
QTabBar[look="segments"][compact="true"]::tab { height: 16px; margin: 1px; padding: 0 6px; font-size: @small; }

QScrollBar { background: transparent; border: none; margin: 0; }
QScrollBar:vertical { width: 12px; }
QScrollBar:horizontal { height: 12px; }
QScrollBar::handle { background: @thumb; border-radius: 3px; margin: 3px; }
QScrollBar::handle:vertical { min-height: 30px; }
QScrollBar::handle:horizontal { min-width: 30px; }
QScrollBar::handle:hover { background: @button_secondary; }
QScrollBar::add-line, QScrollBar::sub-line { width: 0; height: 0; border: none; }
QScrollBar::add-page, QScrollBar::sub-page { background: transparent; }

QSplitter::handle { background: transparent; }
QSplitter::handle:hover { background: @border_strong; }
QProgressBar { background: @disabled_bg; border: none; border-radius: 4px; min-height: 8px; max-height: 8px;
    text-align: center; color: transparent; }
QProgressBar::chunk { background: @primary; border-radius: 4px; }
)";

// How far a soft button's colour covers the card it stands on.
struct SoftShares {
    double face;
    double border;
    double hover;
    double pressed;
};
// Shares for mix(), counted from the card towards the button's colour. With a card channel of 255
// and a colour channel of 55 the face comes to 231, hover to 211, pressed to 191 and the border to
// 171. Face, hover and pressed have to rise in this order, because soft_colors() picks the label
// for the pressed face as the strongest of the three.
constexpr SoftShares LIGHT_SHARES{0.12, 0.42, 0.22, 0.32};
// On a dark card the three faces take a little more of the colour than on a light one, and the
// border a little less.
constexpr SoftShares DARK_SHARES{0.16, 0.40, 0.26, 0.36};

// Pairs the value of a button's `tone` property with the key of its colour in the theme. `quiet`
// is not among them, since button_style() builds that one from the card and a grey instead of a
// tone colour.
constexpr struct {
    const char* name;
    const char* color;
} TONES[] = {
    {"normal", "button"},
    {"accent", "primary"},
    {"info", "info"},
    {"success", "success"},
    {"warning", "warning"},
    {"danger", "error"},
};

// Finished colours for one selector, put into the rules as they are. There is no separate colour
// for a checked button, which shares `pressed`.
struct ButtonColors {
    std::string face;
    std::string border;
    std::string hover;
    std::string pressed;
    std::string label;
};

// Writes the three colour rules of one selector. Only the colour of the border is set here; its
// width and line style come from the base sheet. Hover and pressed name nothing but the
// background, so border and label carry over from the first rule.
std::string button_rules(const std::string& selector, const ButtonColors& colors)
{
    // Doubled braces are literal ones for fmt. The pressed rule has to follow the hover rule: both
    // are equally specific and both match while the mouse button is down, so the later one
    // decides.
    return fmt::format("{0} {{ background: {1}; border-color: {2}; color: {5}; }}\n"
                       "{0}:hover {{ background: {3}; }}\n{0}:pressed, {0}:checked {{ background: {4}; }}\n",
        selector, colors.face, colors.border, colors.hover, colors.pressed, colors.label);
}

// A soft button is the card tinted with the tone's colour, more strongly for hover and more again
// for pressed. `color` is the theme's value for the tone, while `tone` itself only decides how the
// label is chosen.
ButtonColors soft_colors(const Theme& theme, const char* tone, const std::string& color)
{
    const SoftShares& shares = theme.is_dark() ? DARK_SHARES : LIGHT_SHARES;
    const std::string card = theme.color("card");
    const std::string pressed = mix(card, color, shares.pressed);
    // The comparison goes through string_view because two `const char*` would be compared by
    // address, not by their letters.
    const bool no_color_named = std::string_view(tone) == "normal";
    // The label is fitted to the pressed face, which holds the largest share of the colour and so
    // lies nearest to a label of that colour. Fitted to the resting face instead, the text could
    // fade while the button is held down or checked. The normal tone takes the theme's plain text
    // colour and skips this step.
    return {mix(card, color, shares.face), mix(card, color, shares.border), mix(card, color, shares.hover),
        pressed, no_color_named ? theme.color("text") : readable_on(color, pressed, theme.is_dark())};
}

// The border repeats the face, so a filled button shows no outline of its own. Hover and pressed
// go 8 and 16 percent towards black: a channel of 200 becomes 184 and then 168.
ButtonColors filled_colors(const std::string& color)
{
    const FilledColors colors = filled(color);
    return {colors.face, colors.face, towards_black(colors.face, 0.08), towards_black(colors.face, 0.16),
        colors.label};
}

// Builds the button part of the sheet: first colours by tone, then the rules for shape and state
// that must override them. The text still holds @name marks, so it is of no use to Qt before
// fill_in() has run.
std::string button_style(const Theme& theme)
{
    const std::string card = theme.color("card");
    const std::string grey = theme.color("button_secondary");
    // A quiet button has the face of the card itself and stands out by its border alone. Hover and
    // pressed mix in the secondary grey, so no tone colour appears in any state.
    const ButtonColors quiet{card, theme.color("border_strong", theme.color("border")), mix(card, grey, 0.2),
        mix(card, grey, 0.32), theme.color("text")};

    // A button without a `tone` property matches only this plain selector and looks like the
    // normal tone.
    std::string style = button_rules("QPushButton", soft_colors(theme, "normal", theme.color("button")));
    for (const auto& [name, key] : TONES) {
        const std::string selector = fmt::format("QPushButton[tone=\"{}\"]", name);
        style += button_rules(selector, soft_colors(theme, name, theme.color(key)));
        // The second attribute makes this selector more specific than the soft one, so a filled
        // button takes these colours although both rules match it.
        style += button_rules(selector + "[filled=\"true\"]", filled_colors(theme.color(key)));
    }
    // There is no filled variant here: a quiet button with `filled` set keeps these colours and
    // gets only the heavier font and the focus border from the rules below.
    style += button_rules("QPushButton[tone=\"quiet\"]", quiet);
    // These rules stand after the colours because many are only as specific as the ones they
    // override. The bare [tone] and [filled] selectors add the weight needed to beat the coloured
    // rules; with QPushButton:disabled alone, a filled button would keep its colour when disabled.
    // Focus doubles the border and takes the extra pixel from the padding, so the label does not
    // shift: 1 + 12 becomes 2 + 11, and in a bar 1 + 14 becomes 2 + 13.
    return style + R"(
QPushButton:focus, QPushButton[tone]:focus { border: 2px solid @focus; padding: 0 11px; }
QPushButton[place="bar"]:focus { padding: 0 13px; }
QPushButton[compact="true"] { padding: 0 8px; font-size: @small; }
QPushButton[compact="true"]:focus { padding: 0 7px; }
QPushButton[square="true"]:focus { padding: 0; }
QPushButton[filled="true"] { font-weight: 600; }
QPushButton[tone][filled="true"]:focus { border-color: @text; }
QPushButton:disabled, QPushButton[tone]:disabled, QPushButton[tone][filled]:disabled { background: @content_bg;
    border-color: @border; color: @faint; }
QPushButton[chip="true"], QPushButton[chip="true"]:focus { min-height: 18px; max-height: 18px; padding: 0 6px;
    border: 2px solid transparent; border-radius: 6px; }
QPushButton[chip="true"]:focus { border-color: @focus; }
QPushButton#db_user_chip { color: @text_muted; }
QPushButton[bare="true"], QPushButton[bare="true"]:disabled { background: transparent; border-color: transparent; }
QPushButton[info="true"] { background: @info_bg; color: @info_label; border: none; border-radius: 9px; padding: 0;
    min-width: 18px; max-width: 18px; min-height: 18px; max-height: 18px; font-size: @small; font-weight: 700; }
QPushButton[info="true"]:hover { background: @info_hover; }
QPushButton[info="true"]:focus { border: 2px solid @focus; padding: 0; }
QPushButton[mini="true"] { background: transparent; border-color: transparent; border-radius: 4px; padding: 0;
    color: @text_muted; min-width: 14px; max-width: 16px; min-height: 26px; max-height: 26px; }
QPushButton[mini="true"]:hover { color: @text; background: @hover_row; }
QPushButton[mini="true"]:focus { border: 2px solid @focus; padding: 0; }
QPushButton#toggle_details, QLabel#document_title { color: @text_muted; font-size: @header; font-weight: 500; }
QPushButton#toggle_customer_card { font-size: 9px; }
QLabel#document_title { color: @text_muted; font-size: @header; font-weight: 500; }
QPushButton#toggle_customer_card { min-height: 16px; max-height: 16px; }
QPushButton[fold="true"], QPushButton[fold="true"]:focus { background: transparent; border: 2px solid transparent;
    border-radius: 6px; padding: 0; text-align: left; font-size: @header; font-weight: 600; }
QPushButton[fold="true"]:focus { border-color: @focus; }
QPushButton[text_tab="true"] { background: transparent; border-color: transparent; border-radius: 6px; color: @text_muted;
    font-size: @small; padding: 0 8px; min-height: 22px; max-height: 22px; }
QPushButton[text_tab="true"]:hover { color: @text; }
QPushButton[text_tab="true"]:checked { background: @selected_row; color: @text; }
QPushButton[text_tab="true"]:focus { border: 2px solid @focus; padding: 0 7px; }
)";
}

// Writes one rule per tone for labels and buttons that serve as chips. It has to follow the button
// rules: QPushButton[chip][tone] weighs as much as QPushButton[tone]:hover, and only by standing
// later does it keep the chip's ground under the pointer.
std::string chip_style(const Theme& theme)
{
    std::string style;
    for (const Tone tone : ALL_TONES) {
        const ChipColors colors = chip_colors(theme, tone);
        style
            += fmt::format("QLabel[chip=\"true\"][tone=\"{0}\"], QPushButton[chip=\"true\"][tone=\"{0}\"] {{ "
                           "background: {1}; color: {2}; }}\n",
                tone_name(tone), colors.face, colors.label);
    }
    // Has the same weight as the quiet rule from the loop and wins by coming after it. A quiet
    // chip that can be pressed thus shows full text colour, while a quiet label keeps the muted
    // one.
    return style + "QPushButton[chip=\"true\"][tone=\"quiet\"] { color: @text; }\n";
}

// The path ends up inside url(...) in the sheet, where a backslash would start an escape, so
// Windows separators are turned into forward slashes.
QString icon_path(const char* name)
{
    return QDir::fromNativeSeparators(
        to_qt(get_resource_path("themes/default/icons") / (std::string(name) + ".svg")));
}

// Builds the table that fill_in() looks names up in. Later entries replace earlier ones of the
// same name: the theme's own colours go in first, then the derived ones, then sizes and pictures.
// A name may hold only letters and underscores, because fill_in() stops reading at any other
// character.
std::map<QString, QString> style_values(const Theme& theme)
{
    const bool dark = theme.is_dark();
    const std::string card = theme.color("card");
    // Selected rows, hovered rows and selected text all start from this colour, with the primary
    // colour standing in when the theme has none for selections.
    const std::string selected = theme.color("selected_bg", theme.color("primary"));
    const auto pixels = [](int value) { return QStringLiteral("%1px").arg(value); };

    std::map<QString, QString> values;
    for (const auto& [key, color] : theme.colors)
        values[to_qt(key)] = to_qt(color);
    // Colours that the sheet needs beyond the theme's own keys, or that need a fallback. Those
    // ending in _text are fitted to the card, as they are used for writing on it. Hovered rows
    // take a smaller share of the selection colour than selected ones, 0.07 against 0.16 in a
    // light theme and 0.22 against 0.45 in a dark one, so the two states stay apart.
    const std::pair<const char*, std::string> derived[] = {
        {"border_strong", theme.color("border_strong", theme.color("border"))},
        {"disabled_bg", theme.color("disabled_bg", theme.color("content_bg"))},
        {"field", dark ? theme.color("content_bg") : card},
        {"faint", mix(theme.color("text_muted"), theme.color("content_bg"), 0.4)},
        {"focus", theme.color(dark ? "primary" : "primary_hover")},
        {"selection", filled(selected).face},
        {"selection_text", filled(selected).label},
        {"filled_accent", filled(theme.color("primary")).face},
        {"accent_text", readable_on(theme.color("primary"), card, dark)},
        {"error_text", readable_on(theme.color("error"), card, dark)},
        {"info_label", chip_colors(theme, Tone::info).label},
        {"info_tile", mix(card, theme.color("info_bg"), 0.55)},
        {"info_hover", mix(theme.color("info_bg"), theme.color("info"), 0.2)},
        {"success_text", readable_on(theme.color("success"), card, dark)},
        {"warning_text", readable_on(theme.color("warning"), card, dark)},
        {"hover_row", mix(card, selected, dark ? 0.22 : 0.07)},
        {"selected_row", mix(card, selected, dark ? 0.45 : 0.16)},
        {"thumb",
            dark ? theme.color("scrollbar_thumb") : theme.color("border_strong", theme.color("border"))},
    };
    // Assigns rather than inserts, so `border_strong` and `disabled_bg` end up with their
    // fallbacks even if the loop above has already filled those names.
    for (const auto& [key, color] : derived)
        values[QLatin1String(key)] = to_qt(color);

    values[QStringLiteral("radius")] = pixels(theme.size("radius"));
    values[QStringLiteral("header")] = pixels(theme.size("font_header"));
    values[QStringLiteral("small")] = pixels(theme.size("font_small"));
    // Heights in a style sheet leave out the border, so one pixel each for top and bottom comes
    // off. A button height of 32 gives 30 inside and 32 again on the screen.
    values[QStringLiteral("button_inner")] = pixels(theme.size("button_height") - 2);
    values[QStringLiteral("entry_inner")] = pixels(theme.size("entry_height") - 2);
    // With an entry height of 30 this is 26 plus two borders of 2, against 28 plus two borders of
    // 1 for a valid field. Both make 30, so a form does not jump when a field turns invalid.
    values[QStringLiteral("invalid_inner")] = pixels(theme.size("entry_height") - 4); // its border is wider
    values[QStringLiteral("icon_chevron")] = icon_path("chevron");
    values[QStringLiteral("icon_check")] = icon_path("check");
    values[QStringLiteral("icon_wrong")] = icon_path("wrong"); // a sign beside the colour
    return values;
}

// Copies the style and replaces each @name with its value, in a single pass from left to right. In
// "color: @text;" the mark is found at 7 and the name ends at 12, so "color: " and the value are
// added and the search goes on at the semicolon. Inserted values are not searched again, so an @
// within an icon path stays as it is.
QString fill_in(const QString& style, const std::map<QString, QString>& values)
{
    QString filled_style;
    qsizetype done = 0;
    for (qsizetype at = style.indexOf('@'); at >= 0; at = style.indexOf('@', done)) {
        qsizetype end = at + 1;
        // Takes the longest run of letters and underscores, so @border_strong is not mistaken for
        // @border followed by other text. The check against the size comes first, for a name that
        // ends the string.
        while (end < style.size() && (style[end].isLetter() || style[end] == '_'))
            ++end;
        const auto found = values.find(style.mid(at + 1, end - at - 1));
        // An unknown name is replaced by nothing, which leaves its declaration without a value. A
        // new mark in the rules therefore needs an entry in style_values() or a colour of that
        // name in the theme.
        filled_style += style.mid(done, at - done) + (found == values.end() ? QString() : found->second);
        done = end;
    }
    // Adds what follows the last mark; without any mark, `done` is still 0 and this is the whole
    // style.
    return filled_style + style.mid(done);
}

// Registers the .otf files of the resource folder with Qt. The static makes this happen once per
// run, however often a theme is applied. A missing folder simply yields no files, and base_font()
// then depends on the families that the system has.
void load_fonts()
{
    static const bool loaded = [] {
        const QDir folder(to_qt(get_resource_path("fonts")));
        for (const QString& file : folder.entryList({QStringLiteral("*.otf")}, QDir::Files))
            QFontDatabase::addApplicationFont(folder.filePath(file));
        return true;
    }();
    (void)loaded;
}

// The size is set in pixels, the unit of the font sizes in the style sheet, so text with and
// without a rule of its own keeps the same proportions.
QFont base_font(const Theme& theme)
{
    QStringList families;
    for (const char* family : FONT_FAMILIES)
        families << QLatin1String(family);
    QFont font(families);
    font.setPixelSize(theme.size("font_base"));
    return font;
}

// The one copy of the applied theme. It is made at first use and starts as the default theme, so
// asking for it is valid even before any theme has been applied.
Theme& theme_on_screen()
{
    static Theme theme = default_theme();
    return theme;
}

// The common path of all ways to apply a theme. Fonts are registered before a font that names them
// is set, and palette and sheet are both made from the same theme.
Theme put_on_screen(Theme theme)
{
    // Stored first, so that whatever asks applied_theme() while the steps below restyle the
    // widgets already gets the new theme.
    theme_on_screen() = theme;
    load_fonts();
    if (auto* style = QStyleFactory::create(QStringLiteral("Fusion")); style && qApp->styleSheet().isEmpty())
        QApplication::setStyle(style);
    QApplication::setFont(base_font(theme));
    QApplication::setPalette(palette(theme));
    qApp->setStyleSheet(style_sheet(theme));
    install_widget_habits();
    return theme;
}

}

Theme apply_theme(std::string_view theme_id)
{
    return put_on_screen(load_theme(theme_id));
}

Theme apply_theme()
{
    return put_on_screen(load_theme());
}

// Takes the whole path of apply_theme() again, so the sheet is rebuilt and set for all widgets,
// while the fonts stay registered from the first time.
Theme reload_theme()
{
    return apply_theme();
}

// Widgets made in `build` get their look only when the sheet returns at the end, so sizes measured
// inside are those of unstyled widgets. A theme should not be applied in there, because the saved
// sheet would replace the new one.
void build_unstyled(const std::function<void()>& build)
{
    // With the last style sheet Qt would forget to be told of the end of widgets that it has styled.
    QWidget other_sheet;
    other_sheet.setStyleSheet(QStringLiteral("QWidget {}"));
    // Copies the sheet before the next line clears it, and puts it back even when `build` throws.
    // As it is declared after `other_sheet` it runs first, so the program's sheet is back before
    // that widget goes. In a nested call the inner guard restores an empty sheet and the outer one
    // the real one.
    const auto restore = qScopeGuard([sheet = qApp->styleSheet()] { qApp->setStyleSheet(sheet); });
    qApp->setStyleSheet({});
    build();
}

// The reference stays valid for the whole run but follows the screen: after the next apply it
// shows the new theme. Copy it to keep the old values.
const Theme& applied_theme()
{
    return theme_on_screen();
}

// Joins the three parts before filling them in, so that marks in the button and chip rules are
// replaced as well.
QString style_sheet(const Theme& theme)
{
    return fill_in(to_qt(BASE_STYLE + button_style(theme) + chip_style(theme)), style_values(theme));
}

// Carries the theme to what is painted from the palette rather than by the sheet.
QPalette palette(const Theme& theme)
{
    const auto color = [&](const char* key) { return QColor(to_qt(theme.color(key))); };
    // The same calculation as for @selection and @selection_text in the sheet, so selected text
    // looks alike whichever of the two paints it.
    const FilledColors selection = filled(theme.color("selected_bg", theme.color("primary")));

    // From these two colours, button and window, Qt works out the roles that are not set below.
    QPalette palette(color("content_bg"), color("bg"));
    palette.setColor(QPalette::Window, color("bg"));
    palette.setColor(QPalette::Base, color("card"));
    palette.setColor(QPalette::AlternateBase, color("toolbar_bg"));
    palette.setColor(QPalette::PlaceholderText, color("text_muted"));
    palette.setColor(QPalette::Highlight, QColor(to_qt(selection.face)));
    palette.setColor(QPalette::HighlightedText, QColor(to_qt(selection.label)));
    palette.setColor(QPalette::Link, color("primary"));
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText}) {
        // Without a group this sets the role for all states, so the disabled colour has to come
        // after it or it would be overwritten.
        palette.setColor(role, color("text"));
        palette.setColor(QPalette::Disabled, role, color("text_muted"));
    }
    return palette;
}

// The label must not be null. Its own sheet outranks the program's, and an empty one hands the
// label back to the common rules. The colour is written in as a fixed value, so after a change of
// theme this has to be called again.
void color_text(QWidget* label, Tone tone)
{
    label->setStyleSheet(tone == Tone::quiet
            ? QString()
            : QString("color: %1;").arg(to_qt(mark_color(applied_theme(), tone))));
}

}
