#include "messenger/net/SeedPacket.h"

#include <QtEndian>

std::optional<std::string> MakeSeedPacket(std::string_view encrypted) {
    if (encrypted.size() > kSeedMaxPayload) return std::nullopt;
    std::string packet(kSeedHeaderSize, '\0');
    qToBigEndian(static_cast<uint32_t>(encrypted.size()), packet.data());
    return packet.append(encrypted);
}

std::optional<size_t> GetSeedPacketSize(std::string_view bytes) {
    if (bytes.size() < kSeedHeaderSize) return std::nullopt;
    return kSeedHeaderSize + qFromBigEndian<uint32_t>(bytes.data());
}

std::optional<std::string_view> TakeSeedPacket(std::string_view& bytes) {
    const std::optional<size_t> size = GetSeedPacketSize(bytes);
    if (!size || *size > bytes.size()) return std::nullopt;
    const std::string_view packet = bytes.substr(0, *size);
    bytes.remove_prefix(*size);
    return packet.substr(kSeedHeaderSize);
}
