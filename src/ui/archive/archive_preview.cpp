/*
 * Shows one invoice in four tabs. show_invoice() keeps the row, looks up its papers and fills the
 * finance and details texts at once, while the PDF and the XML wait for load_visible(), which runs
 * for each new invoice and on each change of tab. show_file() goes round the selected invoice: it
 * puts a given file into the tab that its extension calls for.
 */
#include "ui/archive/archive_preview.h"

#include "finance/open_items/open_items.h"
#include "foundation/json_access.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "sales/document/lifecycle.h"
#include "sales/store/sales_repository.h"
#include "ui/archive/archive_texts.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/text_view.h"
#include "ui/widgets/previews/pdf_preview_canvas.h"

#include <QBoxLayout>
#include <QPlainTextEdit>
#include <QTabBar>
#include <QTabWidget>

namespace orvedo::ui {

using sales::Paper;

ArchivePreview::ArchivePreview(AppContext& app, QWidget* parent)
    : QWidget(parent), app_(app), tabs_(named(new QTabWidget, "archive_tabs")),
      pdf_(new PdfPreviewCanvas("Kein PDF im Archiv vorhanden."))
{
    set_tab_look(tabs_->tabBar(), TabLook::sub);
    tabs_->addTab(pdf_, "PDF");
    xml_ = add_text("xml", "XML");
    finance_ = add_text("finance", "Finanzen");
    details_ = add_text("details", "Details");
    tabs_->setCurrentWidget(details_);
    // Connected only now: adding the first tab and choosing the details already change the current
    // tab, and load_visible() would run while members are still unset.
    connect(tabs_, &QTabWidget::currentChanged, this, guarded("archive.preview", [this] { load_visible(); }));
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(tabs_);
    show_invoice(nullptr);
}

QPlainTextEdit* ArchivePreview::add_text(const char* name, const QString& title)
{
    auto* box = make_text_view(name);
    box->setAccessibleName(title);
    box->setLineWrapMode(QPlainTextEdit::WidgetWidth);
    tabs_->addTab(box, title);
    return box;
}

void ArchivePreview::show_invoice(const Json& row)
{
    row_ = row;
    papers_ = {};
    const auto repository = app_.repositories().sales_repo();
    const auto store = app_.repositories().repo();
    if (row_.is_null() || !repository) {
        details_->setPlainText(to_qt(archive_hint()));
        finance_->setPlainText(NO_INVOICE);
    } else {
        papers_ = sales::find_papers(
            *repository, sales::DocumentType::INVOICE, text_at(row_, "id"), text_at(row_, "snapshot_id"));
        details_->setPlainText(to_qt(describe_invoice(row_)));
        finance_->setPlainText(
            store ? to_qt(describe_finance(finance::OpenItems(*store, *repository), row_)) : QString());
    }
    // The tab in sight stays the same for the next invoice, so no signal would load its file.
    load_visible();
}

void ArchivePreview::load_visible()
{
    if (tabs_->currentWidget() == pdf_)
        pdf_->load_stored_pdf(to_qt(papers_[Paper::pdf]));
    // The XRechnung goes first, the ZUGFeRD XML is the fallback. Behind the && no XML is read
    // while another tab is in sight.
    if (tabs_->currentWidget() == xml_
        && !show_xml(papers_.has(Paper::xrechnung) ? papers_[Paper::xrechnung] : papers_[Paper::zugferd_xml]))
        xml_->setPlainText("Kein XML-Artefakt vorhanden.");
}

bool ArchivePreview::show_xml(const std::filesystem::path& file)
{
    auto content = is_own_path(file) ? platform::read_file(file) : platform::FileContent();
    if (!content.ok())
        return false;
    xml_->setPlainText(to_qt(readable_xml(std::move(content.text))));
    return true;
}

bool ArchivePreview::show_file(const std::filesystem::path& file)
{
    const auto type = to_lower(file.extension().string());
    if (type != ".pdf" && type != ".xml")
        return false;
    // Switch first, load after: the change of tab runs load_visible(), which would otherwise put
    // the selected invoice's own paper over the given file.
    tabs_->setCurrentWidget(type == ".pdf" ? static_cast<QWidget*>(pdf_) : xml_);
    if (type == ".xml")
        return show_xml(file);
    pdf_->load_stored_pdf(to_qt(file));
    // A PDF that yields no page counts as not shown, and the caller can open it another way.
    return pdf_->page_count() > 0;
}

}
