/*
 * Builds the frame of a validator page and takes a file from its choice to the shown verdict.
 * open_file sets the file, start makes the report folder and hands the check to checks_, and
 * finish receives the answer; show_check takes in a check that is already done. Both go through
 * take, which stores the result and brings the card, the fields and the results up to date. The
 * members file_, is_running_, result_ and cancelled_ describe the current run, so forget has to
 * come before another file takes its place.
 */
#include "ui/review/validator_page.h"

#include "einvoice/incoming/incoming_documents.h"
#include "foundation/hash.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/desktop.h"
#include "platform/identity.h"
#include "ui/contracts/app_context.h"
#include "ui/review/check_cards.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/info_grid.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/text_view.h"

#include <QBoxLayout>
#include <QFileDialog>
#include <QGridLayout>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScrollArea>
#include <QStyle>
#include <QTabBar>
#include <QTabWidget>
#include <QTime>

namespace orvedo::ui {

using einvoice::FileCheck;
using einvoice::Rules;

namespace {

constexpr int WIDE = 1280; // with less room the cards stand below the files
constexpr int LEAST_RESULTS_HEIGHT = 320;

// From its beginning.
void show_path(QLineEdit* field, const QString& path)
{
    field->setText(path);
    field->setToolTip(path);
    field->setCursorPosition(0);
}

}

ValidatorFrame::ValidatorFrame(AppContext& app, const Setup& setup, QWidget* parent)
    : QWidget(parent), app_(app), setup_(setup), actions_(new FlowLayout), state_(new CheckStateCard),
      history_(new CheckHistoryCard), results_(new QBoxLayout(QBoxLayout::LeftToRight)),
      tabs_(new QTabWidget), verdict_(named(make_label({}, TextRole::section_title), "verdict"))
{
    setObjectName(setup.name);
    auto* title_row = build_title_row(); // first in the order of the keyboard
    auto* content = new QWidget;
    auto* content_column = new QVBoxLayout(content);
    content_column->setContentsMargins(0, 0, 0, 0);
    content_column->setSpacing(GAP_CARD);
    content_column->addWidget(build_files());
    results_->setSpacing(GAP_CARD);
    results_->addWidget(build_results(), 2);
    content_column->addLayout(results_, 1);
    auto* scroll = new QScrollArea;
    scroll->setWidgetResizable(true);
    scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll->setWidget(content);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, GAP_PAGE);
    column->setSpacing(0);
    column->addWidget(title_row);
    column->addWidget(scroll, 1);
    // Needs start_ and the path fields, which build_title_row and build_files create, so it comes
    // last.
    refresh();
}

ValidatorFrame::~ValidatorFrame()
{
    // The check holds its own share of the flag and can still read it when the page is gone.
    // Before the first start there is no flag to set.
    if (cancelled_)
        *cancelled_ = true;
}

QWidget* ValidatorFrame::build_title_row()
{
    auto* row = new QWidget;
    row->setLayout(actions_);
    begin_title_row(actions_, make_label(setup_.title, TextRole::page_title), 0);
    start_ = make_button("validate", setup_.start, Tone::accent, Emphasis::filled, Place::bar);
    connect(start_, &QPushButton::clicked, this, guarded("validator.start", [this] { start(); }));
    actions_->addWidget(start_);
    return row;
}

QWidget* ValidatorFrame::build_results()
{
    tabs_->setObjectName("results");
    set_tab_look(tabs_->tabBar(), TabLook::sub);
    verdict_->setContentsMargins(0, 0, GAP_CARD, 0);
    verdict_->setFixedHeight(30);
    // In the corner beside the tabs the verdict stays visible whichever tab is open.
    tabs_->setCornerWidget(verdict_);
    auto* card = new Card;
    card->body()->setContentsMargins(0, GAP_SMALL, 0, GAP);
    card->body()->addWidget(tabs_);
    card->setMinimumHeight(LEAST_RESULTS_HEIGHT);
    return card;
}

QWidget* ValidatorFrame::build_files()
{
    auto* fields = new QWidget;
    auto* grid = new QGridLayout(fields);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setHorizontalSpacing(GAP);
    grid->setVerticalSpacing(GAP_ROW);
    grid->setColumnStretch(1, 1);
    grid->addWidget(make_label("📁 Dateien", TextRole::card_title), 0, 0, 1, 4);
    xml_ = add_file_row(grid, "xml_file",
        "XML:", [this] { choose_file(setup_.choose_xml, "XML-Dateien (*.xml);;Alle Dateien (*)"); });
    // A page that takes no PDFs gets no such field, so refresh tests pdf_ before it writes to it.
    if (setup_.takes_pdf)
        pdf_ = add_file_row(grid, "pdf_file", "PDF:", [this] {
            choose_file(
                "Hybrid-PDF zur ZUGFeRD-Validierung auswählen", "PDF-Dateien (*.pdf);;Alle Dateien (*)");
        });
    folder_ = add_file_row(grid, "report_folder", "Report:", [this] { choose_folder(); });
    auto* open = make_button("open_report_folder", "Öffnen");
    connect(open, &QPushButton::clicked, this,
        guarded("validator.open_folder", [this] { open_report_folder(); }));
    // The last row is the one just added for the report folder. Without a PDF row the title is row
    // 0, XML row 1 and the folder row 2; the stretch then goes to the unused row 3, where it takes
    // the spare height and keeps the rows together at the top.
    grid->addWidget(open, grid->rowCount() - 1, 3);
    grid->setRowStretch(grid->rowCount(), 1);

    auto* card = new Card;
    files_row_ = new QBoxLayout(QBoxLayout::LeftToRight);
    files_row_->setSpacing(GAP_PAGE);
    auto* cards = new QHBoxLayout;
    cards->setSpacing(GAP_PAGE);
    // 300 and 360 are stretch factors, not pixels: the two cards share the width 5 to 6.
    cards->addWidget(state_, 300, Qt::AlignTop);
    cards->addWidget(history_, 360, Qt::AlignTop);
    files_row_->addWidget(fields, 1);
    files_row_->addLayout(cards, 1);
    card->body()->addLayout(files_row_);
    // Writes to folder_, so it can't come before that row is built.
    set_report_folder();
    return card;
}

QLineEdit* ValidatorFrame::add_file_row(
    QGridLayout* grid, const char* name, const QString& caption, std::function<void()> choose)
{
    // Taken once, because the count grows with the first widget added and the other two would land
    // a row lower.
    const int row = grid->rowCount();
    auto* field = named(new QLineEdit, name);
    field->setReadOnly(true);
    auto* label = make_label(caption, TextRole::muted);
    label->setBuddy(field);
    field->setAccessibleName(QString(caption).remove(':'));
    auto* button = make_icon_button((std::string("choose_") + name).c_str(), "…", caption + " auswählen");
    connect(button, &QPushButton::clicked, this, guarded("validator.choose", std::move(choose)));
    grid->addWidget(label, row, 0);
    grid->addWidget(field, row, 1);
    grid->addWidget(button, row, 2);
    return field;
}

QPushButton* ValidatorFrame::add_action(const char* name, const QString& text, std::function<void()> act)
{
    auto* button = make_button(name, text, Tone::normal, Emphasis::soft, Place::bar);
    connect(button, &QPushButton::clicked, this, guarded("validator.action", std::move(act)));
    // refresh does not touch these buttons; the caller enables them through the returned pointer.
    button->setEnabled(false);
    actions_->addWidget(button);
    return button;
}

QScrollArea* ValidatorFrame::add_blocks_tab(const QString& title)
{
    auto* tab = new QScrollArea;
    tab->setWidgetResizable(true);
    tabs_->addTab(tab, title);
    return tab;
}

QPlainTextEdit* ValidatorFrame::add_text_tab(const char* name, const QString& title, TextWrap wrap)
{
    auto* text = make_text_view(name);
    text->setAccessibleName(title);
    text->setLineWrapMode(wrap == TextWrap::yes ? QPlainTextEdit::WidgetWidth : QPlainTextEdit::NoWrap);
    tabs_->addTab(text, title);
    return text;
}

void ValidatorFrame::show_blocks(QScrollArea* tab, const std::vector<TextBlock>& blocks)
{
    auto* page = new QWidget;
    auto* column = new QVBoxLayout(page);
    column->setContentsMargins(GAP_CARD, GAP_CARD, GAP_CARD, GAP_CARD);
    column->setSpacing(GAP_ROW);
    for (const auto& [heading, lines] : blocks) {
        column->addWidget(make_label(to_qt(heading), TextRole::heading));
        auto* grid = new InfoGrid;
        grid->show_lines(lines);
        column->addWidget(grid);
        column->addSpacing(GAP_CARD);
    }
    column->addStretch();
    // The scroll area takes ownership and deletes the page it had before, so no pointer into an
    // old page may be kept.
    tab->setWidget(page);
}

void ValidatorFrame::show_texts(std::vector<FileText> texts)
{
    // Emptied at once, so that the texts of the former file don't stand there until the new ones
    // are read. The first function given to ask just reads; the second fills the views and pairs
    // them with the contents by index, so both must keep the same order.
    for (const auto& [view, read] : texts)
        view->clear();
    texts_.ask(
        [texts] {
            std::vector<std::string> contents;
            for (const auto& [view, read] : texts)
                contents.push_back(read());
            return contents;
        },
        [texts](const std::vector<std::string>& contents) {
            for (size_t i = 0; i < texts.size(); ++i)
                texts[i].first->setPlainText(to_qt(contents[i]));
        });
}

void ValidatorFrame::choose_file(const QString& title, const QString& filter)
{
    const auto chosen = QFileDialog::getOpenFileName(this, title, to_qt(file_.parent_path()), filter);
    if (!chosen.isEmpty())
        open_file(path_from_qt(chosen), false);
}

void ValidatorFrame::choose_folder()
{
    const auto chosen = QFileDialog::getExistingDirectory(this, setup_.choose_folder, folder_->text());
    if (!chosen.isEmpty())
        show_path(folder_, chosen);
}

void ValidatorFrame::set_report_folder()
{
    // This names the folder without creating it; make_report_folder does that when a check starts.
    const auto downloads = platform::home_folder() / "Downloads";
    show_path(folder_,
        setup_.rules == Rules::kosit ? to_qt(downloads / "Orvedo_Validator")
                                     : app_.resolve_default_export_dir(to_qt(downloads)));
}

// Without a folder of downloads the reports go where the program keeps its own files.
std::filesystem::path ValidatorFrame::make_report_folder()
{
    const auto wanted = path_from_qt(folder_->text());
    for (const auto& folder : {wanted, get_appdata_root() / "reports" / "validator"}) {
        std::error_code error;
        // With an error code, a folder that can't be created leads on to the next candidate and
        // not to an exception. The field is set to the folder in use, because paths and
        // open_report_folder read it from there. An empty path tells start that neither worked.
        std::filesystem::create_directories(folder, error);
        if (error)
            continue;
        show_path(folder_, to_qt(folder));
        return folder;
    }
    return {};
}

void ValidatorFrame::open_file(const std::filesystem::path& file, bool start_now)
{
    // Returns before anything is changed, so a missing file leaves the former result and a running
    // check as they are.
    if (!is_file(file))
        return notify_warning(setup_.title,
            to_lower(from_path(file.extension())) == ".pdf"
                ? "Die ausgewählte PDF-Datei wurde nicht gefunden."
                : "Die übergebene XML-Datei wurde nicht gefunden.",
            this);
    // Also clears is_running_ and result_: with the first still set, start would return at once,
    // and with the second, show_state would label the new file as if it had a verdict.
    forget();
    file_ = file;
    show_state(ready_state());
    clear_result();
    refresh();
    if (start_now)
        start();
}

void ValidatorFrame::start()
{
    if (is_running_)
        return;
    if (file_.empty())
        return notify_warning(setup_.takes_pdf ? setup_.title : "Hinweis", setup_.no_file, this);
    // Comes before is_running_ is set, so a failure here leaves the page ready for another try.
    const auto folder = make_report_folder();
    if (folder.empty())
        return notify_error(
            setup_.title, "Report-Ordner konnte nicht erstellt werden:\n" + folder_->text(), this);

    is_running_ = true;
    result_.reset();
    clear_result();
    refresh();
    const auto name = from_path(file_.filename());
    show_state(setup_.rules == Rules::kosit ? kosit_running_state(name)
                                            : running_state(name, from_path(folder.filename())));
    // A new flag for each run, because the old one may be set already and belongs to a cancelled
    // check. The work folder gets a random name of its own too. The lambda captures copies, so the
    // members can change while the check runs.
    cancelled_ = std::make_shared<std::atomic<bool>>(false);
    work_.emplace(einvoice::drawing_folder(random_uuid()));
    checks_.ask(
        [file = file_, folder, work = work_->path(), rules = setup_.rules, cancelled = cancelled_] {
            return einvoice::check_file(
                file, {.folder = folder, .work = work, .rules = rules, .cancelled = [cancelled] {
                           return cancelled->load();
                       }});
        },
        [this](FileCheck& check) { finish(std::move(check)); });
}

void ValidatorFrame::finish(FileCheck check)
{
    // Comes first, because the verdict, the tone and the time for the history are set by it. On a
    // page that takes PDFs the entry starts with the kind, as "[PDF] rechnung.pdf"; otherwise it
    // is the plain name.
    take(std::move(check));
    if (result_->has_verdict())
        history_->add((setup_.takes_pdf ? is_pdf() ? "[PDF] " : "[XML] " : "") + to_qt(file_.filename()),
            state_->state().tone, time_);
    tell_end();
}

// Shows a finished check without starting one. It goes past finish, so it adds nothing to the
// history and doesn't call tell_end.
void ValidatorFrame::show_check(const std::filesystem::path& file, const FileCheck& check)
{
    forget();
    file_ = file;
    take(check);
}

// Whatever is being checked is of no interest any more.
void ValidatorFrame::forget()
{
    if (cancelled_)
        *cancelled_ = true;
    checks_.forget();
    is_running_ = false;
    result_.reset();
}

void ValidatorFrame::take(FileCheck check)
{
    // is_running_ and result_ are set before show_state and refresh, which read them. The time is
    // that of the answer, not of the start.
    is_running_ = false;
    time_ = QTime::currentTime().toString("HH:mm:ss");
    result_ = std::move(check);
    const auto name = from_path(file_.filename());
    show_state(setup_.rules == Rules::kosit ? kosit_result_state(*result_, name, from_qt(time_))
                                            : result_state(*result_, name));
    refresh();
    show_result();
}

void ValidatorFrame::show_state(const CheckState& state)
{
    state_->show_state(state, is_running_);
    // Without a result the label has no text. A ready or running state would otherwise appear with
    // the mark "error", which stands for whatever is neither success nor warning.
    verdict_->setText(result_ ? to_qt(state.title) : QString());
    verdict_->setProperty("mark",
        state.tone == Tone::success       ? "success"
            : state.tone == Tone::warning ? "warning"
                                          : "error");
    // Qt does not apply a style sheet anew when a dynamic property changes; unpolishing and
    // polishing makes the label take the look of its new mark.
    verdict_->style()->unpolish(verdict_);
    verdict_->style()->polish(verdict_);
}

void ValidatorFrame::refresh()
{
    show_path(xml_, is_pdf() ? QString() : to_qt(file_));
    if (pdf_)
        show_path(pdf_, is_pdf() ? to_qt(file_) : QString());
    start_->setEnabled(!is_running_ && !file_.empty());
    start_->setText(is_running_ ? setup_.running : setup_.start);
}

CheckedPaths ValidatorFrame::paths() const
{
    // The file fills either xml or pdf, and an empty pdf is how zugferd_summary and diagnosis
    // recognise the XML mode.
    return {is_pdf() ? std::string() : from_path(file_), is_pdf() ? from_path(file_) : std::string(),
        from_qt(folder_->text())};
}

bool ValidatorFrame::is_pdf() const
{
    // Decided by the extension in upper or lower case, so ".PDF" counts too; the content is not
    // read.
    return to_lower(from_path(file_.extension())) == ".pdf";
}

void ValidatorFrame::open(const std::filesystem::path& path)
{
    if (!platform::open_document(path))
        notify_warning(setup_.title, "Die Datei konnte nicht geöffnet werden:\n" + to_qt(path), this);
}

void ValidatorFrame::open_report_folder()
{
    const auto folder = path_from_qt(folder_->text());
    if (std::filesystem::is_directory(folder))
        open(folder);
    else
        notify_info(
            setup_.title, "Der Report-Ordner entsteht mit der ersten Validierung:\n" + to_qt(folder), this);
}

void ValidatorFrame::resizeEvent(QResizeEvent* event)
{
    QWidget::resizeEvent(event);
    // At a width of 1279 the cards stand below the files, at 1280 beside them.
    files_row_->setDirection(width() < WIDE ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
}

}
