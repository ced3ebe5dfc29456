/*
 * Changes objects of a PDF by writing new copies behind its last byte, followed by a
 * cross-reference section that lists them and leads through /Prev to the section before.
 * append_changed_objects builds the whole file in memory and collects in Places where each copy
 * begins; the form of the new section follows that of the newest old one.
 * sanitize_pdfa_image_interpolate changes image dictionaries in the QPDF first and then hands
 * those images over. The QPDF must have been read from the same file, since its object numbers and
 * /Size are combined with offsets into the bytes on disk.
 */
#include "pdf/files/pdf_incremental.h"

#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "platform/file.h"

#include <fmt/format.h>
#include <map>
#include <qpdf/QPDFPageDocumentHelper.hh>

namespace orvedo::pdf {

namespace {

const Logger LOG("pdf_incremental");

struct Place {
    size_t offset = 0;
    int generation = 0;
};
using Places = std::map<int, Place>;

// Where the newest cross-reference section begins.
size_t last_section(const std::string& content)
{
    constexpr std::string_view KEYWORD = "startxref";
    const auto at = content.rfind(KEYWORD);
    if (at == std::string::npos)
        throw std::runtime_error("the file has no cross-reference section");
    const auto digits = content.find_first_of("0123456789", at);
    const auto end = content.find_first_not_of("0123456789", digits);
    const auto offset = parse_integer(std::string_view(content).substr(digits, end - digits));
    // The offset has to lie inside the file, because append_changed_objects compares the text at
    // that place, and compare throws beyond the end.
    if (!offset || *offset < 0 || static_cast<size_t>(*offset) >= content.size())
        throw std::runtime_error("the cross-reference section cannot be found");
    return static_cast<size_t>(*offset);
}

std::string object_text(QPDFObjectHandle object)
{
    if (!object.isStream())
        return object.unparseResolved();
    // The raw bytes are still filtered, so the /Filter entry of the dictionary stays true. /Length
    // goes into a shallow copy, which leaves the dictionary in the QPDF alone.
    const auto data = object.getRawStreamData();
    auto dictionary = object.getDict().shallowCopy();
    dictionary.replaceKey("/Length", QPDFObjectHandle::newInteger(static_cast<long long>(data->getSize())));
    std::string text = dictionary.unparse() + "\nstream\n";
    text.append(reinterpret_cast<const char*>(data->getBuffer()), data->getSize());
    return text + "\nendstream";
}

std::string common_entries(QPDF& pdf, long long size, size_t previous)
{
    auto trailer = pdf.getTrailer();
    auto entries = fmt::format("/Size {} /Prev {}", size, previous);
    for (const auto* key : {"/Root", "/Info", "/ID"})
        if (trailer.hasKey(key))
            entries += fmt::format(" {} {}", key, trailer.getKey(key).unparse());
    return entries;
}

std::string classic_table(const Places& places, const std::string& entries)
{
    std::string table = "xref\n";
    // Each object gets a subsection of its own, so the numbers may have gaps. An entry must have
    // exactly 20 bytes, line end included: offset 5321 gives "0000005321 00000 n " and a newline.
    for (const auto& [number, place] : places)
        table += fmt::format("{} 1\n{:010} {:05} n \n", number, place.offset, place.generation);
    return table + fmt::format("trailer\n<< {} >>\n", entries);
}

// Files that keep their table in a stream must go on with one.
std::string table_stream(Places places, int own_number, size_t own_offset, const std::string& entries)
{
    // The stream lists itself too; places is a copy, so the caller's map doesn't change.
    places[own_number] = {own_offset, 0};
    std::string rows;
    std::string index;
    for (const auto& [number, place] : places) {
        index += fmt::format("{} 1 ", number);
        rows += '\1';
        // Highest byte first, in the widths that /W names: offset 70000 becomes 00 01 11 70.
        for (int shift = 24; shift >= 0; shift -= 8)
            rows += static_cast<char>(place.offset >> shift & 0xff);
        rows += static_cast<char>(place.generation >> 8 & 0xff);
        rows += static_cast<char>(place.generation & 0xff);
    }
    return fmt::format("{} 0 obj\n<< /Type /XRef /W [ 1 4 2 ] /Index [ {}] /Length {} {} >>\nstream\n",
               own_number, index, rows.size(), entries)
        + rows + "\nendstream\nendobj\n";
}

bool is_interpolated_image(QPDFObjectHandle object)
{
    if (!object.isStream() || !object.getDict().getKey("/Subtype").isNameAndEquals("/Image"))
        return false;
    auto flag = object.getDict().getKey("/Interpolate");
    return flag.isBool() && flag.getBoolValue();
}

std::vector<QPDFObjectHandle> interpolated_images(QPDF& pdf)
{
    // Keyed by object id, so an image shown on several pages is appended once.
    std::map<QPDFObjGen, QPDFObjectHandle> found;
    const auto add = [&](QPDFObjectHandle image) {
        if (is_interpolated_image(image))
            found.emplace(image.getObjGen(), image);
    };
    for (auto& page : QPDFPageDocumentHelper(pdf).getAllPages())
        for (auto& [name, image] : page.getImages()) {
            add(image);
            // Without a soft mask this is a null object, which is_interpolated_image turns down
            // because it is no stream.
            add(image.getDict().getKey("/SMask"));
        }
    std::vector<QPDFObjectHandle> images;
    for (const auto& [id, image] : found)
        images.push_back(image);
    return images;
}

}

void append_changed_objects(
    const std::filesystem::path& file, QPDF& pdf, const std::vector<QPDFObjectHandle>& objects)
{
    const auto read = platform::read_file(file);
    if (!read.ok())
        throw std::runtime_error(read.error);
    // qpdf mends a broken cross-reference table in memory and warns of it, but /Prev would still
    // lead to the broken one on disk.
    if (!read.text.starts_with("%PDF-") || pdf.isEncrypted() || pdf.anyWarnings())
        throw std::runtime_error("the file is encrypted or damaged");

    const auto previous = last_section(read.text);
    auto content = read.text;
    if (!content.ends_with('\n'))
        content += '\n';
    Places places;
    for (auto object : objects) {
        // Taken before the object is written, so the offset points at its number.
        places[object.getObjectID()] = {content.size(), object.getGeneration()};
        content += fmt::format("{} {} obj\n", object.getObjectID(), object.getGeneration());
        content += object_text(object) + "\nendobj\n";
    }

    const auto section = content.size();
    // /Size is one above the highest object number. A classic table adds no object and keeps it; a
    // table stream takes it as its own number: with /Size 40 it becomes object 40 and writes /Size
    // 41.
    const auto size = static_cast<long long>(pdf.getTrailer().getKey("/Size").getIntValue());
    if (read.text.compare(previous, 4, "xref") == 0)
        content += classic_table(places, common_entries(pdf, size, previous));
    else
        content
            += table_stream(places, static_cast<int>(size), section, common_entries(pdf, size + 1, previous));
    content += fmt::format("startxref\n{}\n%%EOF\n", section);
    pdf.closeInputSource(); // Windows replaces no file that is open
    platform::write_file_atomic(file, content);
}

void sanitize_pdfa_image_interpolate(const std::filesystem::path& file)
{
    try {
        QPDF pdf;
        // This only silences the output: anyWarnings still tells of them later.
        pdf.setSuppressWarnings(true);
        pdf.processFile(from_path(file).c_str());
        const auto images = interpolated_images(pdf);
        if (images.empty())
            return;
        // The handle is a copy, but it refers to the same object in the QPDF.
        for (auto image : images)
            image.getDict().replaceKey("/Interpolate", QPDFObjectHandle::newBool(false));
        append_changed_objects(file, pdf, images);
    } catch (const std::exception& error) {
        LOG.warning("images stay interpolated in {}: {}", from_path(file), error.what());
    }
}

}
