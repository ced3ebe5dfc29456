#include "ui/workflow/document_panel.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/previews/artifact_preview_panel.h"

#include <QBoxLayout>
#include <QGridLayout>

namespace orvedo::ui {

namespace {

constexpr const char* DUNNING = "Mahnung";
constexpr const char* HYBRID = "ZUG-Hybrid";

QLabel* make_value(const std::string& text)
{
    auto* label = make_label(to_qt(text));
    label->setWordWrap(true);
    label->setTextFormat(Qt::PlainText);
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return label;
}

}

DocumentPanel::DocumentPanel(QWidget* parent)
    : QFrame(parent), commands_(new QHBoxLayout), details_(new QGridLayout)
{
    setProperty("role", "card");
    commands_->setSpacing(GAP);
    PreviewPanelOptions options;
    options.enable_xml = false;
    options.enable_report = false;
    options.extra_pdf_tabs
        = {{DUNNING, "Keine Mahnung verfügbar"}, {HYBRID, "Kein ZUG-Hybrid-PDF verfügbar"}};
    preview_ = named(new ArtifactPreviewPanel(options), "preview");

    details_->setHorizontalSpacing(GAP_CARD);
    details_->setVerticalSpacing(GAP_ROW);
    details_->setColumnStretch(1, 1);
    preview_->get_details_frame()->addLayout(details_);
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
    while (auto* item = details_->takeAt(0)) {
        delete item->widget();
        delete item;
    }
    int row = 0;
    for (const auto& [caption, value] : info.lines) {
        details_->addWidget(make_label(to_qt(caption), TextRole::muted), row, 0, Qt::AlignTop);
        details_->addWidget(make_value(value), row++, 1);
    }
    preview_->load_pdf(to_qt(info.pdf));
    preview_->load_pdf(to_qt(info.dunning_pdf), DUNNING);
    preview_->load_pdf(to_qt(info.hybrid_pdf), HYBRID);
}

}
