/*
 * Shows a received invoice to its reader as a PDF page or as extracted text, and has whichever of
 * them is missing drawn when it is wanted. show_document resets the state; each drawing then
 * leaves its result in members (a path, a text or a notice), and show_view turns these into what
 * the widgets display, so a change to them needs a call to it. The stop flag and the two reads
 * belong to the document on display and are renewed with it, because results arrive later than
 * they were asked for.
 */
#include "ui/review/received_preview.h"

#include "einvoice/incoming/incoming_documents.h"
#include "einvoice/incoming/page.h"
#include "einvoice/xrechnung/report_text.h"
#include "foundation/safe_path.h"
#include "platform/desktop.h"
#include "ui/review/received_texts.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/text_view.h"
#include "ui/widgets/previews/pdf_preview_canvas.h"

#include <QBoxLayout>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QStackedWidget>
#include <QTabBar>

namespace orvedo::ui {

namespace fs = std::filesystem;

namespace {

constexpr int LEAST_HEIGHT = 420;
constexpr const char* NO_PREVIEW = "Keine Vorschau verfügbar.\n\n1) XRechnung-Visualisierung laden oder\n"
                                   "2) Visualisierungs-PDF erzeugen.";

QString file_name(const fs::path& path)
{
    return to_qt(path.filename());
}

}

ReceivedPreview::ReceivedPreview(
    AppContext& app, ReceivedKind kind, std::function<void(const QString&)> on_status)
    : Card(kind == ReceivedKind::xrechnung ? "Preview" : "PDF-Vorschau"), app_(app),
      on_status_(std::move(on_status)), shown_(make_label({}, TextRole::muted)),
      views_(named(new QTabBar, "preview_kinds")), open_(make_button("open_preview", "Extern öffnen")),
      stack_(new QStackedWidget),
      canvas_(new PdfPreviewCanvas(
          kind == ReceivedKind::xrechnung ? NO_PREVIEW : "Keine PDF-Vorschau verfügbar.")),
      text_(make_text_view("text_view"))
{
    setMinimumHeight(LEAST_HEIGHT);
    canvas_->findChild<QPushButton*>("open_external")->hide(); // the card's head has one for both views
    text_->setLineWrapMode(QPlainTextEdit::WidgetWidth);
    stack_->addWidget(canvas_);
    stack_->addWidget(text_);
    set_tab_look(views_, TabLook::segments);
    views_->addTab("Visualisierung");
    views_->addTab("PDF");
    // The tabs are added in the order of PreviewKind, so its values serve as their indexes: page
    // is 1, the PDF tab. This comes before currentChanged is connected, so the slot below does not
    // run during construction.
    views_->setCurrentIndex(int(PreviewKind::page));
    for (auto* widget : std::initializer_list<QWidget*>{shown_, views_})
        widget->setVisible(kind == ReceivedKind::xrechnung);
    head()->insertWidget(1, shown_);
    head()->addWidget(views_);
    head()->addWidget(open_);
    body()->addWidget(stack_, 1);
    // The text is asked for before the view is refreshed, so that show_view already finds the
    // notice that draw_text leaves in page_text_.
    connect(views_, &QTabBar::currentChanged, this, guarded("received.preview", [this] {
        if (wants_text())
            draw_text();
        show_view();
    }));
    connect(
        open_, &QPushButton::clicked, this, guarded("received.open_preview", [this] { open_original(); }));
    // An empty document brings the widgets into their first state: without XML nothing is drawn.
    show_document({});
}

// A running drawing holds its own reference to the flag, so it can still read it after this object
// is gone, and end early.
ReceivedPreview::~ReceivedPreview()
{
    *stop_ = true;
}

void ReceivedPreview::show_document(const ReceivedDocument& document)
{
    *stop_ = true;
    // A new flag instead of a reset of the old one: drawings for the previous document hold the
    // old flag and must go on reading true, while those for the new one start with false.
    stop_ = std::make_shared<std::atomic<bool>>(false);
    // The callbacks write into the members without comparing ids, so outstanding results have to
    // be dropped before document_ changes.
    pages_.forget();
    texts_.forget();
    document_ = document;
    text_page_.clear();
    page_text_.clear();
    page_notice_.clear();
    if (wants_text())
        draw_text();
    show_view();
    // A page that is missing is drawn even while the text tab is in front. draw_page sets its
    // notice and refreshes the view again.
    if (!document.is_pdf() && !document.xml.empty() && document.page.empty())
        draw_page();
}

void ReceivedPreview::choose(PreviewKind kind)
{
    // Drawing and display follow from the tab bar's currentChanged. Choosing the tab that is
    // already current emits nothing, so nothing is redone.
    views_->setCurrentIndex(int(kind));
}

bool ReceivedPreview::wants_text() const
{
    return views_->currentIndex() == int(PreviewKind::text);
}

// A page that was drawn once is stored with its document.
void ReceivedPreview::draw_page(std::function<void()> then)
{
    // With a page at hand `then` runs at once, within this call. Otherwise it runs after the
    // drawing, failed or not, so it has to look at page() to learn whether there is one.
    if (!document_.page.empty())
        return then();
    on_status_("Status: ⏳ PDF-Erzeugung läuft...");
    page_notice_ = "PDF-Erzeugung läuft...";
    show_view();
    // Without the right to write there is no store, and the drawing gets a null pointer.
    const auto store = app_.may_write() ? app_.repositories().repo() : nullptr;
    // The job works on copies, since document_ and stop_ may be replaced while it runs.
    pages_.ask(
        [document = document_, store, stop = stop_] {
            return draw_received_page(document, store.get(), [stop] { return stop->load(); });
        },
        [this, then = std::move(then)](const DrawnReceivedPage& drawn) {
            document_.page = drawn.page;
            // An empty problem means success and also clears the notice, which lets show_view
            // change from the notice to the canvas.
            page_notice_ = to_qt(drawn.problem);
            on_status_(drawn.problem.empty() ? "Status: ✅ PDF gespeichert (" + file_name(drawn.page) + ")"
                    : drawn.problem == einvoice::JAVA_NEEDED
                    ? "Status: ❌ Java Runtime fehlt (VIS→PDF blockiert)"
                    : "Status: ❌ PDF-Erzeugung fehlgeschlagen (Details im Log)");
            show_view();
            then();
        });
}

void ReceivedPreview::draw_text()
{
    // text_page_ is set only by a success. A failed drawing is therefore tried again when the tab
    // is next chosen, while a finished one is kept until another document is shown.
    if (document_.xml.empty() || !text_page_.empty())
        return;
    page_text_ = "Visualisierung wird erzeugt …";
    const auto target = einvoice::drawing_folder(document_.id) / "Rechnung.html";
    texts_.ask(
        [xml = document_.xml, target, stop = stop_] {
            fs::create_directories(target.parent_path());
            // An HTML file that is already in the drawing folder counts as drawn: the style sheets
            // are not run again, only the text is extracted anew.
            einvoice::DrawnPage drawn{.ok = is_file(target)};
            if (!drawn.ok)
                drawn = einvoice::draw_page(
                    {.xml = xml, .target = target, .format = einvoice::PageFormat::html, .cancelled = [stop] {
                         return stop->load();
                     }});
            // The message has two uses: after a success it carries the extracted text, after a
            // failure the reason. Both end up in page_text_, and text_page_ tells them apart.
            if (drawn.ok)
                drawn.message = with_values_beside_captions(einvoice::extract_text_from_html(target));
            return drawn;
        },
        [this, target](const einvoice::DrawnPage& drawn) {
            text_page_ = drawn.ok ? target : fs::path();
            page_text_ = to_qt(drawn.message);
            on_status_(drawn.ok ? "Status: ✅ Visualisierung im Preview geladen (" + file_name(target) + ")"
                    : drawn.message == einvoice::NO_STYLE_SHEETS
                    ? QString("Status: ❌ ") + einvoice::NO_STYLE_SHEETS
                    : "Status: ❌ Vorschau fehlgeschlagen (Details im Log).");
            show_view();
        });
}

void ReceivedPreview::open_original()
{
    const auto& path = wants_text() ? text_page_ : document_.page;
    // The disk is asked as well, because the file may have gone since it was drawn.
    if (!is_file(path))
        return on_status_("Status: ⚠ Keine aktive Vorschau zum externen Öffnen.");
    on_status_((platform::open_document(path) ? "Status: ✅ Extern geöffnet ("
                                              : "Status: ❌ Externes Öffnen fehlgeschlagen (")
        + file_name(path) + ")");
}

void ReceivedPreview::show_view()
{
    const auto& original = wants_text() ? text_page_ : document_.page;
    shown_->setText("Aktiv: " + (original.empty() ? "—" : views_->tabText(views_->currentIndex())));
    // On the page tab the notice stands in for a missing page and borrows the text widget. With
    // neither page nor notice the canvas is shown, loaded with an empty path.
    const bool has_notice = !wants_text() && document_.page.empty() && !page_notice_.isEmpty();
    if (has_notice)
        text_->setPlainText(page_notice_);
    else if (!wants_text())
        canvas_->load_pdf(to_qt(document_.page));
    else if (!text_page_.empty())
        text_->setPlainText("XRECHNUNG-VISUALISIERUNG (TEXT-EXTRAKT, NICHT 1:1)\n" + QString(60, '=')
            + "\nDatei: " + file_name(text_page_)
            + "\nHinweis: Für die Originaldarstellung 'Anzeigen -> XRechnung-Visualisierung' und danach "
              "'Extern öffnen' nutzen.\n\n"
            + page_text_);
    else
        text_->setPlainText(page_text_.isEmpty() ? "Keine Visualisierung verfügbar." : page_text_);
    stack_->setCurrentWidget(wants_text() || has_notice ? static_cast<QWidget*>(text_) : canvas_);
    open_->setEnabled(!original.empty());
}

}
