#pragma once

#include <filesystem>
#include <memory>
#include <openssl/evp.h>
#include <string>
#include <string_view>

namespace orvedo {

// A digest of any kind over data that comes in pieces; hash.h has the usual ones ready.
class Digest {
public:
    explicit Digest(const EVP_MD* kind);

    void add(std::string_view data);
    bool add_file(const std::filesystem::path& path); // false when it cannot be read
    std::string hex(); // called once, at the end

private:
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context_;
};

}
