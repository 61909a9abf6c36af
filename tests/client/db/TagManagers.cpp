// The managers of tag rules with the real database, which they follow and which asks them.

#include <gmock/gmock.h>

#include "client/core/ClientConstants.h"
#include "client/core/ServicesManager.h"
#include "client/core/TagCensorshipManager.h"
#include "client/core/TagParentsManager.h"
#include "client/core/TagSiblingsManager.h"
#include "client/media/FileActions.h"
#include "foundation/runtime/JobSchedulers.h"
#include "tests/client/db/ClientDatabase.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class TagManagersTest : public ClientDatabase {
protected:
    TagManagersTest() {
        services_->Refresh(*db_);
        siblings_->Refresh(*db_);
        parents_->Refresh(*db_);
        censorship_->Refresh(*db_);
    }
    ~TagManagersTest() override {
        Close();
        schedulers_.Shutdown();
    }

    void Change(ContentType type, ContentUpdateAction action, const TagPairRow& pair) {
        ServiceKeysToContentUpdates updates{{DEFAULT_LOCAL_TAG_SERVICE_KEY, {ContentUpdate(type, action, pair)}}};
        db_->WriteSynchronous(content_updates, std::make_shared<const ServiceKeysToContentUpdates>(updates), true);
        publisher_.Process();
    }

    JobSchedulers schedulers_{workers_};
    std::shared_ptr<ServicesManager> services_ = std::make_shared<ServicesManager>(publisher_);
    std::shared_ptr<TagSiblingsManager> siblings_ =
        std::make_shared<TagSiblingsManager>(publisher_, schedulers_, *services_);
    std::shared_ptr<TagParentsManager> parents_ =
        std::make_shared<TagParentsManager>(publisher_, schedulers_, *siblings_);
    std::shared_ptr<TagCensorshipManager> censorship_ = std::make_shared<TagCensorshipManager>(publisher_);
};

TEST_F(TagManagersTest, FollowTheDatabase) {
    Change(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_ADD, {"old", "new"});
    Change(CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_ADD, {"child", "old"});
    parents_->RefreshIfDirty();
    EXPECT_EQ(siblings_->CollapseTag(COMBINED_TAG_SERVICE_KEY, "old"), "new");
    EXPECT_THAT(parents_->GetParents(COMBINED_TAG_SERVICE_KEY, "child"), ElementsAre(TagText("new")));

    Change(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_DELETE, {"old", "new"});
    parents_->RefreshIfDirty();
    EXPECT_THAT(parents_->GetParents(DEFAULT_LOCAL_TAG_SERVICE_KEY, "child"), ElementsAre(TagText("old")));
    Change(CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_DELETE, {"child", "old"});
    parents_->RefreshIfDirty();
    EXPECT_THAT(parents_->GetParents(DEFAULT_LOCAL_TAG_SERVICE_KEY, "child"), IsEmpty());

    db_->WriteSynchronous(write_tag_censorship, {{DEFAULT_LOCAL_TAG_SERVICE_KEY, true, {"old"}}});
    publisher_.Process();
    EXPECT_FALSE(censorship_->TagOK(DEFAULT_LOCAL_TAG_SERVICE_KEY, "old"));
}

}  // namespace
}  // namespace tarvel::client
