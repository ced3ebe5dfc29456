#pragma once

#include "foundation/worker_queue.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/einvoice_pages.h"
#include "ui/contracts/latest_read.h"
#include "ui/review/received_document.h"

#include <QWidget>
#include <atomic>
#include <memory>
#include <set>

class QBoxLayout;
class QHBoxLayout;
class QPushButton;

namespace orvedo::ui {

class CutLabel;
class LatestList;
class ReceivedPreview;
class ReceivedResults;
class VerdictCard;

// The page of received e-invoices of one kind: takes a file in, shows what it says and whether it is valid,
// and lets the user release it for finance. All slow work runs beside it; its result belongs to the document
// that it was started for, whatever is shown by then.
class ReceivedInvoicePage final : public QWidget,
                                  public ReceivedPage,
                                  public RuntimeRepoConsumer,
                                  public ReceivedDocumentsConsumer {
public:
    ReceivedInvoicePage(AppContext& app, ReceivedKind kind, QWidget* parent = nullptr);
    ~ReceivedInvoicePage() override;

    bool open_document(const std::string& incoming_id) override;
    void take_in_file(const std::filesystem::path& file);
    void check();

    void on_runtime_repo_rebind() override;
    void on_received_document_changed(const std::string& id) override;

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    QWidget* build_title_row();
    QWidget* build_latest();
    QPushButton* add_command(
        QHBoxLayout* row, const char* name, const QString& text, std::function<void()> action);
    void arrange();

    const char* source_type() const;
    void read_document(const std::string& id);
    void begin_with_document();
    void choose_file();
    void check_without_storing();
    void checked(const std::string& id, const std::string& problem);
    void decide(void (*decision)(AppContext&, QWidget*, ReceivedDocument));
    void save_page();
    void tell_problem();
    void export_page();
    void show_view_menu();
    void show_open_menu();
    void open_in_validator();

    void show_another_document();
    void show_document();
    void show_verdict();
    void set_status(const QString& text);

    AppContext& app_;
    ReceivedKind kind_;
    ReceivedDocument document_;
    std::string wanted_; // the id of the document that is shown, or will be once it is read
    bool is_reading_ = false; // until then nothing is done with what is on display
    bool is_opening_ = false; // as another one, not as it has changed
    std::set<std::string> running_; // documents that are being checked
    std::string problem_; // of the last check of this document

    CutLabel* status_;
    QPushButton* choose_;
    QPushButton* check_;
    QPushButton* view_; // only of XML files
    QPushButton* open_;
    VerdictCard* verdict_;
    QBoxLayout* columns_;
    ReceivedPreview* preview_;
    ReceivedResults* results_;
    LatestList* latest_ = nullptr; // only of XML files

    // Set when the page goes: programs that are still running end with it.
    std::shared_ptr<std::atomic<bool>> closing_ = std::make_shared<std::atomic<bool>>(false);
    QtDispatcher dispatcher_;
    WorkerQueue intake_{&dispatcher_};
    WorkerQueue checks_{&dispatcher_};
    LatestRead lists_;
    LatestRead documents_;
};

}
