#pragma once

#include <optional>
#include <stdexcept>
#include <string>

// The payment QR code that banking apps read as a ready SEPA credit transfer (EPC069-12).
namespace orvedo::pdf {

struct EPCBankData {
    std::string iban;
    std::string bic;
    std::string beneficiary_name;
};

// The message is German, for the log.
struct EPCErr : std::runtime_error {
    using std::runtime_error::runtime_error;
};

struct EPCTransfer {
    EPCBankData bank;
    std::optional<double> amount_eur;
    std::string remittance_unstructured;
    std::string remittance_structured; // displaces the unstructured text
    std::string purpose;
    std::string information;
    std::string charset = "1"; // UTF-8
    std::string version = "002"; // the BIC may be empty
};

inline constexpr size_t MAX_PAYLOAD_BYTES = 331;
inline constexpr int MAX_QR_VERSION = 13;

// Throws EPCErr when the transfer cannot be written as a code.
std::string build_epc_payload(const EPCTransfer& transfer);

// The payload as PNG in a data URI; `box_size` pixels for a module, `border` modules around.
std::string make_qr_data_uri(const std::string& payload, int box_size = 6, int border = 4);

}
