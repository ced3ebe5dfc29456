/*
 * Draws text, lines, boxes and pictures on A4 pages with libharu and saves them as a PDF. add_page
 * has to come before drawing or measuring, because both work on the current page. Callers count y
 * from the top, and each drawing method turns it round for PDF, which counts from the bottom.
 * Printing and measuring both choose their font through select, so widths match what is printed.
 */
#include "pdf/render/drawing_canvas.h"

#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <algorithm>
#include <charconv>
#include <fmt/format.h>
#include <hpdf.h>
#include <stdexcept>
#include <unicode/ucnv.h>

namespace orvedo::pdf {

namespace {

constexpr const char* ENCODING = "WinAnsiEncoding";
constexpr const char* FONTS[] = {"Helvetica", "Helvetica-Bold", "Helvetica-Oblique"};
// In the order of FONTS, as the face is the index into both. The oblique face falls back to the
// upright Lato.
constexpr const char* FONT_FILES[] = {"Lato-Regular.ttf", "Lato-Bold.ttf", "Lato-Regular.ttf"};
// What ICU writes for a letter that windows-1252 lacks; select searches for it.
constexpr char UNKNOWN_LETTER = '\x1a';

// libharu calls this on an error, so its failures reach callers as exceptions and the drawing
// calls need no status checks.
void on_error(HPDF_STATUS error, HPDF_STATUS detail, void*)
{
    throw std::runtime_error(fmt::format("drawing error {:#x} ({})", error, detail));
}

// For the standard fonts, which know the letters of Western Europe only.
std::string to_windows_1252(const std::string& text)
{
    UErrorCode status = U_ZERO_ERROR;
    // A letter takes one byte in windows-1252 and at least one in UTF-8, so the source length is
    // enough; the extra byte is for the terminator.
    std::string result(text.size() + 1, '\0');
    const auto length = ucnv_convert("windows-1252", "UTF-8", result.data(),
        static_cast<int32_t>(result.size()), text.data(), static_cast<int32_t>(text.size()), &status);
    result.resize(U_SUCCESS(status) ? length : 0);
    return result;
}

}

std::optional<Ink> Ink::parse(const std::string& text)
{
    unsigned colour = 0;
    const auto digits = trimmed(text);
    const auto* end = digits.data() + digits.size();
    // from_chars must reach the end, so "#12x456" is refused although it begins with valid digits.
    if (digits.size() != 7 || digits[0] != '#'
        || std::from_chars(digits.data() + 1, end, colour, 16).ptr != end)
        return std::nullopt;
    // For "#1A2B3C" a shift of 16 leaves 0x1A, which is 26 of 255 or about 0.1.
    const auto part = [&](int shift) { return static_cast<float>(colour >> shift & 0xff) / 255.0F; };
    return Ink{part(16), part(8), part(0)};
}

DrawingCanvas::DrawingCanvas() : document_(HPDF_New(on_error, nullptr), HPDF_Free)
{
    if (!document_)
        throw std::runtime_error("no memory for drawing");
    HPDF_SetCompressionMode(document_.get(), HPDF_COMP_ALL);
    HPDF_UseUTFEncodings(document_.get());
}

void DrawingCanvas::add_page()
{
    page_ = HPDF_AddPage(document_.get());
    HPDF_Page_SetSize(page_, HPDF_PAGE_SIZE_A4, HPDF_PAGE_PORTRAIT);
}

// Sets the font on the current page and returns the text in the bytes which that font expects, so
// callers must pass on the result and not their own text. One letter outside windows-1252, such as
// "ł", moves the whole text to Lato.
std::string DrawingCanvas::select(const TextStyle& style, const std::string& text) const
{
    const auto face = static_cast<size_t>(style.face);
    auto letters = to_windows_1252(text);
    if (letters.find(UNKNOWN_LETTER) == std::string::npos) {
        HPDF_Page_SetFontAndSize(page_, HPDF_GetFont(document_.get(), FONTS[face], ENCODING), style.size);
        return letters;
    }
    auto& name = loaded_fonts_[face];
    // Loaded on first need and remembered for each face; HPDF_TRUE embeds the font, so the
    // reader's computer need not have it.
    if (!name)
        name = HPDF_LoadTTFontFromFile(
            document_.get(), from_path(get_resource_path("fonts") / FONT_FILES[face]).c_str(), HPDF_TRUE);
    HPDF_Page_SetFontAndSize(page_, HPDF_GetFont(document_.get(), name, "UTF-8"), style.size);
    return text;
}

void DrawingCanvas::text(float x, float y, const std::string& text, const TextStyle& style)
{
    const auto letters = select(style, text);
    HPDF_Page_SetRGBFill(page_, style.ink.red, style.ink.green, style.ink.blue);
    HPDF_Page_BeginText(page_);
    // y is the baseline of the text, not its upper edge.
    HPDF_Page_TextOut(page_, x, HEIGHT - y, letters.c_str());
    HPDF_Page_EndText(page_);
}

void DrawingCanvas::text_right(float right, float y, const std::string& text, const TextStyle& style)
{
    // With right at 500 and a text 80 wide, printing starts at 420.
    this->text(right - width_of(text, style), y, text, style);
}

void DrawingCanvas::text_centred(float centre, float y, const std::string& text, const TextStyle& style)
{
    this->text(centre - width_of(text, style) / 2, y, text, style);
}

void DrawingCanvas::line(float x1, float y1, float x2, float y2, float width, const Ink& ink)
{
    HPDF_Page_SetLineWidth(page_, width);
    HPDF_Page_SetRGBStroke(page_, ink.red, ink.green, ink.blue);
    HPDF_Page_MoveTo(page_, x1, HEIGHT - y1);
    HPDF_Page_LineTo(page_, x2, HEIGHT - y2);
    HPDF_Page_Stroke(page_);
}

void DrawingCanvas::fill(float x, float y, float width, float height, const Ink& ink)
{
    HPDF_Page_SetRGBFill(page_, ink.red, ink.green, ink.blue);
    // PDF wants the lower left corner, while y is the upper edge, hence the height is taken off as
    // well.
    HPDF_Page_Rectangle(page_, x, HEIGHT - y - height, width, height);
    HPDF_Page_Fill(page_);
}

// Returns false and draws nothing when the file cannot be read or decoded, so the caller can go on
// without the picture.
bool DrawingCanvas::picture(const std::filesystem::path& file, float x, float y, float width, float height)
{
    const auto content = platform::read_file(file);
    if (!content.ok())
        return false;
    const auto* bytes = reinterpret_cast<const HPDF_BYTE*>(content.text.data());
    const auto size = static_cast<HPDF_UINT>(content.text.size());
    HPDF_Image image = nullptr;
    try {
        // Whatever lacks the PNG signature is tried as JPEG; the file extension plays no part.
        image = content.text.starts_with("\x89PNG") ? HPDF_LoadPngImageFromMem(document_.get(), bytes, size)
                                                    : HPDF_LoadJpegImageFromMem(document_.get(), bytes, size);
    } catch (const std::exception&) {
        // libharu remembers an error and would refuse later calls on this document, so it is
        // cleared before going on.
        HPDF_ResetError(document_.get());
    }
    if (!image)
        return false;
    const auto image_width = static_cast<float>(HPDF_Image_GetWidth(image));
    const auto image_height = static_cast<float>(HPDF_Image_GetHeight(image));
    // The smaller ratio keeps the proportions: 200 by 100 in a box of 100 by 100 gives 0.5, so 100
    // by 50. Small pictures are enlarged the same way.
    const auto scale = std::min(width / image_width, height / image_height);
    // The picture stands at the lower left of its box; spare room stays above or to the right.
    HPDF_Page_DrawImage(page_, image, x, HEIGHT - y - height, image_width * scale, image_height * scale);
    return true;
}

float DrawingCanvas::width_of(const std::string& text, const TextStyle& style) const
{
    // Measuring changes the font of the page, which does no harm because text() selects its own
    // again.
    const auto letters = select(style, text);
    return HPDF_Page_TextWidth(page_, letters.c_str());
}

std::vector<std::string> DrawingCanvas::lines_of(
    const std::string& text, const TextStyle& style, float width) const
{
    std::vector<std::string> lines;
    // A backslash followed by "n" counts as a break too. "\r\n" must go before "\r", or one break
    // would become two.
    const auto breaks = replace_all(replace_all(replace_all(text, "\\n", "\n"), "\r\n", "\n"), "\r", "\n");
    for (const auto& paragraph : split(breaks, "\n")) {
        std::string line;
        for (const auto& word : split(paragraph, " ")) {
            const auto longer = line.empty() ? word : line + " " + word;
            // Words are added as long as they fit. The first word of a line is taken unmeasured,
            // so one that is wider than the width stands alone and runs over instead of being
            // split.
            if (!line.empty() && width_of(longer, style) > width) {
                lines.push_back(line);
                line = word;
            } else {
                line = longer;
            }
        }
        // Runs for an empty paragraph as well, which keeps blank lines.
        lines.push_back(line);
    }
    return lines;
}

void DrawingCanvas::save(const std::filesystem::path& output)
{
    HPDF_SaveToStream(document_.get());
    // Puts reading back to the start of the stream that was just written.
    HPDF_ResetStream(document_.get());
    std::string content(HPDF_GetStreamSize(document_.get()), '\0');
    auto size = static_cast<HPDF_UINT32>(content.size());
    HPDF_ReadFromStream(document_.get(), reinterpret_cast<HPDF_BYTE*>(content.data()), &size);
    // The read call has put the number of bytes it delivered into size.
    content.resize(size);
    platform::write_file_atomic(output, content);
}

}
