#include "ui/multiuser/recovery_dialog.h"

#include "foundation/json_access.h"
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
constexpr int LONG_TEXT = 20;
constexpr std::pair<const char*, const char*> LINES[]
    = {{"Status:", "status_label"}, {"Phase:", "checkout_phase"}, {"Operation:", "operation_state"},
        {"Zustandsgrund:", "state_reason"}, {"Blockierungsgrund:", "blocking_reason"},
        {"Lock-Inhaber:", "lock_owner"}, {"Letzter Commit-Status:", "last_commit_status"},
        {"Offene Änderungen:", "dirty_count"}, {"Letztes Ereignis:", "last_event"},
        {"Ereignisstatus:", "last_event_status"}, {"Übergangsgrund:", "last_transition_reason"},
        {"Übergangszeit:", "last_transition_at"}, {"Hinweis:", "error_hint"}};

struct Choice {
    const char* name;
    const char* text;
    const char* capability;
    CheckoutAction action;
    Tone tone;
    Emphasis emphasis;
};
constexpr Choice CHOICES[] = {
    {"resume", "Fortsetzen", "can_resume", CheckoutAction::resume, Tone::normal, Emphasis::soft},
    {"retry_commit", "Commit erneut versuchen", "can_retry_last_commit", CheckoutAction::retry_commit,
        Tone::normal, Emphasis::filled},
    {"abort", "Checkout verwerfen", "can_abort", CheckoutAction::abort, Tone::danger, Emphasis::soft},
    {"force_takeover", "Übernehmen (Admin)", "can_force_takeover", CheckoutAction::force_takeover,
        Tone::quiet, Emphasis::soft},
};

}

bool has_way_out(const RuntimeMode& mode)
{
    return std::ranges::any_of(CHOICES,
        [&](const Choice& choice) { return flag_at(mode.team_checkout_capabilities, choice.capability); });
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
    auto* sentence = named(make_label(to_qt(team_sentence(mode))), "team_sentence");
    sentence->setWordWrap(true);
    column->addWidget(sentence);
    auto* lines = new FormColumn;
    std::set<QString> told; // one reason stands in several places
    for (const auto& [caption, key] : LINES) {
        const auto value = shown_time(as_text(get(mode.team_checkout_summary, key)));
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
        button->setEnabled(flag_at(mode.team_checkout_capabilities, choice.capability));
        QObject::connect(button, &QPushButton::clicked, &dialog, [&, action = choice.action] {
            chosen = action;
            dialog.accept();
        });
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
    dialog.exec();
    return chosen;
}

}
