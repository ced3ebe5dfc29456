/*
 * Draws offers, order confirmations and invoices onto PDF pages and merges their attachments in.
 * The public methods lead to draw, which reads the JSON into a DrawnDocument, lets a Drawing lay
 * it out and save it, and then works on the saved file; a std::exception on the way is logged and
 * becomes false. Drawing goes from top to bottom with one cursor, y_. Blocks ask need for room or
 * check BOTTOM themselves, and turn_page starts a sheet with header and footer and sets the cursor
 * back to TOP. A snapshot is first mapped to a context and given its letter.
 */
#include "pdf/render/drawing_renderer.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "pdf/letter/context_mapper.h"
#include "pdf/letter/letter.h"
#include "pdf/letter/render_snapshot.h"
#include "pdf/render/drawing_canvas.h"
#include "pdf/render/drawing_document.h"
#include "pdf/render/pdf_merge.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"

#include <array>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

const Logger LOG("sales_pdf");

// Flowing content runs from 40 to 555.28 across and from 100 to 761.89 down. The header line at 85
// and the footer line at 771.89 lie outside that band.
constexpr float MARGIN = 40.0F;
constexpr float RIGHT = DrawingCanvas::WIDTH - MARGIN;
constexpr float TOP = 100.0F;
constexpr float BOTTOM = DrawingCanvas::HEIGHT - 80.0F;
constexpr float CELL_PADDING = 3.0F;

constexpr Ink GREY = {0x55 / 255.0F, 0x55 / 255.0F, 0x55 / 255.0F};
constexpr Ink LIGHT_GREY = {0.83F, 0.83F, 0.83F};
constexpr TextStyle NORMAL;
constexpr TextStyle BOLD = {Face::bold, 10.0F, 12.0F};
constexpr TextStyle TITLE = {Face::bold, 14.0F, 16.0F};
constexpr TextStyle SMALL_GREY = {Face::regular, 8.0F, 10.0F, GREY};

struct Column {
    const char* key;
    float share; // of the text width, in 460ths
};
// draw_group fills its cells in this order, and the description must stay at index 1, where
// parts_of and row_height expect it.
constexpr Column COLUMNS[] = {{"TH_POS", 40}, {"TH_DESC", 160}, {"TH_UNIT", 60}, {"TH_UNITPRICE", 70},
    {"TH_QTY", 60}, {"TH_TOTAL", 70}};
// The sum of the shares above. If one changes this must follow, or the table no longer ends at
// RIGHT.
constexpr float SHARES = 460.0F;
using Cells = std::array<std::string, std::size(COLUMNS)>;

// trimmed removes the blank that is left over when the zip or the city is lacking.
std::string party_city(const Json& party)
{
    return trimmed(first_text(party, {"zip", "postcode"}) + " " + text_at(party, "city"));
}

std::string party_street(const Json& party)
{
    return sales::render_street_line(text_at(party, "street"), text_at(party, "house_no"));
}

// Draws the letter from top to bottom and turns the page where it must.
class Drawing {
public:
    // Keeps references to both arguments, so they must outlive the drawing. An accent that cannot
    // be parsed becomes black.
    Drawing(const DrawnDocument& document, const LetterLanguage& language)
        : document_(document), language_(language), accent_(Ink::parse(document.accent).value_or(Ink()))
    {
        turn_page();
    }

    void draw(const std::filesystem::path& output)
    {
        draw_parties();
        paragraph(document_.title, TITLE);
        y_ += 10;
        for (const auto& line : document_.references)
            paragraph(line, SMALL_GREY);
        y_ += document_.references.empty() ? 0 : 10;
        paragraph(document_.intro);
        y_ += 20;
        // Handed on by reference, so the numbering runs through all tax groups: after two items at
        // 19% the first at 7% is number 3.
        int position = 0;
        for (const auto& [rate, items] : document_.items)
            draw_group(rate, items, position);
        draw_totals();
        for (const auto& note : document_.notes)
            paragraph(note);
        y_ += document_.notes.empty() ? 0 : 12;
        paragraph(document_.closing);
        for (const auto& line : document_.payment)
            paragraph(line);
        draw_legal_note();
        canvas_.save(output);
    }

private:
    std::string money(double amount) const { return fixed_text(amount, 2) + ' ' + document_.currency; }

    void turn_page()
    {
        canvas_.add_page();
        // Counted before the header is drawn: draw_header prints the facts only while page_ is 1,
        // and counting later would repeat them on the second page.
        ++page_;
        draw_header();
        draw_footer();
        y_ = TOP;
    }

    // Turns the page when the height does not fit above BOTTOM: at 700 a line of 12 fits, a block
    // of 72 does not. At TOP it stays put, since a fresh page would offer no more room and an
    // empty one would be left behind.
    void need(float height)
    {
        if (y_ + height > BOTTOM && y_ > TOP)
            turn_page();
    }

    void paragraph(const std::string& text, const TextStyle& style = NORMAL)
    {
        // Room is asked for line by line, so a long text may run on to the next page.
        for (const auto& line : canvas_.lines_of(text, style, RIGHT - MARGIN)) {
            need(style.leading);
            // The cursor moves first, because text is placed by its base line.
            y_ += style.leading;
            canvas_.text(MARGIN, y_, line, style);
        }
    }

    void draw_header()
    {
        constexpr TextStyle TINY = {Face::regular, 6.0F, 7.0F};
        constexpr TextStyle FACT = {Face::regular, 7.0F, 10.0F};
        // A logo that cannot be read does not stop the letter; a small text takes its place.
        if (!canvas_.picture(document_.logo, DrawingCanvas::WIDTH - 120, 30, 80, 40))
            canvas_.text_right(RIGHT, 60, language_.t("LABEL_LOGO_MISSING"), TINY);
        canvas_.line(MARGIN, 85, RIGHT, 85, 1, accent_);
        // The facts have a height of their own and do not move the cursor.
        float y = 150;
        for (const auto& [label, value] : document_.facts) {
            if (page_ > 1)
                break;
            canvas_.text(RIGHT - 170, y, label, FACT);
            canvas_.text_right(RIGHT, y, value, FACT);
            y += FACT.leading;
        }
    }

    std::vector<std::string> contact_column() const
    {
        const auto& seller = document_.seller;
        return {text_at(seller, "name"), "Tel: " + first_text(seller, {"contact.phone", "phone"}),
            "Mail: " + first_text(seller, {"contact.email", "email"})};
    }

    std::vector<std::string> register_column() const
    {
        const auto& seller = document_.seller;
        std::vector<std::string> lines;
        const auto add = [&](const char* label, const std::string& value) {
            if (!value.empty())
                lines.push_back(label + value);
            return !value.empty();
        };
        add("Register: ", text_at(seller, "register"));
        // add tells whether it printed something, so the tax number appears only for a seller
        // without a VAT id.
        if (!add("USt-ID: ", text_at(seller, "vat_id")))
            add("Steuernummer: ", first_text(seller, {"tax_number", "tax_no"}));
        return lines;
    }

    std::vector<std::string> last_column() const
    {
        const auto& seller = document_.seller;
        const auto website = first_text(seller, {"website", "contact.website"});
        const auto email = first_text(seller, {"contact.email", "email"});
        if (!website.empty())
            return {"Web: " + website};
        return {email.empty() ? "Vielen Dank für Ihr Interesse!" : "E-Mail: " + email};
    }

    void draw_footer()
    {
        constexpr float LAST_LINE = DrawingCanvas::HEIGHT - 25;
        canvas_.line(MARGIN, DrawingCanvas::HEIGHT - 70, RIGHT, DrawingCanvas::HEIGHT - 70, 1, accent_);
        float x = MARGIN;
        for (const auto& lines : {contact_column(), register_column(), last_column()}) {
            // The columns are aligned at the bottom: three lines start at 796.89 and a single one
            // at 816.89, where both end. With no lines y is not used.
            float y = LAST_LINE - 10.0F * static_cast<float>(lines.size() - 1);
            for (const auto& line : lines) {
                canvas_.text(x, y, line, SMALL_GREY);
                y += 10;
            }
            x += (RIGHT - MARGIN) / 3;
        }
    }

    void draw_parties()
    {
        const auto& seller = document_.seller;
        const auto& buyer = document_.buyer;
        auto address = text_at(seller, "address");
        if (address.empty())
            address = party_street(seller) + ", " + party_city(seller);
        const auto country = first_text(seller, {"country", "country_code"});
        paragraph(
            fmt::format("{} · {}, {}", text_at(seller, "name"), address, country.empty() ? "DE" : country),
            {Face::regular, 9.0F, 12.0F, GREY});
        y_ += 10;
        paragraph(text_at(buyer, "name"), BOLD);
        // Empty parts are skipped, so that the address has no gaps.
        for (const auto& line :
            {party_street(buyer), party_city(buyer), first_text(buyer, {"country", "country_code"})})
            if (!line.empty())
                paragraph(line);
        y_ += document_.kind == DrawnKind::invoice ? 50 : 30;
    }

    // No row may be higher than a page, and none leaves a page half empty.
    std::vector<std::string> parts_of(const std::string& description) const
    {
        // A part is at most 25 * 12 + 6 = 306 points high, so two of them and a one-line table
        // head fit into the 661.89 points between TOP and BOTTOM. A description of 60 lines gives
        // parts of 25, 25 and 10.
        constexpr size_t MOST_LINES = 25;
        std::vector<std::string> parts;
        size_t count = 0;
        // Style and width must be those of draw_row, so that the joined lines break at the same
        // places when they are drawn.
        for (const auto& line : canvas_.lines_of(description, NORMAL, column_width(1) - 2 * CELL_PADDING)) {
            if (count++ % MOST_LINES == 0)
                parts.push_back(line);
            else
                parts.back() += "\n" + line;
        }
        return parts;
    }

    // Only the description sets the height: two lines give 2 * 12 + 6 = 30.
    float row_height(const Cells& cells) const
    {
        const auto lines = canvas_.lines_of(cells[1], NORMAL, column_width(1) - 2 * CELL_PADDING).size();
        return static_cast<float>(lines) * NORMAL.leading + 2 * CELL_PADDING;
    }

    // A share of 160 gives 160 * 515.28 / 460, about 179.2 points.
    static float column_width(size_t column) { return COLUMNS[column].share * (RIGHT - MARGIN) / SHARES; }

    // The cursor is the row's top edge on entry and its lower edge on return. The caller must have
    // made room, as no page is turned here.
    void draw_row(const Cells& cells, bool is_head)
    {
        const auto height = row_height(cells);
        // Filled before the text, since later drawing covers earlier drawing in a PDF.
        if (is_head)
            canvas_.fill(MARGIN, y_, RIGHT - MARGIN, height, LIGHT_GREY);
        float x = MARGIN;
        for (size_t column = 0; column < cells.size(); ++column) {
            float y = y_ + CELL_PADDING + NORMAL.size;
            for (const auto& line :
                canvas_.lines_of(cells[column], NORMAL, column_width(column) - 2 * CELL_PADDING)) {
                canvas_.text(x + CELL_PADDING, y, line);
                y += NORMAL.leading;
            }
            canvas_.line(x, y_, x, y_ + height, 0.5F);
            x += column_width(column);
        }
        // The loop draws the left edge of each column, so the right edge of the table is still to
        // do.
        canvas_.line(RIGHT, y_, RIGHT, y_ + height, 0.5F);
        canvas_.line(MARGIN, y_, RIGHT, y_, 0.5F);
        y_ += height;
        canvas_.line(MARGIN, y_, RIGHT, y_, is_head ? 1.0F : 0.5F, is_head ? accent_ : Ink());
    }

    void draw_head()
    {
        Cells heads;
        for (size_t column = 0; column < heads.size(); ++column)
            heads[column] = language_.t(COLUMNS[column].key);
        draw_row(heads, true);
    }

    void draw_group(double rate, const std::vector<DrawnItem>& items, int& position)
    {
        // Room for what follows the rows: a gap of 6, then 3 * 12 + 4 for the sums, then a gap of
        // 12, together 58 points.
        constexpr float SUBTOTALS = 60.0F;
        std::vector<Cells> rows;
        float height = NORMAL.leading + 2 * CELL_PADDING + SUBTOTALS;
        for (const auto& item : items) {
            const auto quantity = Json(item.quantity).dump();
            // The first part carries the number, unit and money, so there must be at least one;
            // further parts become rows with a description alone.
            auto parts = parts_of(item.description);
            rows.push_back({std::to_string(++position), std::move(parts.front()), item.unit,
                money(item.unit_price), quantity, money(item.total)});
            for (size_t part = 1; part < parts.size(); ++part)
                rows.push_back({"", std::move(parts[part])});
        }
        for (const auto& row : rows)
            height += row_height(row);
        // A group that fits on one page is kept together. A longer one starts where the cursor
        // stands and is broken between rows, with the head repeated on each new page.
        if (height <= BOTTOM - TOP)
            need(height);
        draw_head();
        for (const auto& row : rows) {
            if (y_ + row_height(row) > BOTTOM) {
                turn_page();
                draw_head();
            }
            draw_row(row, false);
        }
        y_ += 6;
        const auto sums = sums_of(rate, items);
        const auto percent = fixed_text(rate, 0);
        draw_sums(
            {{fmt::format("Netto ({}%)", percent), sums.net}, {fmt::format("Steuer {}%", percent), sums.tax},
                {fmt::format("Brutto ({}%)", percent), sums.gross}},
            {Face::regular, 9.0F, 12.0F});
        y_ += 12;
    }

    void draw_sums(const std::vector<std::pair<std::string, double>>& rows, const TextStyle& style)
    {
        // Keeps the rows together: three of 12 points ask for 40.
        need(static_cast<float>(rows.size()) * style.leading + 4);
        canvas_.line(RIGHT - 200, y_, RIGHT, y_, 1);
        for (const auto& [label, amount] : rows) {
            y_ += style.leading;
            canvas_.text(RIGHT - 200, y_, label, style);
            canvas_.text_right(RIGHT, y_, money(amount), style);
        }
    }

    void draw_totals()
    {
        constexpr float ROW = 18.0F;
        auto rows = document_.adjustments;
        // Works back from the net total to the sum of the positions: net 90 with an allowance of
        // -10 gives 100. This must happen before further rows are added, or they would be
        // subtracted too.
        double positions = document_.totals.net;
        for (const auto& [label, amount] : rows)
            positions -= amount;
        if (!rows.empty())
            rows.emplace(rows.begin(), language_.t("SUM_POSITIONS"), positions);
        for (const auto& [key, amount] : {std::pair("SUM_NET", document_.totals.net),
                 std::pair("SUM_TAX", document_.totals.tax), std::pair("SUM_GROSS", document_.totals.gross)})
            rows.emplace_back(language_.t(key), amount);
        // The label tells the direction, so the amount loses its sign: a balance of -25 is printed
        // as a refund of 25.
        if (document_.balance)
            rows.emplace_back(
                language_.t(*document_.balance < 0 ? "SUM_REFUND" : "SUM_DUE"), std::abs(*document_.balance));
        // Asked before top is noted, since turning the page moves the cursor. Three rows need 3 *
        // 18 + 18 = 72 points.
        need(static_cast<float>(rows.size()) * ROW + 18);
        const float top = y_;
        for (const auto& [label, amount] : rows) {
            const auto& style = label == rows.back().first ? BOLD : NORMAL;
            canvas_.text(RIGHT - 196, y_ + 13, label, style);
            canvas_.text_right(RIGHT - 4, y_ + 13, money(amount), style);
            y_ += ROW;
            canvas_.line(RIGHT - 200, y_, RIGHT, y_, 0.5F, accent_);
        }
        // The frame comes last, as its lower edge is known only after the rows.
        for (const float x : {RIGHT - 200, RIGHT})
            canvas_.line(x, top, x, y_, 1.5F, accent_);
        for (const float y : {top, y_})
            canvas_.line(RIGHT - 200, y, RIGHT, y, 1.5F, accent_);
        y_ += 18;
    }

    void draw_legal_note()
    {
        // The note stands at 751.89 however short the letter is. Text may run 10 points further,
        // down to BOTTOM, and then the note goes on a new page.
        constexpr float LINE = DrawingCanvas::HEIGHT - 90;
        if (y_ > LINE)
            turn_page();
        canvas_.line(MARGIN, LINE, RIGHT, LINE, 1, accent_);
        canvas_.text_centred(
            DrawingCanvas::WIDTH / 2, LINE + 10, document_.legal_note, {Face::oblique, 8.0F, 10.0F, GREY});
    }

    const DrawnDocument& document_;
    const LetterLanguage& language_;
    Ink accent_;
    DrawingCanvas canvas_;
    int page_ = 0;
    float y_ = 0.0F;
};

// A language that begins with en in any case, such as EN-us, gives English; everything else, an
// empty one included, gives German.
LetterLanguage language_of(const DrawingLook& look)
{
    return LetterLanguage(to_lower(look.language).starts_with("en") ? "en" : "de");
}

const char* name_of(DrawnKind kind)
{
    return kind == DrawnKind::offer ? "Angebot" : kind == DrawnKind::order_confirmation ? "AB" : "Rechnung";
}

bool draw(const Json& data, const Json& company, DrawnKind kind, const std::filesystem::path& output,
    const DrawingLook& look)
{
    try {
        const auto language = language_of(look);
        const auto document = read_drawn_document(data, company, kind, language, look);
        Drawing(document, language).draw(output);
        // Reads and writes the same path, so it must follow the save. If it throws the answer is
        // false although a file was already written.
        merge_pdf_attachments({{"mode", "MERGE"}, {"default_dir", from_path(get_project_root())},
                                  {"items", document.attachments}},
            output, output);
        return true;
    } catch (const std::exception& error) {
        LOG.error("{}-PDF Fehler: {}", name_of(kind), error.what());
        return false;
    }
}

}

// company_ serves as the seller when data has none.
bool SalesPDF::generate_offer_pdf(
    const Json& data, const std::filesystem::path& output, const DrawingLook& look) const
{
    return draw(data, company_, DrawnKind::offer, output, look);
}

bool SalesPDF::generate_oc_pdf(
    const Json& data, const std::filesystem::path& output, const DrawingLook& look) const
{
    return draw(data, company_, DrawnKind::order_confirmation, output, look);
}

bool SalesPDF::create_invoice_pdf(
    const Json& data, const std::filesystem::path& output, const DrawingLook& look) const
{
    return draw(data, company_, DrawnKind::invoice, output, look);
}

// The caller's type goes before the one in the snapshot.
bool SalesPDF::generate_pdf_from_snapshot(
    const Json& snapshot, const std::filesystem::path& output, const std::string& doc_type) const
{
    // A document that names no type is drawn as an offer.
    const auto type = to_upper(text_or(
        text_or(doc_type, first_text(snapshot, {"doc_type", "meta.doc_type"})), sales::DocumentType::OFFER));
    const DrawingLook look{text_or(text_at(snapshot, "settings.pdf_lang"), "de"),
        text_or(text_at(snapshot, "settings.pdf_theme"), "Corporate"),
        text_or(text_at(snapshot, "settings.pdf_accent"), "#70BFCB")};
    // Whatever is neither an offer nor an order confirmation is drawn as an invoice.
    const auto kind = type == sales::DocumentType::OFFER ? DrawnKind::offer
        : type == sales::DocumentType::OC                ? DrawnKind::order_confirmation
                                                         : DrawnKind::invoice;
    const PDFContextMapper mapper;
    auto context = kind == DrawnKind::invoice ? mapper.snapshot_to_invoice_pdf_context(snapshot)
                                              : mapper.snapshot_to_sales_pdf_context(snapshot);
    // The mapper reports a failure as a flag in the context, which must be asked before the
    // context is drawn.
    if (flag_at(context, MAPPING_FAILED))
        return false;
    // Needs a handler of its own, because the one in draw covers only what happens after this.
    try {
        const auto render = prepare_for_rendering(snapshot, type);
        // The prepared lists replace the mapped ones, so that tables and letter come from the same
        // data.
        for (const auto* key : {"lines", "allowances", "charges"})
            context[key] = list_at(render, key);
        // Its intro, closing and payment are used for invoices only; letter.info and
        // letter.tax_notes are read for every kind.
        context["letter"] = build_letter(render, letter_kind(type), language_of(look));
    } catch (const std::exception& error) {
        LOG.error("Snapshot-PDF Fehler: {}", error.what());
        return false;
    }
    return draw(context, company_, kind, output, look);
}

}
