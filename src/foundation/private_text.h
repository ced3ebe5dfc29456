#pragma once

#include <string>
#include <string_view>

namespace orvedo {

// For logs: folders of users as "<LOCALAPPDATA>", "<USERPROFILE>" and "<HOME>", places in the network as
// "<NETWORK>", e-mail addresses as "<EMAIL>", IBANs of every country as "<IBAN>", passwords and tokens as
// "<SECRET>". Whatever slashes separate a path, and however often they are escaped.
std::string mask_private_text(std::string_view text);

}
