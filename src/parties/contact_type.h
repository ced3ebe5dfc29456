/*
 * Tells whether a contact is a customer or a vendor.
 */
#pragma once

namespace orvedo::parties {

enum class ContactType { customer, vendor };

}
