/*
 * Shows the checkout's summary as captioned lines and offers the ways out of a stuck state as
 * buttons. Two constant tables drive it: one says how to read each line from the summary, the
 * other ties each button to the capability that enables it and the action it stands for.
 * `has_way_out` reads the same table as the dialog, so it agrees with the buttons that can be
 * pressed. The dialog carries nothing out; it hands the chosen action back to its caller.
 */
#include "ui/multiuser/recovery_dialog.h"

#include "foundation/text.h"
#include "ui/shell/team_sentence.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/scroll_page.h"
#include "ui/widgets/look/shown_time.h"

#include <QDialog>
#include <QGridLayout>
#include <QPushButton>
#include <QVBoxLayout>
#include <algorithm>
#include <set>

namespace orvedo::ui {

namespace {

constexpr int WIDTH = 560;
constexpr int GREATEST_HEIGHT = 620;
// Values longer than this are shown once only, shorter ones as often as they occur.
constexpr int LONG_TEXT = 20;
// A row of the summary. The lambdas below capture nothing and so convert to plain function
// pointers, which allows a constant table; one that captures would not compile here.
struct Line {
    const char* caption;
    std::string (*value)(const CheckoutSummary& summary);
};
constexpr Line LINES[] = {
    {"Status:", [](const auto& now) { return now.status_label; }},
    {"Phase:", [](const auto& now) { return std::string(name_of(now.checkout_phase)); }},
    {"Operation:", [](const auto& now) { return std::string(name_of(now.operation_state)); }},
    {"Zustandsgrund:", [](const auto& now) { return now.state_reason; }},
    {"Blockierungsgrund:", [](const auto& now) { return now.blocking_reason; }},
    {"Lock-Inhaber:", [](const auto& now) { return now.lock_owner; }},
    {"Letzter Commit-Status:", [](const auto& now) { return std::string(name_of(now.last_commit_status)); }},
    {"Offene Änderungen:", [](const auto& now) { return std::to_string(now.dirty_count); }},
    {"Letztes Ereignis:", [](const auto& now) { return now.last_event; }},
    {"Ereignisstatus:", [](const auto& now) { return now.last_event_status; }},
    {"Übergangsgrund:", [](const auto& now) { return now.last_transition_reason; }},
    {"Übergangszeit:", [](const auto& now) { return now.last_transition_at; }},
    {"Hinweis:", [](const auto& now) { return now.error_hint; }},
};

// A button and the condition for it. A new entry here also counts in `has_way_out`, and takes the
// next free cell of the dialog's grid.
struct Choice {
    const char* name;
    const char* text;
    bool CheckoutCapabilities::*capability;
    CheckoutAction action;
    Tone tone;
    Emphasis emphasis;
};
constexpr Choice CHOICES[] = {
    {"resume", "Fortsetzen", &CheckoutCapabilities::can_resume, CheckoutAction::resume, Tone::normal,
        Emphasis::soft},
    {"retry_commit", "Commit erneut versuchen", &CheckoutCapabilities::can_retry_last_commit,
        CheckoutAction::retry_commit, Tone::normal, Emphasis::filled},
    {"abort", "Checkout verwerfen", &CheckoutCapabilities::can_abort_checkout, CheckoutAction::abort,
        Tone::danger, Emphasis::soft},
    {"force_takeover", "Übernehmen (Admin)", &CheckoutCapabilities::can_force_takeover,
        CheckoutAction::force_takeover, Tone::quiet, Emphasis::soft},
};

}

// True as soon as one capability in the table is set.
bool has_way_out(const RuntimeMode& mode)
{
    return std::ranges::any_of(
        CHOICES, [&](const Choice& choice) { return mode.team_checkout_capabilities.*choice.capability; });
}

std::optional<CheckoutAction> ask_recovery(QWidget* parent, const RuntimeMode& mode)
{
    QDialog dialog(parent);
    dialog.setObjectName("checkout_recovery");
    dialog.setWindowTitle("Team Checkout Recovery");
    dialog.setMinimumWidth(WIDTH);
    auto* column = new QVBoxLayout(&dialog);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_CARD);
    column->addWidget(make_label("Recovery / Checkout-Status", TextRole::total));
    auto* sentence
        = named(make_label(to_qt(text_or(recovery_sentence(mode), team_sentence(mode)))), "team_sentence");
    sentence->setWordWrap(true);
    column->addWidget(sentence);
    auto* lines = new FormColumn;
    std::set<QString> told; // one reason stands in several places
    for (const auto& [caption, value_of] : LINES) {
        const auto value = shown_time(value_of(mode.team_checkout_summary));
        // The length is tested first, so short values never enter the set and a status that equals
        // another still gets its row. A reason of 35 characters under both "Zustandsgrund:" and
        // "Blockierungsgrund:" appears only under the first, because the table's order decides;
        // the second row is dropped with its caption.
        if (value.size() > LONG_TEXT && !told.insert(value).second)
            continue;
        auto* text = make_label(value);
        text->setWordWrap(true);
        text->setTextInteractionFlags(Qt::TextSelectableByMouse);
        lines->add(caption, text);
    }
    auto* page = new ScrollPage;
    page->column()->addWidget(lines);
    column->addWidget(page, 1);

    std::optional<CheckoutAction> chosen;
    auto* grid = new QGridLayout;
    grid->setSpacing(GAP);
    int index = 0;
    for (const auto& choice : CHOICES) {
        auto* button = make_button(choice.name, choice.text, choice.tone, choice.emphasis, Place::dialog);
        // A way that is not open stays visible but disabled, so the buttons keep their places.
        button->setEnabled(mode.team_checkout_capabilities.*choice.capability);
        // Each handler keeps its own copy of the action. `chosen` and `dialog` are taken by
        // reference and live until `exec()` has returned.
        QObject::connect(button, &QPushButton::clicked, &dialog, [&, action = choice.action] {
            chosen = action;
            dialog.accept();
        });
        // Two buttons to a row: index 0 and 1 fill row 0, index 2 and 3 fill row 1. The close
        // button sits in row 1, column 3, pushed to the right by the stretching column 2. A fifth
        // choice would start row 2.
        grid->addWidget(button, index / 2, index % 2);
        ++index;
    }
    auto* close = make_button("close", "Schließen", Tone::quiet, Emphasis::soft, Place::dialog);
    QObject::connect(close, &QPushButton::clicked, &dialog, &QDialog::reject);
    grid->setColumnStretch(2, 1);
    grid->addWidget(close, 1, 3);
    column->addLayout(grid);
    dialog.resize(
        WIDTH, std::min(GREATEST_HEIGHT, column->totalHeightForWidth(WIDTH) + lines->heightForWidth(WIDTH)));
    // The result code is not needed: only an action button sets `chosen`, so closing the window in
    // another way answers nothing.
    dialog.exec();
    return chosen;
}

}
