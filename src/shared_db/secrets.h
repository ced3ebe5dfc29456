#pragma once

#include <string>
#include <string_view>

// Passwords and session tokens. Never log what these functions take.
namespace orvedo::shared_db {

inline constexpr int PBKDF2_ITERATIONS = 390000;

// `pbkdf2_sha256$<iterations>$<salt>$<key>` with a salt of its own.
std::string hash_password_pbkdf2(std::string_view password_plain, int iterations = PBKDF2_ITERATIONS);

struct PasswordCheck {
    bool ok = false;
    bool needs_rehash = false; // hashed with fewer iterations than today
};
// A damaged hash verifies nothing.
PasswordCheck verify_password_pbkdf2(std::string_view password_plain, std::string_view password_hash);

// 32 random bytes in 43 characters.
std::string new_session_token();

// Takes the same time wherever the texts differ.
bool is_same_secret(std::string_view a, std::string_view b);

}
