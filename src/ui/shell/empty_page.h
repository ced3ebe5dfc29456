#pragma once

#include <QWidget>

namespace orvedo::ui {

// The quiet page of a tab that has no content yet: its name and one sentence.
class EmptyPage final : public QWidget {
public:
    EmptyPage(const QString& title, const QString& text, QWidget* parent = nullptr);
};

}
