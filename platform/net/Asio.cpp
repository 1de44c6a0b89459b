// Asio's own code, for everyone who links this library.
#include <asio/impl/src.hpp>
