#include "model/GCSRegion.h"

#include <algorithm>

namespace kiv {
namespace {

constexpr GCSRegion kRegions[] = {
    {"NORTHAMERICA-NORTHEAST1", "Montréal"},
    {"US-CENTRAL1", "Iowa"},
    {"US-EAST1", "South Carolina"},
    {"US-EAST4", "Northern Virginia"},
    {"US-WEST1", "Oregon"},
    {"US-WEST2", "Los Angeles"},
    {"US-WEST3", "Salt Lake City"},
    {"US-WEST4", "Las Vegas"},
    {"SOUTHAMERICA-EAST1", "São Paulo"},
    {"EUROPE-NORTH1", "Finland"},
    {"EUROPE-WEST1", "Belgium"},
    {"EUROPE-WEST2", "London"},
    {"EUROPE-WEST3", "Frankfurt"},
    {"EUROPE-WEST4", "Netherlands"},
    {"EUROPE-WEST6", "Zürich"},
    {"ASIA-EAST1", "Taiwan"},
    {"ASIA-EAST2", "Hong Kong"},
    {"ASIA-NORTHEAST1", "Tokyo"},
    {"ASIA-NORTHEAST2", "Osaka"},
    {"ASIA-NORTHEAST3", "Seoul"},
    {"ASIA-SOUTH1", "Mumbai"},
    {"ASIA-SOUTHEAST1", "Singapore"},
    {"ASIA-SOUTHEAST2", "Jakarta"},
    {"AUSTRALIA-SOUTHEAST1", "Sydney"},
    {"ASIA", "Asia (multi-region)"},
    {"EU", "EU (multi-region)"},
    {"US", "US (multi-region)"},
    {"ASIA1", "Tokyo and Osaka"},
    {"EUR4", "Finland and Netherlands"},
    {"NAM4", "Iowa and South Carolina"},
};

}  // namespace

std::span<const GCSRegion> GCSRegion::regions() {
  return kRegions;
}

const GCSRegion* GCSRegion::regionWithName(std::string_view name) {
  const auto* const region = std::ranges::find(kRegions, name, &GCSRegion::name);
  return region == std::end(kRegions) ? nullptr : region;
}

}  // namespace kiv
