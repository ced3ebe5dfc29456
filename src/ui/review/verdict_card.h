#pragma once

#include "ui/review/received_texts.h"

#include <QFrame>
#include <array>

class QBoxLayout;
class QLabel;
class QPushButton;

namespace orvedo::ui {

// The verdict on a received invoice as the largest text of its page, beside it why, and what can be done.
class VerdictCard final : public QFrame {
public:
    VerdictCard();

    // The last check by the user, while it tells more than the stored verdict.
    enum class LastCheck { done, running, failed };
    void show_document(const ReceivedDocument& document, LastCheck last_check);
    // Stands below the verdict: that a check is running, or why there was none.
    void set_notice(const QString& text, Tone tone);
    void set_wide(bool wide);

    QPushButton* accept;
    QPushButton* reject;
    QPushButton* open_vendor;
    QPushButton* take_over_vendor;

private:
    QWidget* build_verdict();
    QWidget* build_reasons();
    QWidget* build_decisions();

    QBoxLayout* columns_;
    std::array<QFrame*, 2> lines_; // between the columns
    QLabel* light_;
    QLabel* headline_;
    QLabel* counts_;
    QLabel* meaning_;
    QLabel* conformance_;
    QLabel* assessment_;
    QLabel* next_step_;
    QLabel* more_; // where there is more to read
    QLabel* notice_;
    QLabel* validation_;
    QLabel* acceptance_;
};

}
