#include <gmock/gmock.h>

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/core/services/ServiceRestricted.h"
#include "client/core/services/ServicesManager.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;

class ServicesManagerTest : public ClientDatabase {
protected:
    ServicesManagerTest() { services_->Refresh(*db_); }

    std::shared_ptr<ServicesManager> services_ = std::make_shared<ServicesManager>(publisher_);
};

TEST_F(ServicesManagerTest, FollowsTheDatabase) {
    ServiceKey b = AddService(LOCAL_TAG, "b tags");
    ServiceKey a = AddService(TAG_REPOSITORY, "a tags");
    EXPECT_FALSE(services_->ServiceExists(a));
    publisher_.Process();

    EXPECT_EQ(services_->GetName(a), "a tags");
    EXPECT_EQ(services_->GetServiceKeyFromName({LOCAL_TAG, TAG_REPOSITORY}, "b tags"), b);
    EXPECT_THROW(services_->GetServiceKeyFromName({TAG_REPOSITORY}, "b tags"), DataMissing);
    std::vector<std::string> names;
    for (const auto& service : services_->GetServices({LOCAL_TAG, TAG_REPOSITORY}, false)) {
        names.push_back(service->GetName());
    }
    EXPECT_TRUE(std::ranges::is_sorted(names));
    EXPECT_THAT(services_->Filter({b, LOCAL_FILE_SERVICE_KEY, a}, {LOCAL_TAG, TAG_REPOSITORY}), ElementsAre(b, a));
    EXPECT_THAT(services_->FilterValidServiceKeys({b, ServiceKey("unknown"), a}), ElementsAre(b, a));

    auto kept = services_->GetServices();
    std::erase_if(kept, [&](const ServicePtr& service) { return service->GetServiceKey() == a; });
    db_->WriteSynchronous(action::update_services, kept);
    publisher_.Process();
    EXPECT_THROW(services_->GetService(a), DataMissing);
    EXPECT_TRUE(services_->ServiceExists(b));
}

TEST_F(ServicesManagerTest, TestServiceIsInNoList) {
    EXPECT_EQ(services_->GetName(TEST_SERVICE_KEY), "test service");
    EXPECT_THAT(services_->GetServiceKeys({TEST_SERVICE}), ElementsAre(TEST_SERVICE_KEY));
    EXPECT_TRUE(services_->GetServices({TEST_SERVICE}).empty());
}

TEST_F(ServicesManagerTest, ChangedServicesAreSavedAndTold) {
    ServiceKey key = AddService(IPFS, "a daemon");
    publisher_.Process();
    int updates = 0;
    publisher_.sub(topic::service_updated, std::weak_ptr(services_), [&](const ServicePtr&) { ++updates; });
    auto service = std::dynamic_pointer_cast<ServiceRemote>(services_->GetService(key));
    service->SetCredentials(repository::Credentials("example.com", 1));
    publisher_.Process();
    EXPECT_EQ(updates, 1);

    db_->WriteSynchronous(action::dirty_services, {service});
    EXPECT_FALSE(service->IsDirty());
    Open();
    services_->Refresh(*db_);
    EXPECT_EQ(std::dynamic_pointer_cast<ServiceRemote>(services_->GetService(key))->GetBaseURL(),
              "https://example.com:1/");
}

TEST_F(ServicesManagerTest, FailedJobsLoseNoUnsavedSettings) {
    ServiceKey key = AddService(IPFS, "a daemon");
    publisher_.Process();
    auto get = [&] { return std::dynamic_pointer_cast<ServiceRemote>(services_->GetService(key)); };
    get()->SetCredentials(repository::Credentials("example.com", 1));

    // It fails at the last service, after the settings of the others were taken.
    Execute("CREATE TRIGGER fails BEFORE INSERT ON services BEGIN SELECT raise(ABORT, 'no'); END;");
    auto list = services_->GetServices();
    list.push_back(GenerateService(ServiceKey("new"), LOCAL_TAG, "new"));
    EXPECT_THROW(db_->WriteSynchronous(action::update_services, list), DBException);
    EXPECT_TRUE(get()->IsDirty());

    services_->RefreshServices();
    EXPECT_EQ(get()->GetBaseURL(), "https://example.com:1/");
    EXPECT_TRUE(get()->IsDirty());
}

TEST_F(ServicesManagerTest, DamagedSettingsAreSetAside) {
    ServiceKey key = AddService(TAG_REPOSITORY, "far tags");
    Execute("UPDATE services SET dictionary_string = '[21, 1, [[' WHERE name = 'far tags';");
    Open();
    test::ShownErrors shown;
    services_->Refresh(*db_);
    EXPECT_TRUE(services_->GetService(key)->IsDirty());
    EXPECT_THAT(shown.Get(), ElementsAre(testing::HasSubstr("\"far tags\"")));

    std::vector<uintmax_t> copies;
    for (const auto& file : std::filesystem::directory_iterator(folder_.path())) {
        if (file.path().extension() != ".json") continue;
        copies.push_back(file.file_size());
        EXPECT_EQ(file.status().permissions(), std::filesystem::perms(0600));  // it may hold an access key
    }
    EXPECT_THAT(copies, ElementsAre(10));
}

TEST_F(ServicesManagerTest, NoDamageToSettingsStopsTheStart) {
    ServiceKey key = AddService(TAG_REPOSITORY, "far tags");
    auto account =
        std::dynamic_pointer_cast<ServiceRestricted>(db_->Read(action::services, {TAG_REPOSITORY}).at(0))->GetAccount();
    const std::string hex = account->GetAccountType()->GetAccountTypeKey().ToHex();
    for (const std::string& damage : {"replace(dictionary_string, '" + hex + "', 'z')", std::string("NULL")}) {
        Execute("UPDATE services SET dictionary_string = " + damage + " WHERE name = 'far tags';");
        Open();
        test::ShownErrors shown;
        services_->Refresh(*db_);
        EXPECT_TRUE(services_->GetService(key)->IsDirty()) << damage;
    }
}

}  // namespace
}  // namespace tarvel::client
