#include "tests/support/gui/Tagging.h"

#include "client/core/ClientConstants.h"
#include "client/core/tag_rules/TagParentsManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "tests/support/gui/TestClient.h"

namespace tarvel::test {

using namespace client;

namespace {

void Add(TestClient& client, ContentType type, ContentUpdateRow row) {
    client.context().WriteContentUpdates(
        {{DEFAULT_LOCAL_TAG_SERVICE_KEY, {ContentUpdate(type, CONTENT_UPDATE_ADD, std::move(row))}}});
    client.Settle();
}

}  // namespace

void AddTag(TestClient& client, const std::string& tag, const std::set<Hash>& hashes) {
    Add(client, CONTENT_TYPE_MAPPINGS, MappingRow{tag, hashes});
}

void AddSibling(TestClient& client, const std::string& bad_tag, const std::string& good_tag) {
    Add(client, CONTENT_TYPE_TAG_SIBLINGS, TagPairRow{bad_tag, good_tag});
    client.context().tag_siblings().Refresh(client.context().db());
    client.Settle();
}

void AddParent(TestClient& client, const std::string& child, const std::string& parent) {
    Add(client, CONTENT_TYPE_TAG_PARENTS, TagPairRow{child, parent});
    client.context().tag_parents().Refresh(client.context().db());
    client.Settle();
}

}  // namespace tarvel::test
