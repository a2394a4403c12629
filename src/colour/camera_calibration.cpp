/*
 * Resolves a camera model, variant and colour science generation to constant calibration data, and
 * converts between ISO values and analog gains. findCameraCalibration narrows from model to
 * variant row to record; the CameraCalibration methods then read that result without checking it,
 * so test found first. The ISO functions need only the model's table and compare gains as whole
 * sixths of a stop, through gainIndexOf.
 */
#include "colour/camera_calibration.h"

#include "colour/calibration_data.h"
#include "platform/numbers.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace zelk {
namespace {

template <class Accept>
const IsoEntry* findEntry(const CameraCalibrationTable& table, Accept accept)
{
    // The tables are searched in order, so an ISO value that occurs in two of them resolves to the
    // entry in the earlier one.
    for (const IsoTable& entries : table.isoTables) {
        const auto entry = std::ranges::find_if(entries, accept);
        if (entry != entries.end()) return &*entry;
    }
    return nullptr;
}

} // namespace

bool CameraCalibration::isWhiteBalanceReadOnly() const
{
    // These two models have a variant with editable white balance and one without, and both share the same sensor data.
    const bool editableVariant = (table->modelId == 26 || table->modelId == 27) && variantRow->variantNumber == 2;
    // For the second variant of models 26 and 27, the flag in the shared data is overruled.
    return !editableVariant && !record->data->whiteBalanceEditable;
}

bool CameraCalibration::isIsoReadOnly() const
{
    return !record->data->isoEditable;
}

bool CameraCalibration::supportsHighlightRecovery() const
{
    // Reads the same flag as appliesAsShotWhiteBalance, so exactly one of the two is true.
    return !record->data->asShotWhiteBalanceApplied;
}

bool CameraCalibration::appliesAsShotWhiteBalance() const
{
    return record->data->asShotWhiteBalanceApplied;
}

const CameraCalibrationTable* cameraCalibrationTable(uint32_t modelId)
{
    const auto table = std::ranges::find(cameraCalibrationTables, modelId, &CameraCalibrationTable::modelId);
    return table == cameraCalibrationTables.end() ? nullptr : &*table;
}

CameraCalibration findCameraCalibration(uint32_t modelId, uint32_t calibrationVariant, uint32_t colourScienceGeneration)
{
    const CameraCalibrationTable* table = cameraCalibrationTable(modelId);
    // Variant 0 must be refused here: the unsigned subtraction below would wrap to a huge index.
    if (!table || calibrationVariant < 1 || calibrationVariant > table->variantRows.size()) return {};
    // The row is picked by position; its variantNumber isn't compared, so rows must be stored in
    // order from 1.
    const CalibrationVariantRow& row = table->variantRows[calibrationVariant - 1];
    const auto record = std::ranges::find(row.records, colourScienceGeneration, &ColourScienceRecord::generation);
    if (record == row.records.end()) return {};
    return {table, &row, &*record, true};
}

const AnalogGainEntry* findAnalogGainEntry(const ColourScienceData& data, float analogGain)
{
    const auto entry = std::ranges::find_if(data.analogGains,
        [&](const AnalogGainEntry& candidate) { return std::fabs(candidate.analogGain - analogGain) < 0.001f; });
    return entry == data.analogGains.end() ? nullptr : &*entry;
}

bool findGammaSaturation(float& saturation, const ColourScienceData& data, uint32_t gamma)
{
    const auto entry = std::ranges::find(data.gammaSaturations, gamma, &GammaSaturationEntry::gamma);
    if (entry == data.gammaSaturations.end()) return false;
    saturation = entry->saturation;
    return true;
}

int32_t gainIndexOf(const CameraCalibrationTable& table, float analogGain)
{
    // Rounding absorbs small differences in the gain. With a base of 0, a gain of 2 gives 6, and
    // 1.5 gives 3.51, which becomes 4.
    return truncateToInteger<int32_t>(std::round(std::log2(analogGain) * 6) - table.isoGainIndexBase);
}

float analogGainOf(const CameraCalibrationTable& table, const IsoEntry& entry)
{
    // Undoes gainIndexOf except for its rounding: with a base of 0, index 4 gives 2^(4/6) = 1.587,
    // even if it came from 1.5.
    return std::exp2(float(table.isoGainIndexBase + entry.gainIndex) / 6);
}

const IsoEntry* findIsoEntry(const CameraCalibrationTable& table, uint32_t iso)
{
    return findEntry(table, [&](const IsoEntry& entry) { return entry.iso == iso; });
}

const IsoEntry* findIsoEntryForGain(const CameraCalibrationTable& table, uint32_t iso, float analogGain)
{
    const int32_t gainIndex = gainIndexOf(table, analogGain);
    return findEntry(table, [&](const IsoEntry& entry) { return entry.iso == iso && entry.gainIndex == gainIndex; });
}

size_t countIsoValues(const CameraCalibrationTable& table, float analogGain)
{
    // Room for the distinct values of all tables means that the listing can't be cut short. If
    // isoValueCount were too low, the result could be too.
    std::vector<uint32_t> values(table.isoValueCount);
    return listIsoValues(table, values, analogGain);
}

size_t listIsoValues(const CameraCalibrationTable& table, std::span<uint32_t> values, float analogGain)
{
    const int32_t gainIndex = gainIndexOf(table, analogGain);
    size_t count = 0;
    for (const IsoTable& entries : table.isoTables)
        for (const IsoEntry& entry : entries) {
            if (entry.gainIndex != gainIndex || count == values.size()) continue;
            const auto written = values.first(count);
            // Only the part already written is searched for duplicates, because the rest still
            // holds what the caller left there.
            if (std::ranges::find(written, entry.iso) == written.end()) values[count++] = entry.iso;
        }
    std::ranges::sort(values.first(count));
    return count;
}

} // namespace zelk
