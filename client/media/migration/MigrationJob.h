#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "client/media/db_actions/MigrationActions.h"

namespace tarvel {
class Publisher;
}

namespace tarvel::client {

class JobKey;

// What the source and the destination of a migration have in common. Each is prepared once, used, and cleaned up once,
// all on the job's worker. Constructing one touches neither the database nor the disk.
class MigrationEnd {
public:
    virtual ~MigrationEnd() = default;

    const std::string& GetName() const { return name_; }
    virtual void Prepare() {}
    virtual void CleanUp() {}  // also called when Prepare failed or was never reached

protected:
    explicit MigrationEnd(std::string name) : name_(std::move(name)) {}

private:
    const std::string name_;
};

// Row is MigrationMapping or MigrationPair, so that a source fits only a destination of the same content.
template <class Row>
class MigrationSource : public MigrationEnd {
public:
    std::vector<Row> GetSomeData() {
        MigrationBatch<Row> batch = ReadBatch();
        work_to_do_ = !batch.is_last;
        return std::move(batch.rows);
    }
    bool StillWorkToDo() const { return work_to_do_; }

protected:
    using MigrationEnd::MigrationEnd;
    virtual MigrationBatch<Row> ReadBatch() = 0;

private:
    bool work_to_do_ = true;
};

template <class Row>
class MigrationDestination : public MigrationEnd {
public:
    // Moves one batch. Returns how many pairs or single mappings that were.
    size_t DoSomeWork(MigrationSource<Row>& source) {
        const std::vector<Row> rows = source.GetSomeData();
        if (!rows.empty()) Write(rows);
        size_t count = rows.size();
        if constexpr (std::is_same_v<Row, MigrationMapping>) {
            for (const auto& [hash, tags] : rows) count += tags.size() - 1;
        }
        return count;
    }

protected:
    using MigrationEnd::MigrationEnd;
    virtual void Write(const std::vector<Row>& rows) = 0;
};

// Copies tags in bulk, batch by batch, under a popup that can pause and cancel it. The batches that were written stay.
//
//     migrations.Add(MigrationJob(publisher, title, source, destination));
class MigrationJob {
public:
    template <class Row>
    MigrationJob(Publisher& publisher, std::string title, std::shared_ptr<MigrationSource<Row>> source,
                 std::shared_ptr<MigrationDestination<Row>> destination)
        : publisher_(publisher),
          title_(std::move(title)),
          source_(source),
          destination_(destination),
          still_work_to_do_([source] { return source->StillWorkToDo(); }),
          do_some_work_([source, destination] { return destination->DoSomeWork(*source); }) {}

    std::shared_ptr<JobKey> Show(std::string text) const;  // its popup
    // On a worker. Returns whether it moved everything, so not if the user cancelled it. After a failure it cleans up,
    // ends the popup and throws.
    bool Run(JobKey& popup) const;

private:
    Publisher& publisher_;
    std::string title_;
    std::shared_ptr<MigrationEnd> source_;
    std::shared_ptr<MigrationEnd> destination_;
    std::function<bool()> still_work_to_do_;
    std::function<size_t()> do_some_work_;
};

}  // namespace tarvel::client
