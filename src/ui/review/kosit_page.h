/*
 * Declares a validator page that plugs into ValidatorFrame by overriding show_result() and
 * clear_result(), and adds its own widgets for the summary, the details, the findings, the XML and
 * the report text.
 */
#pragma once

#include "ui/review/validator_page.h"

class QPlainTextEdit;
class QStackedWidget;

namespace orvedo::ui {

class FindingsList;

// Checks any XML invoice with the official validator.
class KositPage final : public ValidatorFrame {
public:
    explicit KositPage(AppContext& app, QWidget* parent = nullptr);

private:
    void show_result() override;
    void clear_result() override;
    void open_report();
    void open_preview();

    QPushButton* report_;
    QPushButton* preview_;
    QScrollArea* summary_;
    QScrollArea* details_;
    FindingsList* findings_;
    QPlainTextEdit* xml_text_;
    QPlainTextEdit* report_text_;
};

}
