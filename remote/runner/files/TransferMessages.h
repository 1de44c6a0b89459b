// What the two ends of a file transfer tell each other. Everything but the chunks is JSON; whatever somebody
// may send, reading it never fails: what isn't right becomes nothing. Any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "remote/common/Json.h"
#include "remote/runner/files/TransferHost.h"

namespace rcfile {

inline constexpr uint16_t RC_FILE_OFFER = 0x5230;
inline constexpr uint16_t RC_FILE_ANSWER = 0x5231;
inline constexpr uint16_t RC_FILE_CHUNK = 0x5232;
inline constexpr uint16_t RC_FILE_PROGRESS = 0x5233;
inline constexpr uint16_t RC_FILE_END = 0x5234;
inline constexpr uint16_t RC_FILE_CANCEL = 0x5235;

// The transfer that a message is about.
std::optional<uint32_t> ReadTransferId(const rcjson::Value& message);

TransferOffer MakeOffer(uint32_t transferId, const std::string& mode, const Manifest& set,
                        const std::string& senderName);
rcjson::Object WriteOffer(const TransferOffer& offer);
std::optional<TransferOffer> ReadOffer(const rcjson::Value& message);

// Digests travel as hexadecimal digits, two for each byte.
std::string WriteDigest(std::string_view digest);
std::optional<std::string> ReadDigest(const rcjson::Value& message, std::string_view key);

// A piece of the container: whose it is, its number, the bytes.
inline constexpr size_t kChunkHeaderSize = 8;
std::string MakeChunk(uint32_t transferId, uint32_t index, std::string_view bytes);

// The reason why a set isn't what was offered; empty when it is.
std::string CheckManifest(const TransferOffer& offer, const ReceivedSet& set, uint64_t streamBytes,
                          uint32_t entryCount);

}  // namespace rcfile
