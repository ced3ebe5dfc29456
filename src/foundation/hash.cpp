/*
 * Turns bytes into digests, random values and text forms. The SHA functions feed a `Digest` and
 * read it out as hex, Base64 goes through OpenSSL's block functions, and a UUID is made from
 * random bytes by way of `to_hex`.
 */
#include "foundation/hash.h"

#include "foundation/digest.h"

#include <openssl/rand.h>
#include <stdexcept>

namespace orvedo {

std::string sha256_hex(std::string_view data)
{
    Digest digest(EVP_sha256());
    digest.add(data);
    return digest.hex();
}

std::string sha1_hex(std::string_view data)
{
    Digest digest(EVP_sha1());
    digest.add(data);
    return digest.hex();
}

std::optional<std::string> sha256_file(const std::filesystem::path& path)
{
    Digest digest(EVP_sha256());
    return digest.add_file(path) ? std::optional(digest.hex()) : std::nullopt;
}

std::string random_bytes(size_t count)
{
    std::string result(count, '\0');
    // RAND_bytes answers 1 for success. Otherwise this throws, so that the zero-filled string does
    // not pass for random bytes.
    if (RAND_bytes(reinterpret_cast<unsigned char*>(result.data()), static_cast<int>(count)) != 1)
        throw std::runtime_error("no random numbers available");
    return result;
}

std::string to_hex(std::string_view data)
{
    constexpr char DIGITS[] = "0123456789abcdef";
    std::string result;
    result.reserve(data.size() * 2);
    for (const char letter : data) {
        // The upper four bits come first: 0xA7 gives "a7". Without the cast, bytes from 0x80 could
        // give a negative index where char is signed.
        result += DIGITS[static_cast<unsigned char>(letter) >> 4];
        result += DIGITS[static_cast<unsigned char>(letter) & 15];
    }
    return result;
}

std::string to_base64(std::string_view data)
{
    // Each started group of 3 bytes gives 4 letters, and EVP_EncodeBlock adds a closing zero: 4
    // bytes need 8 + 1. The resize below drops that zero.
    std::string result(4 * ((data.size() + 2) / 3) + 1, '\0');
    const int length = EVP_EncodeBlock(reinterpret_cast<unsigned char*>(result.data()),
        reinterpret_cast<const unsigned char*>(data.data()), static_cast<int>(data.size()));
    result.resize(length);
    return result;
}

std::optional<std::string> from_base64(std::string_view text)
{
    std::string packed;
    packed.reserve(text.size());
    for (const char letter : text)
        if (std::string_view(" \t\r\n").find(letter) == std::string_view::npos)
            packed += letter;
    // EVP_DecodeBlock works on whole groups of four letters, each giving 3 bytes.
    if (packed.size() % 4 != 0)
        return std::nullopt;
    std::string result(packed.size() / 4 * 3, '\0');
    const int length = EVP_DecodeBlock(reinterpret_cast<unsigned char*>(result.data()),
        reinterpret_cast<const unsigned char*>(packed.data()), static_cast<int>(packed.size()));
    if (length < 0)
        return std::nullopt;
    // EVP_DecodeBlock counts padding as zero bytes: "QQ==" gives a length of 3, and taking off 2
    // leaves the single byte "A".
    result.resize(length - (packed.ends_with("==") ? 2 : packed.ends_with('=') ? 1 : 0));
    return result;
}

std::string random_uuid()
{
    auto bytes = random_bytes(16);
    // The upper half of byte 6 becomes 4, the version, and the top two bits of byte 8 become 10,
    // the variant. The other 122 bits stay random.
    bytes[6] = static_cast<char>((bytes[6] & 0x0F) | 0x40);
    bytes[8] = static_cast<char>((bytes[8] & 0x3F) | 0x80);
    auto text = to_hex(bytes);
    // The positions count the hyphens already inserted, so they must go in ascending order; 32
    // digits become groups of 8, 4, 4, 4 and 12.
    for (const size_t at : {8, 13, 18, 23})
        text.insert(at, "-");
    return text;
}

}
