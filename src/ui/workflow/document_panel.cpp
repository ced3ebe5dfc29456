#include "ui/workflow/document_panel.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/info_grid.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/previews/artifact_preview_panel.h"

#include <QBoxLayout>

namespace orvedo::ui {

namespace {

constexpr const char* DUNNING = "Mahnung";
constexpr const char* HYBRID = "ZUG-Hybrid";

}

DocumentPanel::DocumentPanel(QWidget* parent)
    : QFrame(parent), commands_(new QHBoxLayout), details_(new InfoGrid)
{
    setProperty("role", "card");
    commands_->setSpacing(GAP);
    PreviewPanelOptions options;
    options.enable_xml = false;
    options.enable_report = false;
    options.extra_pdf_tabs
        = {{DUNNING, "Keine Mahnung verfügbar"}, {HYBRID, "Kein ZUG-Hybrid-PDF verfügbar"}};
    preview_ = named(new ArtifactPreviewPanel(options), "preview");

    preview_->get_details_frame()->addWidget(details_);
    preview_->get_details_frame()->addStretch();

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP_CARD);
    column->setSpacing(GAP);
    column->addWidget(make_label("Vorschau & Aktionen", TextRole::card_title));
    column->addLayout(commands_);
    column->addWidget(preview_, 1);
    clear();
}

void DocumentPanel::clear()
{
    show_info({{{"Dokument:", "Kein Dokument ausgewählt"}}, {}, {}, {}});
}

void DocumentPanel::show_info(const DocumentInfo& info)
{
    details_->show_lines(info.lines);
    preview_->load_pdf(to_qt(info.pdf));
    preview_->load_pdf(to_qt(info.dunning_pdf), DUNNING);
    preview_->load_pdf(to_qt(info.hybrid_pdf), HYBRID);
}

}
