/*
 * Feeds data piece by piece into an OpenSSL context that the object owns, and answers the digest
 * as hex text. The pieces count as one stream in the order they were added; `hex` closes the
 * context, so nothing can be added after it.
 */
#include "foundation/digest.h"

#include "foundation/hash.h"

#include <fstream>

namespace orvedo {

Digest::Digest(const EVP_MD* kind) : context_(EVP_MD_CTX_new(), EVP_MD_CTX_free)
{
    EVP_DigestInit_ex(context_.get(), kind, nullptr);
}

void Digest::add(std::string_view data)
{
    EVP_DigestUpdate(context_.get(), data.data(), data.size());
}

bool Digest::add_file(const std::filesystem::path& path)
{
    std::ifstream file(path, std::ios::binary);
    if (!file)
        return false;
    std::string buffer(1 << 20, '\0');
    // The last block usually comes up short, which fails the read; only `gcount` shows that there
    // are still bytes to add.
    while (file.read(buffer.data(), static_cast<std::streamsize>(buffer.size())) || file.gcount() > 0)
        add({buffer.data(), static_cast<size_t>(file.gcount())});
    return !file.bad();
}

std::string Digest::hex()
{
    std::string result(EVP_MAX_MD_SIZE, '\0');
    unsigned size = 0;
    EVP_DigestFinal_ex(context_.get(), reinterpret_cast<unsigned char*>(result.data()), &size);
    result.resize(size);
    return to_hex(result);
}

}
