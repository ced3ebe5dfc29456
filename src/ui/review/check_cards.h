#pragma once

#include "ui/review/validation_texts.h"

#include <QFrame>
#include <deque>

class QProgressBar;

namespace orvedo::ui {

// The state of a check at a glance: framed and written in the colour of its outcome.
class CheckStateCard final : public QFrame {
public:
    explicit CheckStateCard(QWidget* parent = nullptr);

    void show_state(const CheckState& state, bool is_running = false);
    const CheckState& state() const { return state_; }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    CheckState state_;
    QProgressBar* progress_;
};

// The last checks of this page, newest first.
class CheckHistoryCard final : public QFrame {
public:
    explicit CheckHistoryCard(QWidget* parent = nullptr);

    void add(const QString& name, Tone tone, const QString& time);
    size_t count() const { return entries_.size(); }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    struct Entry {
        QString name;
        Tone tone;
        QString time;
    };

    std::deque<Entry> entries_;
};

}
