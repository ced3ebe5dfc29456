/*
 * Lets the user edit the look of letters in a modal dialog and stores what differs from their own
 * look. Two tables, one for colours and one for sizes, drive it: their rows become the input
 * widgets, and the same keys find these again when a preset, a reset, the stored theme or saving
 * goes through them. The widgets hold the only copy of the values being edited, so nothing is
 * stored before the save button is pressed. The accent colour is edited along with the rest but
 * travels separately, in from the caller and out to a setting of its own.
 */
#include "ui/settings/theme_editor.h"

#include "foundation/paths.h"
#include "foundation/settings/named_settings.h"
#include "foundation/settings/settings_store.h"
#include "foundation/settings/ui_texts.h"
#include "foundation/text.h"
#include "ui/contracts/letter_look.h"
#include "ui/settings/settings_form.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/theme_style.h"

#include <QBoxLayout>
#include <QColorDialog>
#include <QDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QSlider>
#include <QTabWidget>
#include <array>

namespace orvedo::ui {

namespace {

// Position in PRESET_NAMES picks the column in the `presets` of both tables. A further preset
// needs a value in every row, because std::array fills missing ones with null or 0 without a
// compile error.
constexpr int PRESETS = 3;
constexpr std::array<const char*, PRESETS> PRESET_NAMES{"Corporate", "Standard", "Klassisch"};

// The values index PAGE_TITLES and LIMITS, and the constructor counts from COLORS to MARGINS, so
// all three must keep the same order.
enum Page { COLORS, FONTS, SPACING, MARGINS };
constexpr const char* PAGE_TITLES[] = {"tab_colors", "tab_fonts", "tab_spacing", "tab_margins"};
// Lowest and highest slider value per page; the colour page has no sliders, hence its empty range.
// Own and preset sizes must lie inside, as QSlider clamps what it is given.
constexpr std::pair<int, int> LIMITS[] = {{0, 0}, {6, 24}, {1, 50}, {5, 50}};

// `own` is what letters have as long as nothing was changed: `invoice_base.css`, in whole points and
// millimetres.
struct ColorRow {
    // Serves as object name of the widget, as key in the maps and as key in the stored theme;
    // after a rename, values already stored are no longer found.
    const char* key;
    const char* label; // key of its text
    // Must be in upper case: `changes` converts the entered colour before comparing, so "#1d1d1b"
    // counts as the unchanged "#1D1D1B".
    const char* own;
    std::array<const char*, PRESETS> presets;
};
constexpr ColorRow COLOR_ROWS[] = {
    {"color_accent", "THEME_LABEL_ACCENT", "#000000", {"#70BFCB", "#888888", "#70BFCB"}},
    {"color_primary", "THEME_LABEL_PRIMARY", "#1D1D1B", {"#333333", "#333333", "#333333"}},
    {"color_secondary", "THEME_LABEL_SECONDARY", "#5B6268", {"#555555", "#666666", "#555555"}},
    {"color_border", "THEME_LABEL_BORDER", "#CFD4D8", {"#E5E7EB", "#CCCCCC", "#E5E7EB"}},
};

struct SizeRow {
    Page page;
    const char* key;
    const char* label;
    int own;
    std::array<int, PRESETS> presets;
};
// Saving compares with `own`, not with a preset: "Klassisch" gives a top margin of 35 against 32,
// which is stored, while "Standard" gives a base font of 10, which equals `own` and is left out.
constexpr SizeRow SIZE_ROWS[] = {
    {FONTS, "font_size_base", "THEME_LABEL_FONT_BASE", 10, {10, 10, 9}},
    {FONTS, "font_size_small", "THEME_LABEL_FONT_SMALL", 8, {8, 8, 7}},
    {FONTS, "font_size_h1", "THEME_LABEL_FONT_H1", 14, {16, 16, 14}},
    {FONTS, "font_size_h2", "THEME_LABEL_FONT_H2", 11, {14, 14, 12}},
    {FONTS, "font_size_h3", "THEME_LABEL_FONT_H3", 10, {12, 12, 10}},
    {FONTS, "font_size_footer", "THEME_LABEL_FONT_FOOTER", 8, {9, 9, 8}},
    {SPACING, "spacing_tiny", "THEME_LABEL_SPACING_TINY", 2, {2, 2, 2}},
    {SPACING, "spacing_small", "THEME_LABEL_SPACING_SMALL", 3, {4, 4, 4}},
    {SPACING, "spacing_unit", "THEME_LABEL_SPACING_UNIT", 6, {8, 8, 6}},
    {SPACING, "spacing_medium", "THEME_LABEL_SPACING_MEDIUM", 13, {12, 12, 10}},
    {SPACING, "spacing_large", "THEME_LABEL_SPACING_LARGE", 26, {16, 16, 12}},
    {MARGINS, "page_margin_left", "THEME_LABEL_MARGIN_LEFT", 25, {20, 20, 14}},
    {MARGINS, "page_margin_right", "THEME_LABEL_MARGIN_RIGHT", 20, {20, 20, 14}},
    {MARGINS, "page_margin_top", "THEME_LABEL_MARGIN_TOP", 32, {20, 20, 35}},
    {MARGINS, "page_margin_bottom", "THEME_LABEL_MARGIN_BOTTOM", 23, {15, 15, 28}},
};

QString text_of(const std::string& key)
{
    return to_qt(ui_texts::t(key));
}

// Pages must be built before any value is shown, since building them fills the two maps that the
// other methods read with `at`, which throws for an unknown key.
class ThemeEditorDialog final : public QDialog {
public:
    ThemeEditorDialog(const std::string& accent, QWidget* parent) : QDialog(parent)
    {
        setObjectName("theme_editor");
        setWindowTitle(text_of("dialog_theme_editor.title"));
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
        column->setSpacing(GAP_CARD);
        column->addLayout(make_presets());
        auto* pages = new QTabWidget;
        set_tab_look(pages->tabBar(), TabLook::sub);
        for (int page = COLORS; page <= MARGINS; ++page)
            pages->addTab(
                make_page(Page(page)), text_of(std::string("dialog_theme_editor.") + PAGE_TITLES[page]));
        column->addWidget(pages, 1);
        column->addLayout(make_buttons());
        resize(520, 420);

        // Values go in by layers: first the own look for every row, then what is stored over it. A
        // key that the stored theme lacks thus keeps its own value.
        show_own_look();
        const auto stored = SettingsStore(get_config_path()).get_setting(CUSTOM_THEME_SETTING);
        for (const auto& [key, field] : colors_)
            if (const auto color = text_at(stored, key); !color.empty())
                field->setText(to_qt(color));
        // The slider's present value, set just before, is the fallback. A stored margin of 60
        // would show as 50, the upper limit.
        for (const auto& [key, slider] : sizes_)
            slider->setValue(as_int(get(stored, key), slider->value()));
        // Comes last so that the caller's accent replaces the #000000 of the own look and anything
        // the stored theme might hold under that key.
        colors_.at("color_accent")->setText(to_qt(accent));
    }

    std::string accent() const { return color("color_accent"); }

private:
    QHBoxLayout* make_presets()
    {
        auto* row = new QHBoxLayout;
        row->setSpacing(GAP);
        row->addWidget(make_label("Vorlage:", TextRole::heading));
        for (int preset = 0; preset < PRESETS; ++preset) {
            auto* button = make_button("preset", PRESET_NAMES[preset]);
            // `preset` is captured by value because the loop variable is gone when the button is
            // clicked.
            connect(button, &QPushButton::clicked, this, [this, preset] { choose_preset(preset); });
            row->addWidget(button);
        }
        row->addStretch();
        return row;
    }

    QWidget* make_page(Page page)
    {
        auto* box = new QWidget;
        auto* column = new QVBoxLayout(box);
        auto* form = new FormColumn;
        column->addWidget(form);
        column->addStretch(1);
        // No size row belongs to COLORS, so the loop below adds nothing to that page, and the
        // other pages get sliders only.
        if (page == COLORS)
            for (const auto& row : COLOR_ROWS)
                add_color(form, row);
        for (const auto& row : SIZE_ROWS)
            if (row.page == page)
                add_size(form, row);
        return box;
    }

    void add_color(FormColumn* form, const ColorRow& row)
    {
        const auto label = text_of(row.label);
        auto* field = named(new QLineEdit, row.key);
        auto* choose = make_icon_button("choose_color", "🎨", label);
        // A cancelled colour dialog returns an invalid colour and leaves the field alone. A chosen
        // one goes through the field's text, which also updates the swatch and the validity mark.
        connect(choose, &QPushButton::clicked, this, guarded("theme.color", [this, field, label] {
            if (const auto color = QColorDialog::getColor(QColor(field->text()), this, label);
                color.isValid())
                field->setText(color.name());
        }));
        // Checks the trimmed text because `color` trims as well: " #333333" passes and is stored
        // without the blank. `save` relies on the mark set here.
        connect(field, &QLineEdit::textChanged, this,
            [field](const QString& text) { set_invalid(field, !is_hex_color(from_qt(text.trimmed()))); });
        // The form takes a single widget behind the field, so swatch and button share one without
        // margins.
        auto* behind = new QWidget;
        auto* row_end = new QHBoxLayout(behind);
        row_end->setContentsMargins(0, 0, 0, 0);
        row_end->setSpacing(GAP);
        row_end->addWidget(make_swatch(field));
        row_end->addWidget(choose);
        form->add(label, field, behind);
        colors_[row.key] = field;
    }

    void add_size(FormColumn* form, const SizeRow& row)
    {
        auto* slider = named(new QSlider(Qt::Horizontal), row.key);
        slider->setRange(LIMITS[row.page].first, LIMITS[row.page].second);
        auto* value = make_label({}, TextRole::heading);
        value->setMinimumWidth(24);
        // The number is written only when the value changes. A slider starts at its lower limit,
        // so an own size equal to that limit would leave the label empty until the slider moves;
        // all rows are above it.
        connect(slider, &QSlider::valueChanged, value,
            [value](int now) { value->setText(QString::number(now)); });
        form->add(text_of(row.label), slider, value);
        sizes_[row.key] = slider;
    }

    QHBoxLayout* make_buttons()
    {
        auto* row = new QHBoxLayout;
        row->setSpacing(GAP);
        // `name` also forms the text key: "reset" looks up "dialog_theme_editor.btn_reset". The
        // button is returned so that the caller can make it the default.
        const auto add = [&](const char* name, Tone tone, Emphasis emphasis, auto run) {
            auto* button = make_button(
                name, text_of(std::string("dialog_theme_editor.btn_") + name), tone, emphasis, Place::dialog);
            connect(button, &QPushButton::clicked, this, run);
            row->addWidget(button);
            return button;
        };
        // Only the widgets change here; cancelling afterwards still keeps the stored theme.
        add("reset", Tone::quiet, Emphasis::soft, [this] {
            show_own_look();
            notify_info("Zurückgesetzt", text_of("THEME_MSG_RESET"), this);
        });
        row->addStretch();
        add("save", Tone::info, Emphasis::filled, guarded("theme.save", [this] {
            save();
        }))->setDefault(true);
        add("cancel", Tone::quiet, Emphasis::soft, [this] { reject(); });
        return row;
    }

    void choose_preset(int preset)
    {
        show_preset(preset);
        notify_info("Preset geladen", QString("Preset '%1' wurde geladen.").arg(PRESET_NAMES[preset]), this);
    }

    // Overwrites every row, the accent included, so nothing of the earlier input remains.
    void show_preset(int preset)
    {
        for (const auto& row : COLOR_ROWS)
            colors_.at(row.key)->setText(row.presets[preset]);
        for (const auto& row : SIZE_ROWS)
            sizes_.at(row.key)->setValue(row.presets[preset]);
    }

    // Sets the accent to #000000 too; the constructor replaces that at once, a reset by the user
    // does not.
    void show_own_look()
    {
        for (const auto& row : COLOR_ROWS)
            colors_.at(row.key)->setText(row.own);
        for (const auto& row : SIZE_ROWS)
            sizes_.at(row.key)->setValue(row.own);
    }

    std::string color(const char* key) const { return trimmed(from_qt(colors_.at(key)->text())); }

    // What differs from the letters' own look; the accent colour is a setting of its own. Nothing when
    // nothing does.
    Json changes() const
    {
        // Starting from an empty value rather than the stored theme makes a size that was moved
        // back to its own value disappear from the settings.
        Json changes;
        // The string_view makes this a comparison of text; two plain `const char*` would compare
        // addresses.
        for (const auto& row : COLOR_ROWS)
            if (row.key != std::string_view("color_accent") && to_upper(color(row.key)) != row.own)
                changes[row.key] = color(row.key);
        // With a left margin of 25 nothing is added; at 20 the result gains "page_margin_left":
        // 20.
        for (const auto& row : SIZE_ROWS)
            if (const int size = sizes_.at(row.key)->value(); size != row.own)
                changes[row.key] = size;
        return changes;
    }

    void save()
    {
        // The map is sorted by key, so with several wrong colours the accent is reported first,
        // then border, primary and secondary. The dialog stays open and nothing is stored.
        for (const auto& [key, field] : colors_)
            if (is_invalid(field)) {
                notify_warning("Farbe", "Eine Farbe besteht aus # und sechs Ziffern von 0 bis F.", this);
                field->setFocus();
                return;
            }
        // Theme and accent go out in one call, and the dialog is accepted only after it; if
        // storing throws, the dialog does not close as saved.
        SettingsStore(get_config_path())
            .set_settings(
                {{CUSTOM_THEME_SETTING, changes()}, {std::string(settings::PDF_ACCENT.path), accent()}});
        accept();
    }

    // Neither map owns its widgets; they belong to the dialog through Qt's parents.
    std::map<std::string, QLineEdit*> colors_;
    std::map<std::string, QSlider*> sizes_;
};

}

// `parent` must not be null, as its window becomes the dialog's parent. The accent is read from
// the field after the dialog has closed, which works because the dialog object lives until the
// return.
std::optional<std::string> edit_pdf_theme(const std::string& accent, QWidget* parent)
{
    ThemeEditorDialog dialog(accent, parent->window());
    if (dialog.exec() != QDialog::Accepted)
        return {};
    notify_info("Gespeichert", text_of("THEME_MSG_SAVED"), parent);
    return dialog.accent();
}

// Paints only on a change of text, so it has to be connected before the field gets its first
// colour. With the swatch as context, the connection ends when the swatch is deleted. The caller
// places the returned widget in a layout, which gives it a parent.
QWidget* make_swatch(const QLineEdit* field)
{
    auto* swatch = named(new QFrame, "swatch");
    swatch->setFixedSize(28, 28);
    QObject::connect(field, &QLineEdit::textChanged, swatch, [swatch](const QString& text) {
        if (const auto color = text.trimmed(); is_hex_color(from_qt(color)))
            swatch->setStyleSheet(QString("background: %1; border: 1px solid %2; border-radius: 4px;")
                                      .arg(color, to_qt(applied_theme().color("border_strong"))));
    });
    return swatch;
}

}
