#pragma once

#include "ui/review/received_document.h"

#include <QTabWidget>

class QLabel;
class QPlainTextEdit;

namespace orvedo::ui {

class FindingsList;
class InfoGrid;

// What a received invoice says and what its check has found, in tabs: other ones for XML than for PDF files.
class ReceivedResults final : public QTabWidget {
public:
    explicit ReceivedResults(ReceivedKind kind);

    void show_another_document(const ReceivedDocument& document);
    // Again after a check or a decision.
    void show_document(const ReceivedDocument& document);

private:
    QWidget* build_summary();
    QWidget* build_check();

    QLabel* check_figures_;
    InfoGrid* head_;
    InfoGrid* sums_;
    InfoGrid* check_lines_ = nullptr; // only of PDFs
    QPlainTextEdit* report_;
    QPlainTextEdit* content_;
    FindingsList* findings_;
};

}
