#include "pdf/letter/epc_qr.h"

#include "foundation/hash.h"
#include "foundation/letters.h"
#include "foundation/numbers.h"
#include "foundation/text.h"

#include <fmt/format.h>
#include <png.h>
#include <qrencode.h>
#include <vector>

namespace orvedo::pdf {

namespace {

constexpr size_t MAX_IBAN_LENGTH = 34;
constexpr double MIN_AMOUNT = 0.01;
constexpr double MAX_AMOUNT = 999999999.99;

// An element is one line: a line break in a name would move the text behind it into the next element, where
// the bank reads another account.
std::string element(std::string text, size_t max_characters)
{
    for (char& letter : text)
        if (static_cast<unsigned char>(letter) < 0x20 || letter == 0x7f)
            letter = ' ';
    return first_characters(trimmed(text), max_characters);
}

std::string amount_element(std::optional<double> amount)
{
    if (!amount)
        return {};
    if (!(*amount >= MIN_AMOUNT && *amount <= MAX_AMOUNT))
        throw EPCErr("Betrag außerhalb der EPC-Grenzen.");
    return "EUR" + fixed_text(*amount, 2);
}

std::string to_png(const std::vector<uint8_t>& pixels, int side)
{
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = image.height = static_cast<png_uint_32>(side);
    image.format = PNG_FORMAT_GRAY;

    png_alloc_size_t size = 0;
    std::string png;
    if (png_image_write_get_memory_size(image, size, 0, pixels.data(), 0, nullptr)) {
        png.resize(size);
        if (png_image_write_to_memory(&image, png.data(), &size, 0, pixels.data(), 0, nullptr)) {
            png.resize(size);
            return png;
        }
    }
    throw std::runtime_error(image.message);
}

}

std::string build_epc_payload(const EPCTransfer& transfer)
{
    const auto iban = compact(element(transfer.bank.iban, std::string::npos));
    if (iban.empty())
        throw EPCErr("IBAN fehlt.");
    if (to_code_points(iban).size() > MAX_IBAN_LENGTH)
        throw EPCErr("IBAN zu lang.");
    auto bic = compact(element(transfer.bank.bic, std::string::npos));
    if (bic.size() != 8 && bic.size() != 11)
        bic.clear();

    const auto structured = element(transfer.remittance_structured, 35);
    std::vector<std::string> elements = {
        "BCD",
        transfer.version,
        transfer.charset,
        "SCT",
        bic,
        element(transfer.bank.beneficiary_name, 70),
        iban,
        amount_element(transfer.amount_eur),
        element(transfer.purpose, 4),
        structured,
        structured.empty() ? element(transfer.remittance_unstructured, 140) : std::string(),
        element(transfer.information, 70),
    };
    while (elements.back().empty())
        elements.pop_back();

    auto payload = join(elements, "\n");
    if (payload.size() > MAX_PAYLOAD_BYTES)
        throw EPCErr("EPC Payload überschreitet 331 bytes (UTF-8).");
    return payload;
}

std::string make_qr_data_uri(const std::string& payload, int box_size, int border)
{
    const std::unique_ptr<QRcode, decltype(&QRcode_free)> code(
        QRcode_encodeData(static_cast<int>(payload.size()),
            reinterpret_cast<const unsigned char*>(payload.data()), 0, QR_ECLEVEL_M),
        &QRcode_free);
    if (!code)
        throw std::runtime_error("the QR encoder refused the payload");
    if (code->version > MAX_QR_VERSION)
        throw EPCErr(fmt::format("QR-Version {} > {} (EPC Limit).", code->version, MAX_QR_VERSION));

    const int side = (code->width + 2 * border) * box_size;
    std::vector<uint8_t> pixels(static_cast<size_t>(side) * side, 0xff);
    for (int y = border * box_size; y < side - border * box_size; ++y)
        for (int x = border * box_size; x < side - border * box_size; ++x) {
            const int module = (y / box_size - border) * code->width + x / box_size - border;
            if (code->data[module] & 1)
                pixels[static_cast<size_t>(y) * side + x] = 0;
        }
    return "data:image/png;base64," + to_base64(to_png(pixels, side));
}

}
