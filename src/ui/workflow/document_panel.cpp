/*
 * Lays out the card beside the list: the title, the grid for the owner's buttons and the preview
 * with its tabs. show_info() keeps the info and hands its parts to the views; clear() takes the
 * same way with a single line. PDFs are left to load_visible(), which runs for new info and at
 * each change of tab.
 */
#include "ui/workflow/document_panel.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/info_grid.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/previews/artifact_preview_panel.h"
#include "ui/workflow/attachments_view.h"

#include <QBoxLayout>
#include <QGridLayout>
#include <QTabBar>
#include <QTabWidget>

namespace orvedo::ui {

namespace {

// These names are also the keys by which tabs are created, found, shortened and loaded, so each
// use has to take the same constant.
constexpr const char* DUNNING = "Mahnung";
constexpr const char* HYBRID = "ZUG-Hybrid";
constexpr const char* LINKS = "Verknüpfungen";
constexpr const char* ATTACHMENTS = "Anhänge";

struct PdfTab {
    const char* name;
    sales::Paper paper;
};
// Ties a tab to the paper it draws. A tab that isn't listed here loads nothing when it comes to
// the front.
constexpr PdfTab PDF_TABS[]
    = {{"PDF", sales::Paper::pdf}, {DUNNING, sales::Paper::dunning}, {HYBRID, sales::Paper::hybrid_pdf}};

// A layout the tab already has must be a QVBoxLayout, as the cast doesn't check it. A tab without
// one gets it here.
void fill(QWidget* tab, QWidget* content)
{
    auto* column = tab->layout() ? static_cast<QVBoxLayout*>(tab->layout()) : new QVBoxLayout(tab);
    column->addWidget(content);
}

}

DocumentPanel::DocumentPanel(AppContext& app, const Actions& actions, QWidget* parent)
    : QFrame(parent), commands_(new QGridLayout), details_(new InfoGrid),
      linked_(new LinksView("—", actions.open_linked)),
      links_(new LinksView("Keine Verknüpfungen vorhanden.", actions.open_linked)),
      attachments_(new AttachmentsView(app, actions.attachments_changed))
{
    setProperty("role", "card");
    commands_->setSpacing(GAP_ROW);
    PreviewPanelOptions options;
    options.enable_xml = false;
    options.enable_report = false;
    options.extra_pdf_tabs
        = {{DUNNING, "Keine Mahnung verfügbar"}, {HYBRID, "Kein ZUG-Hybrid-PDF verfügbar"}};
    options.extra_custom_tabs = {LINKS, ATTACHMENTS};
    preview_ = named(new ArtifactPreviewPanel(options), "preview");
    preview_->tabview()->tabBar()->setProperty("compact", true);
    preview_->set_short_name(HYBRID, "Hybrid");
    preview_->set_short_name(LINKS, "Links");
    auto* linked = new QHBoxLayout;
    linked->setSpacing(GAP_CARD);
    linked->addWidget(make_label("Verknüpfungen:", TextRole::muted), 0, Qt::AlignTop);
    linked->addWidget(linked_, 1);
    auto* details = preview_->get_details_frame();
    details->addWidget(details_);
    details->addLayout(linked);
    details->addStretch();
    fill(preview_->get_tab(LINKS), links_);
    // fill() has made sure that the tab has a layout. The stretch takes the spare height, so the
    // links stay at the top.
    static_cast<QVBoxLayout*>(preview_->get_tab(LINKS)->layout())->addStretch();
    fill(preview_->get_tab(ATTACHMENTS), attachments_);
    connect(preview_->tabview(), &QTabWidget::currentChanged, this,
        guarded("workflow.preview", [this] { load_visible(); }));

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP_CARD);
    column->setSpacing(GAP);
    column->addWidget(make_label("Vorschau & Aktionen", TextRole::card_title));
    column->addLayout(commands_);
    column->addWidget(preview_, 1);
    // Comes last because show_info() uses all the views created above.
    clear();
}

void DocumentPanel::show_info(DocumentInfo info)
{
    // Kept beyond this call, as load_visible() needs the papers again whenever the user changes
    // the tab.
    info_ = std::move(info);
    details_->show_lines(info_.lines);
    linked_->show_links(info_.links);
    links_->show_links(info_.links);
    attachments_->show_attachments(info_.row, info_.attachments, info_.attachments_error);
    load_visible();
}

void DocumentPanel::wait_for_info()
{
    attachments_->forget_document();
}

void DocumentPanel::show_attachments()
{
    preview_->tabview()->setCurrentWidget(preview_->get_tab(ATTACHMENTS));
}

void DocumentPanel::load_visible()
{
    for (const auto& [name, paper] : PDF_TABS)
        if (preview_->tabview()->currentWidget() == preview_->get_tab(name))
            preview_->load_pdf(to_qt(info_.papers[paper]), name);
}

}
