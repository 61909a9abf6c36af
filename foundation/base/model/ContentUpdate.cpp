#include "foundation/base/model/ContentUpdate.h"

namespace tarvel::client {

namespace {

struct RowHashes {
    Hashes operator()(const Hashes& hashes) const { return hashes; }
    Hashes operator()(const FileRow& row) const { return {row.hash}; }
    Hashes operator()(const URLsRow& row) const { return row.hashes; }
    Hashes operator()(const MappingRow& row) const { return row.hashes; }
    Hashes operator()(const RatingRow& row) const { return row.hashes; }
    Hashes operator()(const NotesRow& row) const { return {row.hash}; }
    Hashes operator()(const ViewingStatsRow& row) const { return {row.hash}; }
    template <class Row>
    Hashes operator()(const Row&) const {
        return {};
    }
};

}  // namespace

Hashes ContentUpdate::GetHashes() const {
    return std::visit(RowHashes{}, row_);
}

}  // namespace tarvel::client

size_t std::hash<tarvel::client::ContentUpdate>::operator()(
    const tarvel::client::ContentUpdate& update) const noexcept {
    size_t result = static_cast<size_t>(update.GetDataType()) * 31 + static_cast<size_t>(update.GetAction());
    auto add = [&result](size_t part) { result = result * 1000003 ^ part; };
    add(update.GetRow().index());
    if (const auto* row = std::get_if<tarvel::client::MappingRow>(&update.GetRow())) {
        add(std::hash<std::string>{}(row->tag));
    } else if (const auto* pair = std::get_if<tarvel::client::TagPairRow>(&update.GetRow())) {
        add(std::hash<std::string>{}(pair->first));
        add(std::hash<std::string>{}(pair->second));
    }
    return result;
}
