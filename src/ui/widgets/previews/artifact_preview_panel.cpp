/*
 * Shows the stored files of one entity in tabs: details, PDFs, XML or image, and a validation
 * report. Tabs are found by their full name, kept as tab data, because the visible text may be
 * shortened or changed. load_artifact() empties the panel, looks up the files and fills the PDF
 * tab and the shared XML and image tab. Since that also empties the report, load_report() has to
 * come after it. The XML and report tabs are optional, so methods that fill them test for them
 * first.
 */
#include "ui/widgets/previews/artifact_preview_panel.h"

#include "einvoice/xrechnung/report_text.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/desktop.h"
#include "platform/file.h"
#include "sales/files/artifact_store.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/text_view.h"
#include "ui/widgets/previews/image_preview_canvas.h"
#include "ui/widgets/previews/pdf_preview_canvas.h"

#include <QBoxLayout>
#include <QFileInfo>
#include <QImageReader>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScrollArea>
#include <QStackedWidget>
#include <QTabBar>
#include <QTabWidget>
#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

const Logger LOG("artifact_preview");

// Longer XML files and plain reports are cut to this many characters before they reach the text
// box.
constexpr size_t LONGEST_TEXT = 1000000;

const QString NO_XML = QStringLiteral("Kein XML verfügbar");
const QString NO_REPORT = QStringLiteral("Kein Validierungsreport verfügbar");

QString report_text(const std::filesystem::path& path)
{
    // In lower case, so "Report.HTML" is treated as HTML too. HTML is reduced to its text under a
    // short heading; other endings are shown as they are.
    const std::string ending = to_lower(from_path(path.extension()));
    const std::string name = from_path(path.filename());
    if (ending == ".htm" || ending == ".html")
        return to_qt(fmt::format("PRÜFBERICHT (HTML)\n{}\nDatei: {}\n\n{}", std::string(60, '='), name,
            einvoice::extract_text_from_html(path)));
    const platform::FileContent file = platform::read_file(path);
    // load_report() catches this and shows the reason in the text box.
    if (!file.ok())
        throw std::runtime_error(file.error);
    // An empty file gets a line with its name, as a blank box would not tell it from a report that
    // was not loaded.
    return file.text.empty() ? to_qt("Report leer: " + name)
                             : to_qt(first_characters(file.text, LONGEST_TEXT));
}

}

ArtifactPreviewPanel::ArtifactPreviewPanel(const PreviewPanelOptions& options, QWidget* parent)
    : QWidget(parent), tabs_(named(new QTabWidget, "preview_tabs")),
      pdf_tab_name_(options.pdf_tab_name.isEmpty() ? QStringLiteral("PDF") : options.pdf_tab_name),
      xml_tab_name_(options.xml_tab_name.isEmpty() ? QStringLiteral("XML") : options.xml_tab_name)
{
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(tabs_);

    auto* content = new QWidget;
    details_ = new QVBoxLayout(content);
    details_->setContentsMargins(0, GAP, 0, GAP);
    auto* scroll = new QScrollArea;
    scroll->setWidgetResizable(true);
    scroll->setWidget(content);
    add_tab(options.details_tab_name)->layout()->addWidget(scroll);

    // The order of these calls is the order of the tabs. The main PDF tab comes before the extra
    // ones, so an extra tab of the same name is dropped rather than taking its place.
    add_pdf_tab({pdf_tab_name_});
    for (const auto& tab : options.extra_pdf_tabs)
        add_pdf_tab(tab);
    if (options.enable_xml)
        add_xml_tab();
    if (options.enable_report)
        add_report_tab(options.report_tab_name);
    for (const QString& name : options.extra_custom_tabs) {
        // Blank names and names already in use are skipped, because get_tab() would find just the
        // first of two equal ones.
        if (!name.trimmed().isEmpty() && !get_tab(name.trimmed()))
            add_tab(name.trimmed());
    }
}

QWidget* ArtifactPreviewPanel::add_tab(const QString& name)
{
    auto* page = new QWidget;
    auto* column = new QVBoxLayout(page);
    column->setContentsMargins(0, GAP, 0, 0);
    column->setSpacing(GAP);
    // The full name is stored beside the visible text. get_tab() goes by it and still finds the
    // tab after fit_tab_names() or show_xml_mode() changed the text.
    tabs_->tabBar()->setTabData(tabs_->addTab(page, name), name);
    return page;
}

void ArtifactPreviewPanel::add_pdf_tab(const PreviewPanelOptions::PdfTab& tab)
{
    const QString name = tab.name.trimmed();
    // The name is also the key of the canvas in pdfs_. A second one would replace the first there,
    // and the first tab could no longer be loaded.
    if (name.isEmpty() || get_tab(name))
        return;
    auto* pdf = new PdfPreviewCanvas(
        tab.empty_text.isEmpty() ? QStringLiteral("Kein PDF verfügbar") : tab.empty_text);
    add_tab(name)->layout()->addWidget(pdf);
    pdfs_[name] = pdf;
}

void ArtifactPreviewPanel::add_xml_tab()
{
    // Text and image share one tab and take turns in it. The text box is added first and so is the
    // one shown at the start.
    xml_tab_ = new QStackedWidget;
    xml_box_ = make_text_view("xml", NO_XML);
    image_ = new ImagePreviewCanvas;
    xml_tab_->addWidget(xml_box_);
    xml_tab_->addWidget(image_);
    tabs_->tabBar()->setTabData(tabs_->addTab(xml_tab_, xml_tab_name_), xml_tab_name_);
}

void ArtifactPreviewPanel::add_report_tab(const QString& name)
{
    report_box_ = make_text_view("report", NO_REPORT);
    report_button_ = make_button("open_report", QStringLiteral("Report öffnen"));
    report_button_->setMinimumWidth(140);
    // There is no report to open yet; load_report() enables the button.
    report_button_->setEnabled(false);
    connect(report_button_, &QPushButton::clicked, this, [this] { open_current_report(); });
    // The cast relies on add_tab() giving each page a QVBoxLayout. It is needed for the stretch,
    // which leaves the spare height to the text box.
    auto* column = static_cast<QVBoxLayout*>(add_tab(name)->layout());
    column->addWidget(report_button_, 0, Qt::AlignLeft);
    column->addWidget(report_box_, 1);
}

QWidget* ArtifactPreviewPanel::get_tab(const QString& name) const
{
    for (int i = 0; i < tabs_->count(); ++i) {
        // Compares the whole name exactly. The answer is null when no tab has it, which the
        // constructor uses to recognise duplicates.
        if (tabs_->tabBar()->tabData(i) == name)
            return tabs_->widget(i);
    }
    return nullptr;
}

void ArtifactPreviewPanel::set_short_name(const QString& tab, const QString& short_name)
{
    short_names_[tab] = short_name;
    fit_tab_names();
}

void ArtifactPreviewPanel::fit_tab_names()
{
    const auto name_tabs = [this](bool whole) {
        for (const auto& [name, short_name] : short_names_) {
            // For a name without a tab the index is -1, which QTabWidget ignores.
            const int index = tabs_->indexOf(get_tab(name));
            tabs_->setTabText(index, whole ? name : short_name);
            tabs_->setTabToolTip(index, whole ? QString() : name);
        }
    };
    // The whole names are set first so that their width can be measured; this also brings them
    // back when the panel has grown. If they need 620 and the panel has 500, the short names
    // follow, with the whole ones as tooltips.
    name_tabs(true);
    if (tabs_->tabBar()->sizeHint().width() > width())
        name_tabs(false);
}

void ArtifactPreviewPanel::resizeEvent(QResizeEvent* event)
{
    QWidget::resizeEvent(event);
    fit_tab_names();
}

void ArtifactPreviewPanel::clear()
{
    for (const auto& [name, pdf] : pdfs_)
        pdf->load_pdf({});
    if (xml_tab_) {
        image_->clear();
        xml_box_->setPlainText(NO_XML);
        // Also gives the tab its XML name back if an image was shown before.
        show_xml_mode(true);
    }
    set_report_message({});
}

void ArtifactPreviewPanel::load_pdf(const QString& path, const QString& tab_name)
{
    // An empty tab name means the main PDF tab. A name without a PDF tab is ignored.
    const auto tab = pdfs_.find(tab_name.isEmpty() ? pdf_tab_name_ : tab_name);
    if (tab != pdfs_.end())
        tab->second->load_stored_pdf(path);
}

void ArtifactPreviewPanel::load_artifact(const std::string& entity_id,
    const std::vector<std::string>& kind_priorities, const std::string& source_type)
{
    // Done before the checks, so a blank entity leaves an empty panel and not the files of the
    // former one.
    clear();
    if (trimmed(entity_id).empty() || kind_priorities.empty())
        return;
    // Spaces and case do not matter: " image " counts as IMAGE.
    const bool prefer_image = to_upper(trimmed(source_type)) == "IMAGE";
    LOG.info("FIN_PREVIEW_DIAG load_artifact start entity_id={} source_type={} prefer_image={} active_tab={}",
        entity_id, source_type, prefer_image, active_tab());
    const PreviewFiles files = find_preview_files(entity_id, kind_priorities);
    // Set when an image should be there but no file was found for it.
    const char* issue = files.image_expected && files.image.empty() ? "Bilddatei nicht gefunden." : "";
    if (!files.pdf.empty())
        load_pdf(to_qt(files.pdf));
    LOG.info(
        "FIN_PREVIEW_DIAG load_artifact paths entity_id={} pdf={} xml={} image={} image_seen={} issue={}",
        entity_id, !files.pdf.empty(), !files.xml.empty(), !files.image.empty(), files.image_expected, issue);
    // The PDF is already loaded here, so a panel without the XML tab still shows it.
    if (!xml_tab_)
        return;
    // With both files present, the source type decides: IMAGE shows the image, anything else the
    // XML. An image without XML is shown for every type. If neither exists, an expected image gets
    // its message and otherwise the tab stays as clear() left it.
    if (!files.image.empty() && (prefer_image || files.xml.empty()))
        show_image(files.image);
    else if (!files.xml.empty())
        show_xml(files.xml);
    else if (files.image_expected)
        show_image_message(issue);
    else if (prefer_image)
        LOG.info("ArtifactPreviewPanel: no image artifact/path resolved for IMAGE source (entity_id={})",
            entity_id);
}

std::string ArtifactPreviewPanel::active_tab() const
{
    // The visible text, so it can be a short name or "Bild" and is not suited for get_tab(). Here
    // it serves the log.
    return from_qt(tabs_->tabText(tabs_->currentIndex()));
}

// The tab of a scanned document is called after what it shows.
void ArtifactPreviewPanel::show_xml_mode(bool xml)
{
    const auto mode = [](bool of_xml) { return of_xml ? "xml" : "image"; };
    const int tab = tabs_->indexOf(xml_tab_);
    // Read before the change, for the comparison and the log below.
    const auto former = tabs_->tabText(tab);
    const auto name = xml ? xml_tab_name_ : QStringLiteral("Bild");
    LOG.info("FIN_PREVIEW_DIAG set_xml_mode from={} to={} active={} current_tab_name={}",
        mode(xml_tab_->currentWidget() == xml_box_), mode(xml), active_tab(), from_qt(former));
    // The page is switched even if the name already fits; the early return below spares just the
    // renaming.
    xml_tab_->setCurrentWidget(xml ? static_cast<QWidget*>(xml_box_) : image_);
    if (name == former)
        return;
    tabs_->setTabText(tab, name);
    LOG.info("FIN_PREVIEW_DIAG rename_tab ok old={} new={} active={} current_name={}", from_qt(former),
        from_qt(name), active_tab(), from_qt(name));
}

void ArtifactPreviewPanel::show_xml(const std::filesystem::path& path)
{
    // The text box comes to the front first, as the messages for a failed read appear in it too.
    show_xml_mode(true);
    const platform::FileContent file = platform::read_file(path);
    if (file.ok())
        xml_box_->setPlainText(to_qt(first_characters(file.text, LONGEST_TEXT)));
    else if (file.status == platform::FileContent::Status::missing)
        xml_box_->setPlainText(NO_XML);
    else
        xml_box_->setPlainText(QStringLiteral("XML-Datei konnte nicht gelesen werden."));
}

void ArtifactPreviewPanel::show_image(const std::filesystem::path& path)
{
    LOG.info("FIN_PREVIEW_DIAG render_image path={} exists={}", from_path(path), is_file(path));
    show_xml_mode(false);
    // load_image() answers the problem as text, empty when it worked. Here it goes to the log.
    if (const auto problem = image_->load_image(to_qt(path)); !problem.isEmpty())
        LOG.info("FIN_PREVIEW_DIAG refresh_image_preview failed path={} error={}", from_path(path),
            from_qt(problem));
    else
        LOG.info("FIN_PREVIEW_DIAG refresh_image_preview ok path={}", from_path(path));
}

void ArtifactPreviewPanel::show_image_message(const QString& message)
{
    LOG.info("FIN_PREVIEW_DIAG set_image_message msg={} image_src=", from_qt(message));
    show_xml_mode(false);
    image_->set_message(message);
}

void ArtifactPreviewPanel::load_report(
    const std::string& report_path, const std::string& entity_id, std::vector<std::string> report_kinds)
{
    if (!report_box_)
        return;
    // The usual kinds step in when the caller names none, provided there is an entity to search
    // for. Kinds given by the caller are left as they are.
    if (report_kinds.empty() && !trimmed(entity_id).empty())
        report_kinds
            = {sales::KIND_INCOMING_VALIDATION_REPORT_HTML, sales::KIND_INCOMING_VALIDATION_REPORT_XML};
    const std::filesystem::path path = find_report(report_path, entity_id, report_kinds);
    if (path.empty()) {
        set_report_message({});
        return;
    }
    try {
        // Reading may throw, so the path and the button follow after it. They then belong to the
        // text on the screen.
        report_box_->setPlainText(report_text(path));
        report_path_ = path;
        report_button_->setEnabled(true);
    } catch (const std::exception& error) {
        // Drops the path as well, so the button cannot open the report loaded before.
        set_report_message(QStringLiteral("Report konnte nicht gelesen werden: %1\nPfad: %2")
                               .arg(to_qt(error.what()), to_qt(path)));
    }
}

void ArtifactPreviewPanel::set_report_message(const QString& text)
{
    if (!report_box_)
        return;
    // Blank text stands for no report. Path and button are reset together with the text: the
    // button is enabled just while report_path_ names the report shown.
    report_box_->setPlainText(text.trimmed().isEmpty() ? NO_REPORT : text.trimmed());
    report_path_.clear();
    report_button_->setEnabled(false);
}

void ArtifactPreviewPanel::open_current_report()
{
    if (!platform::open_document(report_path_))
        notify_error(QStringLiteral("Fehler"),
            QStringLiteral("Der Report konnte nicht geöffnet werden:\n%1").arg(to_qt(report_path_)), this);
}

Thumbnail build_image_preview(const QString& image_path, int max_width, int max_height)
{
    // The result holds either a picture or a message for the user, and each early return below
    // fills the message.
    if (image_path.trimmed().isEmpty())
        return {{}, QStringLiteral("Kein Bild verfügbar.")};
    if (!QFileInfo(image_path).isFile())
        return {{}, QStringLiteral("Bilddatei nicht gefunden.")};
    QImageReader reader(image_path);
    // The content decides, not the ending: a PNG named .jpg is read as PNG. The next line turns
    // photos the way their metadata says.
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);
    const QByteArray format = reader.format().toLower();
    // An unrecognised format is empty and passes here; reading it fails below with its own
    // message.
    if (!format.isEmpty() && format != "png" && format != "jpeg" && format != "jpg")
        return {{}, QStringLiteral("Nicht unterstütztes Bildformat (nur PNG/JPG/JPEG).")};
    // At least 80 in each direction, also for a width or height of zero or less.
    const QSize box(std::max(80, max_width), std::max(80, max_height));
    // Scaling is set before reading, so a large picture need not be held at full size. 4000 by
    // 3000 in a box of 800 by 800 becomes 800 by 600. Smaller pictures keep their size, and an
    // unknown size is -1 and asks for no scaling.
    if (reader.size().width() > box.width() || reader.size().height() > box.height())
        reader.setScaledSize(reader.size().scaled(box, Qt::KeepAspectRatio));
    const QImage image = reader.read();
    if (image.isNull())
        return {{}, QStringLiteral("Bilddatei konnte nicht gelesen werden.")};
    return {QPixmap::fromImage(image), {}};
}

Card* make_preview_card(ArtifactPreviewPanel* panel)
{
    auto* card = new Card;
    // Adding the panel hands it over to the card. The card itself has no parent yet, so the caller
    // has to place it.
    card->body()->addWidget(panel);
    card->body()->setContentsMargins(GAP_CARD, GAP_SMALL, GAP_CARD, GAP_CARD);
    return card;
}

}
