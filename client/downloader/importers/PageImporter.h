#pragma once

#include <cstdint>
#include <utility>

#include "foundation/base/Bytes.h"
#include "foundation/base/serialisation/Json.h"

namespace tarvel::client {

// The model of an import page, whatever its kind. It must be owned by a shared_ptr. Thread-safe; none of these
// operations waits for the database, the disk or the network.
class PageImporter {
public:
    virtual ~PageImporter() = default;

    // Begins to work in the background, until the page key is no longer alive or the importer is destroyed.
    virtual void Start(const Bytes& page_key) = 0;

    virtual bool CurrentlyWorking() const = 0;                      // closing the page would interrupt it
    virtual std::pair<int64_t, int64_t> GetValueRange() const = 0;  // files processed, and their total
    virtual JsonMap GetAPIInfoDict(bool simple) const = 0;
};

}  // namespace tarvel::client
