#pragma once

#include "ui/widgets/previews/preview_files.h"

#include <QPixmap>
#include <QWidget>
#include <map>

class QPlainTextEdit;
class QPushButton;
class QStackedWidget;
class QTabWidget;
class QVBoxLayout;

namespace orvedo::ui {

class Card;
class ImagePreviewCanvas;
class PdfPreviewCanvas;

struct PreviewPanelOptions {
    struct PdfTab {
        QString name;
        QString empty_text = QStringLiteral("Kein PDF verfügbar");
    };

    QString details_tab_name = QStringLiteral("Details");
    QString pdf_tab_name = QStringLiteral("PDF");
    QString xml_tab_name = QStringLiteral("XML");
    QString report_tab_name = QStringLiteral("Report");
    bool enable_xml = true;
    bool enable_report = true;
    std::vector<PdfTab> extra_pdf_tabs;
    QStringList extra_custom_tabs;
};

// Shows what is stored for a document: the owner's details, its PDFs, its XML or scan and the validation
// report, each in a tab.
class ArtifactPreviewPanel final : public QWidget {
    Q_OBJECT

public:
    explicit ArtifactPreviewPanel(const PreviewPanelOptions& options = {}, QWidget* parent = nullptr);

    QTabWidget* tabview() { return tabs_; }
    QWidget* get_tab(const QString& name) const;
    // What the tab is called where there is no room for all their names.
    void set_short_name(const QString& tab, const QString& short_name);
    // For the owner's widgets.
    QVBoxLayout* get_details_frame() { return details_; }

    void clear();
    // Without a tab name, in the first PDF tab.
    void load_pdf(const QString& path, const QString& tab_name = {});
    // The first stored file of each sort, in the order of the kinds. "IMAGE" as source type prefers a scan to
    // XML.
    void load_artifact(const std::string& entity_id, const std::vector<std::string>& kind_priorities,
        const std::string& source_type = {});

    // The file, or the entity's stored report where there is one.
    void load_report(const std::string& report_path, const std::string& entity_id = {},
        std::vector<std::string> report_kinds = {});
    void set_report_message(const QString& text);

    // Called by nothing yet.
    // None when the XML tab is off.
    QPlainTextEdit* xml_box() { return xml_box_; }

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    QWidget* add_tab(const QString& name);
    void fit_tab_names();
    void add_pdf_tab(const PreviewPanelOptions::PdfTab& tab);
    void add_xml_tab();
    void add_report_tab(const QString& name);
    void show_xml(const std::filesystem::path& path);
    void show_image(const std::filesystem::path& path);
    void show_image_message(const QString& message);
    void show_xml_mode(bool xml);
    std::string active_tab() const;
    void open_current_report();

    QTabWidget* tabs_;
    std::map<QString, QString> short_names_;
    QVBoxLayout* details_;
    std::map<QString, PdfPreviewCanvas*> pdfs_;
    QString pdf_tab_name_;
    QString xml_tab_name_;
    QStackedWidget* xml_tab_ = nullptr;
    QPlainTextEdit* xml_box_ = nullptr;
    ImagePreviewCanvas* image_ = nullptr;
    QPlainTextEdit* report_box_ = nullptr;
    QPushButton* report_button_ = nullptr;
    std::filesystem::path report_path_;
};

// The card in which the panel stands beside a list.
Card* make_preview_card(ArtifactPreviewPanel* panel);

// Called by nothing yet.

// A picture no larger than the box, for a label of the owner; without one, the message that says why.
struct Thumbnail {
    QPixmap picture;
    QString message;
};
Thumbnail build_image_preview(const QString& image_path, int max_width, int max_height);

}
