#pragma once

#include <array>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

struct _HPDF_Doc_Rec;
struct _HPDF_Dict_Rec;

namespace orvedo::pdf {

enum class Face { regular, bold, oblique };

struct Ink {
    float red = 0.0F;
    float green = 0.0F;
    float blue = 0.0F;

    // "#RRGGBB"; nothing else.
    static std::optional<Ink> parse(const std::string& text);
};

struct TextStyle {
    Face face = Face::regular;
    float size = 10.0F;
    float leading = 12.0F;
    Ink ink = {};
};

// Pages of A4 to draw on. Lengths are points; y counts from the top of the sheet to a text's base line.
class DrawingCanvas {
public:
    static constexpr float WIDTH = 595.28F;
    static constexpr float HEIGHT = 841.89F;

    DrawingCanvas();

    void add_page();
    void text(float x, float y, const std::string& text, const TextStyle& style = {});
    void text_right(float right, float y, const std::string& text, const TextStyle& style = {});
    void text_centred(float centre, float y, const std::string& text, const TextStyle& style = {});
    void line(float x1, float y1, float x2, float y2, float width, const Ink& ink = {});
    void fill(float x, float y, float width, float height, const Ink& ink);
    // Inside the box, its proportions kept. False when the picture cannot be read.
    bool picture(const std::filesystem::path& file, float x, float y, float width, float height);

    float width_of(const std::string& text, const TextStyle& style) const;
    // Broken at blanks and line ends.
    std::vector<std::string> lines_of(const std::string& text, const TextStyle& style, float width) const;

    void save(const std::filesystem::path& output);

private:
    // Chooses a font that has these letters, and answers them as it wants them.
    std::string select(const TextStyle& style, const std::string& text) const;

    std::unique_ptr<_HPDF_Doc_Rec, void (*)(_HPDF_Doc_Rec*)> document_;
    _HPDF_Dict_Rec* page_ = nullptr;
    mutable std::array<const char*, 3> loaded_fonts_ = {}; // by face, for letters that the usual ones lack
};

}
