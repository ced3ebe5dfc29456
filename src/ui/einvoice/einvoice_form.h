#pragma once

#include "einvoice/outgoing/output_run.h"
#include "sales/store/save_coordinator.h"
#include "ui/contracts/open_document.h"
#include "ui/einvoice/cards/form_choices.h"
#include "ui/einvoice/cards/form_record.h"
#include "ui/einvoice/cards/marked_fields.h"

#include <QTimer>
#include <QWidget>

class QLayout;
class QPushButton;
class QVBoxLayout;

namespace orvedo::ui {

class AdjustmentsCard;
class AppContext;
class AttachmentsCard;
class BuyerCard;
class HeaderCard;
class LineAdjustmentEditor;
class PaymentCard;
class PositionsTable;
class PrepaymentsCard;
class ScrollPage;
class SellerCard;
class TotalsCard;
enum class OutputEnd;

// The open invoice as an e-invoice needs it: a second view of the editor's document. What is typed here
// stands in the editor at once, and the other way round.
class EInvoiceForm final : public QWidget, public sales::EInvoiceOutputs {
public:
    EInvoiceForm(AppContext& app, FormChoices& choices);
    ~EInvoiceForm() override;

    // The open document changed, or another one is open.
    void document_changed();
    // The profile or the syntax was chosen on the tab's bar.
    void choices_changed();
    // What was typed for a final invoice is not part of the document: asks whether to save it.
    bool confirm_leaving(const QString& action_name);
    // Customers or companies were added or renamed.
    void refresh_names();

    void generate_xml() override { write_output(einvoice::OutputKind::xrechnung); }
    void generate_zugferd_xml() override { write_output(einvoice::OutputKind::zugferd_xml); }
    void generate_zugferd_pdf() override { write_output(einvoice::OutputKind::zugferd_pdf); }

protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    enum class Open { nothing, no_invoice, unread, final_invoice, invoice };

    void build_title_row(QVBoxLayout* column);
    void build_sections();
    Card* make_positions_card();
    QPushButton* add_command(QLayout* row, const char* name, const QString& text,
        std::function<void()> action, const QString& tooltip = {});
    std::vector<Card*> cards() const;
    void arrange();

    OpenDocument* document() const;
    Open what_is_open() const;
    void show_document(FormRecord record);
    void show_editable();
    void refresh();
    void record_changed();
    // The values that a final invoice still takes are kept beside it.
    Json stored_additions() const;
    bool has_new_additions() const;
    bool save_additions();
    void log_step(const std::string& event, const Json& members = Json::object()) const;
    void log_taken_over() const;
    void remind_of_stored_parties();

    sales::SnapshotBuild build_document() const;
    einvoice::Findings check() const;
    void import_record();
    void show_findings();
    void clear_form();
    void save();
    void show_check();
    void write_output(einvoice::OutputKind kind);
    OutputEnd check_and_write(const einvoice::OutputFormat& format);

    AppContext& app_;
    FormChoices& choices_;
    FormRecord record_;
    MarkedFields fields_;
    Open open_ = Open::nothing;
    // The document as it was last read, to tell whether it has changed since.
    sales::EditorForm known_form_;
    sales::PartyForms known_parties_;
    Json saved_additions_ = Json::object(); // of the final invoice that is shown
    bool showing_ = false;
    enum class Reminder { none, due, given } reminder_ = Reminder::none; // for each document
    std::vector<int> marked_rows_; // positions with a finding
    QTimer check_; // a moment after the last key: it builds a snapshot

    QLabel* title_;
    QLabel* notice_;
    std::vector<QPushButton*> commands_;
    QPushButton* more_;
    QPushButton* write_xml_;
    QPushButton* write_cii_;
    QPushButton* write_pdf_;
    ScrollPage* area_;
    std::unique_ptr<LineAdjustmentEditor> line_adjustments_;
    HeaderCard* header_;
    SellerCard* seller_;
    BuyerCard* buyer_;
    PaymentCard* payment_;
    Card* delivery_;
    Card* references_;
    Card* positions_card_;
    PositionsTable* positions_;
    TotalsCard* totals_;
    PrepaymentsCard* prepayments_;
    AdjustmentsCard* adjustments_;
    AttachmentsCard* attachments_;
    int arranged_ = 0;
};

}
