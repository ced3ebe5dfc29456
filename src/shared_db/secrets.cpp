/*
 * Hashes passwords with PBKDF2 over HMAC-SHA-256, checks them and makes session tokens. A check
 * takes the salt and the iterations from the stored text, derives the key again and compares the
 * two, so hashes made with another iteration count still verify.
 */
#include "shared_db/secrets.h"

#include "foundation/hash.h"
#include "foundation/numbers.h"
#include "foundation/text.h"

#include <algorithm>
#include <climits>
#include <fmt/format.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <optional>
#include <stdexcept>

namespace orvedo::shared_db {

namespace {

constexpr std::string_view SCHEME = "pbkdf2_sha256";
constexpr size_t SALT_BYTES = 32;
constexpr size_t KEY_BYTES = 32;
constexpr size_t TOKEN_BYTES = 32;

std::string to_url_base64(std::string_view data)
{
    auto text = to_base64(data);
    std::ranges::replace(text, '+', '-');
    std::ranges::replace(text, '/', '_');
    return text;
}

std::optional<std::string> from_url_base64(std::string text)
{
    std::ranges::replace(text, '-', '+');
    std::ranges::replace(text, '_', '/');
    if (text.empty() || text.size() % 4 != 0)
        return std::nullopt;
    // 44 characters give room for 33 bytes. EVP_DecodeBlock counts the padding in, so one `=`
    // takes that down to the 32 bytes of a key.
    std::string data(text.size() / 4 * 3, '\0');
    const int length = EVP_DecodeBlock(reinterpret_cast<unsigned char*>(data.data()),
        reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()));
    if (length < 0)
        return std::nullopt;
    // The padding is decoded as zero bytes.
    const auto padding = text.size() - 1 - text.find_last_not_of('=');
    // A text of nothing but `=` ends here: find_last_not_of returns npos and the subtraction wraps
    // to the text's length, 4 for "====". That also keeps the new size below from going negative.
    if (padding > 2)
        return std::nullopt;
    data.resize(length - padding);
    return data;
}

std::string derive_key(std::string_view password, std::string_view salt, int iterations)
{
    std::string key(KEY_BYTES, '\0');
    const int ok = PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()),
        reinterpret_cast<const unsigned char*>(salt.data()), static_cast<int>(salt.size()), iterations,
        EVP_sha256(), static_cast<int>(key.size()), reinterpret_cast<unsigned char*>(key.data()));
    if (ok != 1)
        throw std::runtime_error("the password cannot be hashed");
    return key;
}

}

std::string hash_password_pbkdf2(std::string_view password_plain, int iterations)
{
    const auto salt = random_bytes(SALT_BYTES);
    return fmt::format("{}${}${}${}", SCHEME, iterations, to_url_base64(salt),
        to_url_base64(derive_key(password_plain, salt, iterations)));
}

PasswordCheck verify_password_pbkdf2(std::string_view password_plain, std::string_view password_hash)
{
    const auto fields = split(password_hash, "$");
    if (fields.size() != 4 || fields[0] != SCHEME)
        return {};
    const auto iterations = parse_integer(fields[1]);
    const auto salt = from_url_base64(fields[2]);
    const auto key = from_url_base64(fields[3]);
    // The upper limit protects the cast to int below.
    if (!iterations || *iterations < 1 || *iterations > INT_MAX || !salt || !key)
        return {};
    const auto derived = derive_key(password_plain, *salt, static_cast<int>(*iterations));
    // needs_rehash is set for a wrong password too, so look at ok first.
    return {is_same_secret(derived, *key), *iterations < PBKDF2_ITERATIONS};
}

std::string new_session_token()
{
    auto token = to_url_base64(random_bytes(TOKEN_BYTES));
    // 32 bytes make 44 characters with one `=` at the end, which goes.
    token.erase(token.find_last_not_of('=') + 1);
    return token;
}

bool is_same_secret(std::string_view a, std::string_view b)
{
    // Lengths first: CRYPTO_memcmp reads the same number of bytes from both.
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

}
