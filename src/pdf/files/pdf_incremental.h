#pragma once

#include <filesystem>
#include <qpdf/QPDF.hh>
#include <vector>

namespace orvedo::pdf {

// Appends the objects, as they are now, to the file they were read from: its earlier bytes stay, so that
// signatures and checksums over them hold. Throws std::runtime_error for encrypted or damaged files.
void append_changed_objects(
    const std::filesystem::path& file, QPDF& pdf, const std::vector<QPDFObjectHandle>& objects);

// PDF/A forbids interpolated images: sets their flag to false. A file without such images, or one that
// cannot be changed, stays as it is.
void sanitize_pdfa_image_interpolate(const std::filesystem::path& file);

}
