/*
 * Declares a validator page that fills the hooks of ValidatorFrame with its own tabs, menu and PDF
 * preview. The frame owns the file and the result; the members here are the widgets, which the
 * page sets to match them.
 */
#pragma once

#include "einvoice/zugferd/profile_rules.h"
#include "ui/review/validator_page.h"

class QAction;
class QPlainTextEdit;

namespace orvedo::ui {

class FindingsList;
class PdfPreviewCanvas;

// Checks a ZUGFeRD or Factur-X invoice, XML or PDF, by the rules of the active profile pack.
class ZugferdPage final : public ValidatorFrame {
public:
    explicit ZugferdPage(AppContext& app, QWidget* parent = nullptr);

    void show_findings(const einvoice::ZugferdFindings& findings) override;

protected:
    void showEvent(QShowEvent* event) override;

private:
    void show_result() override;
    void clear_result() override;
    void show_start();
    void tell_end() override;
    void build_more_menu();
    std::vector<InfoLine> active_pack() const;
    void copy_diagnosis();
    void jump_to_editor();

    QPushButton* svrl_;
    QPushButton* summary_xml_;
    // Null until build_more_menu has run in the constructor, which has to come before the first
    // clear_result.
    QAction* input_xml_ = nullptr;
    QAction* pdfa_report_ = nullptr;
    QAction* setup_pdfa_ = nullptr;
    QWidget* preview_card_;
    PdfPreviewCanvas* preview_;
    QScrollArea* summary_;
    FindingsList* findings_;
    QPlainTextEdit* svrl_text_;
    QPlainTextEdit* summary_text_;
};

}
