/*
 * Drives the preview widgets with small files written for each test, then reads zoom, page count,
 * labels and text boxes back. Files go below a scratch or data folder, and their paths are handed
 * to a canvas, to the panel or to the lookup that picks which file to show. The canvases get their
 * size and are shown before they load, since the first zoom is fitted to the room they have.
 */
#include "application.h"

#include "foundation/paths.h"
#include "foundation/settings/binding_context.h"
#include "foundation/settings/settings_store.h"
#include "sales/files/artifact_store.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/previews/artifact_preview_panel.h"
#include "ui/widgets/previews/image_preview_canvas.h"
#include "ui/widgets/previews/pdf_preview_canvas.h"
#include "ui/widgets/previews/preview_files.h"

#include <QLabel>
#include <QPainter>
#include <QPdfWriter>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScopeGuard>
#include <QTabWidget>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::test::write_text;
using orvedo::ui::test::child;

namespace {

class Previews : public orvedo::ui::test::WidgetTest {
protected:
    std::filesystem::path file(const char* name, const std::string& content = {})
    {
        const auto path = data_.scratch() / name;
        write_text(path, content);
        return path;
    }
    QString three_pages()
    {
        const QString path = to_qt(file("rechnung.pdf"));
        // The painter is declared after the writer and so is destroyed first, which ends the
        // document. The file is complete only once this method has returned.
        QPdfWriter writer(path);
        writer.setPageSize(QPageSize(QPageSize::A4));
        QPainter painter(&writer);
        for (int page = 1; page <= 3; ++page) {
            painter.drawText(100, 100, QString::number(page));
            // A break goes between pages only; one after the last would add a fourth, empty page.
            if (page < 3)
                writer.newPage();
        }
        return path;
    }
};

}

TEST_F(Previews, APdfShowsItsPagesAndStaysFree)
{
    PdfPreviewCanvas canvas;
    canvas.resize(630, 500);
    canvas.show();
    const QString path = three_pages();
    canvas.load_pdf(path);
    EXPECT_EQ(canvas.page_count(), 3);
    // An A4 page is 595 points wide and gets about 600 of the 630 pixels, so the fitted zoom is
    // close to 1.01.
    EXPECT_NEAR(canvas.zoom(), 600.0 / 595, 0.03);
    canvas.zoom_in();
    EXPECT_EQ(child<QLabel>(canvas, "zoom")->text(), QString("Zoom: %1%").arg(int(canvas.zoom() * 100)));
    for (int step = 0; step < 20; ++step)
        canvas.zoom_in();
    EXPECT_EQ(canvas.zoom(), 3.0);
    canvas.grab();
    // A file that is no PDF must also clear the three pages loaded before it.
    canvas.load_pdf(to_qt(file("kein.pdf", "no pdf")));
    EXPECT_EQ(canvas.page_count(), 0);
}

TEST_F(Previews, APictureIsFittedAndZoomed)
{
    ImagePreviewCanvas canvas;
    canvas.resize(400, 300);
    canvas.show();
    QImage image(200, 100, QImage::Format_RGB32);
    image.fill(Qt::red);
    const QString path = to_qt(file("scan.png"));
    image.save(path);
    EXPECT_EQ(canvas.load_image(path), QString());
    // The width decides: 396 of the 400 pixels over 200 gives 1.98, while the height alone would
    // allow nearly 3.
    EXPECT_NEAR(canvas.zoom(), 396 / 200.0, 0.01);
    canvas.zoom_reset();
    for (int step = 0; step < 8; ++step)
        canvas.zoom_in();
    EXPECT_EQ(child<QLabel>(canvas, "zoom")->text(), QStringLiteral("Zoom: 430%"));
    canvas.grab();
    image.scaled(10, 5).save(path);
    canvas.load_image(path);
    EXPECT_NEAR(canvas.zoom(), 39.6, 0.01) << "a small picture fills the view too";
    canvas.zoom_in();
    // Fitting may exceed the limit that holds for steps, so the next step brings 39.6 down to 8.0.
    EXPECT_EQ(canvas.zoom(), 8.0);
    image.save(path);
    EXPECT_EQ(canvas.load_image(path + 'x'), QStringLiteral("Bilddatei nicht gefunden."));
    EXPECT_EQ(build_image_preview(path, 100, 100).picture.size(), QSize(100, 50));
}

TEST_F(Previews, ThePanelShowsAReportAndLetsItGo)
{
    ArtifactPreviewPanel panel({.extra_pdf_tabs = {{QStringLiteral("PDF")}, {QStringLiteral("Mahnung")}}});
    EXPECT_EQ(panel.tabview()->count(), 5);
    write_text(data_.root() / "reports/a.html", "<p>gut</p>");
    panel.load_report("reports/a.html");
    EXPECT_TRUE(child<QPlainTextEdit>(panel, "report")->toPlainText().endsWith(QStringLiteral("gut")));
    EXPECT_TRUE(child<QPushButton>(panel, "open_report")->isEnabled());
    // This path climbs out of the data folder, so no report is opened and the button enabled by
    // the previous one is disabled again.
    panel.load_report("../../etc/passwd");
    EXPECT_FALSE(child<QPushButton>(panel, "open_report")->isEnabled());
    panel.load_artifact("", {});
    EXPECT_EQ(panel.xml_box()->toPlainText(), QStringLiteral("Kein XML verfügbar"));
}

TEST_F(Previews, AScanOfThisPcIsFoundWithoutARecordButNotInACheckout)
{
    const auto place = sales::artifact_rel_path("b-1", sales::KIND_INCOMING_IMAGE_RAW, "");
    const auto own = get_data_dir() / "artifacts" / place;
    const auto shared = data_.root() / "share/artifacts";
    write_text(own, "scan");
    // The published context belongs to the process, not to the fixture. The guard needs a name, or
    // it would run at once instead of at the end of the test.
    const auto restore = qScopeGuard([] { publish_active_context({}); });
    const auto find_in = [&](const char* mode) {
        SettingsStore(get_config_path())
            .set_settings({{"shared_db", {{"enabled", true}, {"db_path", "team.db"}, {"mode", mode}}}});
        publish_active_context(
            {.operating_mode = mode, .db_path = data_.root() / "share/team.db", .artifacts_root = shared});
        return find_preview_files("b-1", {sales::KIND_INCOMING_PDF_RAW}).image;
    };
    // Only the local copy exists so far: team mode falls back to it, while a checkout reports
    // nothing.
    EXPECT_EQ(find_in(SHARED_TEAM), own);
    EXPECT_EQ(find_in(TEAM_CHECKOUT_MODE), "");
    write_text(shared / place, "scan");
    EXPECT_EQ(find_in(SHARED_TEAM), shared / place) << "the database's own come first";
}
