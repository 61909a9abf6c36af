#pragma once

#include <memory>
#include <tuple>
#include <utility>
#include <vector>

#include "foundation/network/repository/Petition.h"

// A moderator's work on a repository's petitions, without its window.

namespace tarvel::client {

class ServiceRestricted;
struct ImportContext;

using PetitionType = std::pair<ContentType, ContentStatus>;
using PetitionCounts = std::vector<std::tuple<ContentType, ContentStatus, int64_t>>;
using PetitionPtr = std::shared_ptr<const repository::Petition>;
using PetitionContents = std::vector<repository::ContentPtr>;

// ---- rules, for any thread

std::vector<PetitionType> GetPetitionTypes(ServiceType service_type);

// The type to fetch next: the last one while it has petitions, else the first that has any.
std::optional<PetitionType> GetBestPetitionType(const PetitionCounts& counts, std::optional<PetitionType> last);

// Heaviest first, then by tag; a pair of tags by the given side first.
enum class PairSide { LEFT, RIGHT };
void SortPetitionContents(PetitionContents& contents, PairSide side);

// Splits contents into groups that are small enough for one request each.
std::vector<PetitionContents> ChunkPetitionContents(const PetitionContents& contents);

// ---- requests, for workers

PetitionCounts FetchPetitionCounts(ServiceRestricted& service);
PetitionPtr FetchPetition(ServiceRestricted& service, PetitionType type);

// Sends the decision, and records what was approved in the client's database. Longer work gets a popup that can cancel
// it; what was sent by then stays sent. Throws VetoException when the account has lost the right to decide.
void ProcessPetition(const ImportContext& client, ServiceRestricted& service, const repository::Petition& petition,
                     const PetitionContents& approved, const PetitionContents& denied);

}  // namespace tarvel::client
