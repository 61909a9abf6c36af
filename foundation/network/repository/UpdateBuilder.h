#pragma once

#include <memory>
#include <utility>
#include <vector>

namespace tarvel::server {

// Spreads rows over update files (ContentUpdate or DefinitionsUpdate) of limited size. For one thread.
template <class Update>
class UpdateBuilder {
public:
    // An update is finished by the row that takes its weight above max_rows.
    explicit UpdateBuilder(size_t max_rows) : max_rows_(max_rows) {}

    void AddRow(typename Update::Row row, size_t row_weight = 1) {
        current_update_->AddRow(std::move(row));
        current_weight_ += row_weight;
        if (current_weight_ > max_rows_) Close();
    }

    // Puts the remaining rows into a last update.
    void Finish() {
        if (current_update_->GetNumRows() > 0) Close();
    }

    // Hands over the updates finished since the last call, in order. Called after each row, it keeps the builder from
    // ever holding more than one of them.
    std::vector<std::shared_ptr<Update>> GetUpdates() { return std::exchange(updates_, {}); }

private:
    void Close() {
        updates_.push_back(std::exchange(current_update_, std::make_shared<Update>()));
        current_weight_ = 0;
    }

    const size_t max_rows_;
    std::vector<std::shared_ptr<Update>> updates_;
    std::shared_ptr<Update> current_update_ = std::make_shared<Update>();
    size_t current_weight_ = 0;
};

}  // namespace tarvel::server
