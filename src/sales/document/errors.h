#pragma once

#include <stdexcept>

namespace orvedo::sales {

// Why a write was refused. The texts are German and meant for the user.
class SalesError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};
// The document lacks what it needs to be stored.
class InvalidDocument : public SalesError {
public:
    using SalesError::SalesError;
};

}
