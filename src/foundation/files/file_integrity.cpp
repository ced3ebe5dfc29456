#include "foundation/files/file_integrity.h"

#include "foundation/digest.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

namespace orvedo {

namespace {

const Logger LOG("file_integrity");

const EVP_MD* find_algorithm(std::string_view name)
{
    if (name == "sha256")
        return EVP_sha256();
    if (name == "sha1")
        return EVP_sha1();
    return name == "md5" ? EVP_md5() : nullptr;
}

}

bool verify_file_integrity(
    const std::filesystem::path& path, std::string_view expected_hash, std::string_view algorithm)
{
    if (!is_file(path)) {
        LOG.error("Datei nicht gefunden: {}", from_path(path));
        return false;
    }
    const auto* kind = find_algorithm(algorithm);
    if (!kind) {
        LOG.error("Unbekannter Hash-Algorithmus: {}", algorithm);
        return false;
    }
    Digest digest(kind);
    if (!digest.add_file(path)) {
        LOG.error("Hash-Verifikation fehlgeschlagen für {}: nicht lesbar", from_path(path));
        return false;
    }
    const auto found = digest.hex();
    if (found != to_lower(expected_hash)) {
        LOG.error("Hash-Mismatch für {}: erwartet {}, erhalten {}", from_path(path), expected_hash, found);
        return false;
    }
    LOG.debug("Hash-Verifikation erfolgreich: {}", from_path(path));
    return true;
}

}
