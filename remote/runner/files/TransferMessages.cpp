#include "remote/runner/files/TransferMessages.h"

#include <QByteArray>
#include <algorithm>
#include <limits>
#include <set>
#include <span>

#include "platform/Numbers.h"

namespace rcfile {

namespace {

constexpr size_t kMaxNamesTold = 16;
constexpr size_t kDigestSize = 32;

// Nothing for what isn't a whole number in this range.
std::optional<int64_t> ReadNumber(const rcjson::Value& message, std::string_view key, int64_t lowest,
                                  int64_t highest) {
    const int64_t number = message.GetInt(key, lowest - 1);
    return number >= lowest && number <= highest ? std::optional(number) : std::nullopt;
}

// Nothing when they break the rules; none is fine.
std::optional<std::vector<std::string>> ReadTopLevel(const rcjson::Value& message, size_t count) {
    std::vector<std::string> names;
    for (const rcjson::Value& name : message.GetArray("topLevel")) {
        if (!name.IsString() || names.size() == std::min(count, kMaxNamesTold)) return {};
        names.push_back(name.AsString());
        if (names.back().size() > kMaxNameSize) return {};  // the user's screen couldn't show it in time
    }
    return names;
}

}  // namespace

std::optional<uint32_t> ReadTransferId(const rcjson::Value& message) {
    return ReadNumber(message, "transferId", 0, std::numeric_limits<uint32_t>::max());
}

TransferOffer MakeOffer(uint32_t transferId, const std::string& mode, const Manifest& set,
                        const std::string& senderName) {
    TransferOffer offer{.transferId = transferId,
                        .mode = mode,
                        .entryCount = static_cast<uint32_t>(set.entries.size()),
                        .fileCount = set.fileCount,
                        .totalBytes = set.totalBytes,
                        .manifestSha256 = ComputeManifestDigest(set),
                        .senderName = senderName};
    std::set<std::string> names;
    for (const FileEntry& entry : set.entries) {
        const auto [name, isNew] = names.insert(GetTopLevelName(entry.name));
        if (isNew && offer.topLevel.size() < kMaxNamesTold) offer.topLevel.push_back(*name);
    }
    offer.topLevelCount = names.size();
    return offer;
}

rcjson::Object WriteOffer(const TransferOffer& offer) {
    return {{"transferId", offer.transferId},
            {"mode", offer.mode},
            {"entryCount", offer.entryCount},
            {"fileCount", offer.fileCount},
            {"totalBytes", offer.totalBytes},
            {"topLevel", rcjson::Array(offer.topLevel.begin(), offer.topLevel.end())},
            {"topLevelCount", offer.topLevelCount},
            {"manifestSha256", WriteDigest(offer.manifestSha256)},
            {"senderName", offer.senderName}};
}

std::optional<TransferOffer> ReadOffer(const rcjson::Value& message) {
    const auto transferId = ReadTransferId(message);
    const std::string mode = message.GetString("mode");
    const auto entryCount = ReadNumber(message, "entryCount", 1, kMaxEntries);
    const auto fileCount = ReadNumber(message, "fileCount", 0, entryCount.value_or(0));
    const auto totalBytes = ReadNumber(message, "totalBytes", 1, kMaxContainerSize);
    const auto topLevelCount = ReadNumber(message, "topLevelCount", 1, entryCount.value_or(0));
    const auto topLevel = ReadTopLevel(message, topLevelCount.value_or(0));
    const auto digest = ReadDigest(message, "manifestSha256");
    if (!transferId || (mode != "explicit" && mode != "clipboard") || !entryCount || !fileCount ||
        !totalBytes || !topLevelCount || !topLevel || !digest || digest->size() != kDigestSize) {
        return {};
    }
    return TransferOffer{.transferId = *transferId,
                         .mode = mode,
                         .entryCount = static_cast<uint32_t>(*entryCount),
                         .fileCount = static_cast<uint32_t>(*fileCount),
                         .totalBytes = static_cast<uint64_t>(*totalBytes),
                         .topLevel = *topLevel,
                         .topLevelCount = static_cast<uint32_t>(*topLevelCount),
                         .manifestSha256 = *digest,
                         .senderName = message.GetString("senderName")};
}

std::string WriteDigest(std::string_view digest) {
    return QByteArray::fromRawData(digest.data(), digest.size()).toHex().toStdString();
}

std::optional<std::string> ReadDigest(const rcjson::Value& message, std::string_view key) {
    const QByteArray digits = QByteArray::fromStdString(message.GetString(key)).toLower();
    const QByteArray digest = QByteArray::fromHex(digits);  // skips what isn't a digit
    if (digest.isEmpty() || digest.toHex() != digits) return {};
    return digest.toStdString();
}

std::string MakeChunk(uint32_t transferId, uint32_t index, std::string_view bytes) {
    std::string chunk;
    chunk.reserve(kChunkHeaderSize + bytes.size());
    AppendBigEndian(chunk, transferId, 4);
    AppendBigEndian(chunk, index, 4);
    return chunk.append(bytes);
}

std::string CheckManifest(const TransferOffer& offer, const ReceivedSet& set, uint64_t streamBytes,
                          uint32_t entryCount) {
    if (!DigestsEqual(set.manifestDigest, offer.manifestSha256)) return "manifestMismatch";
    if (streamBytes != offer.totalBytes) return "byteCountMismatch";
    if (entryCount != offer.entryCount) return "entryCountMismatch";
    if (set.fileCount != offer.fileCount) return "fileCountMismatch";
    if (set.topLevelNames.size() != offer.topLevelCount) return "topLevelCountMismatch";
    // There are at least as many: an offer names no more than it counts.
    if (!std::ranges::equal(offer.topLevel, std::span(set.topLevelNames).first(offer.topLevel.size())))
        return "topLevelMismatch";
    return {};
}

}  // namespace rcfile
