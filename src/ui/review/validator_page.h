#pragma once

#include "einvoice/incoming/check.h"
#include "foundation/files/work_folder.h"
#include "ui/contracts/einvoice_pages.h"
#include "ui/contracts/latest_read.h"
#include "ui/review/validation_texts.h"

#include <QWidget>
#include <atomic>
#include <memory>
#include <optional>

class QBoxLayout;
class QGridLayout;
class QLabel;
class QLineEdit;
class QPlainTextEdit;
class QPushButton;
class QScrollArea;
class QTabWidget;

namespace orvedo::ui {

class AppContext;
class Card;
class CheckHistoryCard;
class CheckStateCard;
class FlowLayout;

// What the two validator pages share: the files above, the state of the check with the last ones, and a card
// of tabs for the result. A result belongs to its file: it goes when another one is chosen.
class ValidatorFrame : public QWidget, public ValidatorPage {
public:
    ~ValidatorFrame() override;

    // An XML file or, where the page takes them, a PDF. Told to the user when it does not exist.
    void open_file(const std::filesystem::path& file, bool start) override;
    void show_check(const std::filesystem::path& file, const einvoice::FileCheck& check) override;

protected:
    struct Setup {
        const char* name; // of the widget
        const char* title;
        einvoice::Rules rules;
        // The button while nothing runs and while a check does, titles of dialogs, and a message.
        const char* start;
        const char* running;
        const char* choose_xml;
        const char* choose_folder;
        const char* no_file;
        bool takes_pdf = false;
    };
    ValidatorFrame(AppContext& app, const Setup& setup, QWidget* parent);

    QPushButton* add_action(const char* name, const QString& text, std::function<void()> act);
    QScrollArea* add_blocks_tab(const QString& title);
    enum class TextWrap { no, yes };
    QPlainTextEdit* add_text_tab(const char* name, const QString& title, TextWrap wrap);
    void show_blocks(QScrollArea* tab, const std::vector<TextBlock>& blocks);
    // Texts out of files that may be large: they come a moment later, in place of all that is still awaited.
    using FileText = std::pair<QPlainTextEdit*, std::function<std::string()>>;
    void show_texts(std::vector<FileText> texts);
    QTabWidget* tabs() { return tabs_; }
    QBoxLayout* results() { return results_; } // a preview may stand left of the tabs

    virtual void show_result() = 0;
    virtual void clear_result() = 0;
    virtual void tell_end() { } // of a check, which takes long enough to look elsewhere

    // The file that is chosen, and its result; nothing before there is one.
    const std::filesystem::path& file() const { return file_; }
    const std::optional<einvoice::FileCheck>& result() const { return result_; }
    const QString& time() const { return time_; } // of the result
    CheckedPaths paths() const;
    bool is_pdf() const;
    bool is_running() const { return is_running_; }
    void show_state(const CheckState& state);
    void open(const std::filesystem::path& path);
    void open_report_folder();

    AppContext& app_;

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    QWidget* build_title_row();
    QWidget* build_results();
    QWidget* build_files();
    QLineEdit* add_file_row(
        QGridLayout* grid, const char* name, const QString& caption, std::function<void()> choose);
    void choose_file(const QString& title, const QString& filter);
    void choose_folder();
    void set_report_folder();
    std::filesystem::path make_report_folder(); // empty when it cannot be made
    void start();
    void finish(einvoice::FileCheck check);
    void forget();
    void take(einvoice::FileCheck check);
    void refresh();

    Setup setup_;
    std::filesystem::path file_;
    std::optional<einvoice::FileCheck> result_;
    QString time_;
    std::shared_ptr<std::atomic<bool>> cancelled_;
    std::optional<WorkFolder> work_; // the report folder is the user's own
    bool is_running_ = false;

    FlowLayout* actions_;
    QLineEdit* xml_ = nullptr;
    QLineEdit* pdf_ = nullptr;
    QLineEdit* folder_ = nullptr;
    QPushButton* start_ = nullptr;
    QBoxLayout* files_row_ = nullptr;
    CheckStateCard* state_;
    CheckHistoryCard* history_;
    QBoxLayout* results_;
    QTabWidget* tabs_;
    QLabel* verdict_;
    // Last: no result arrives any more once they are gone.
    LatestRead checks_;
    LatestRead texts_;
};

}
