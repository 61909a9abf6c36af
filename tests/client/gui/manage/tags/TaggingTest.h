#pragma once

#include <gmock/gmock.h>

#include "client/core/db_actions/ServiceActions.h"
#include "client/core/db_actions/TagActions.h"
#include "client/core/jobs/JobKey.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsWrite.h"
#include "client/gui/widgets/windows/Clipboard.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/lists/Media.h"
#include "foundation/base/model/Keys.h"
#include "foundation/network/repository/Account.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "tests/support/gui/Tagging.h"
#include "tests/support/gui/WindowTest.h"

namespace tarvel::client {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// A client with three pictures, and helpers for tag services.
class TaggingTest : public WindowTest {
protected:
    using Tags = std::set<std::string>;

    TaggingTest() {
        for (int seed = 0; seed < 3; ++seed) hashes_.push_back(client().ImportPicture(seed, 40, 30));
    }

    TarvelDB& db() { return context().db(); }

    // The first files. Their records come from the tables unless somebody still holds them; then they change once the
    // topics of earlier writes are delivered.
    std::vector<MediaPtr> ReadFiles(size_t count = 3) {
        client().Settle();
        std::vector<MediaPtr> files;
        for (const MediaResultPtr& record :
             db().Read(action::media_results, std::vector(hashes_.begin(), hashes_.begin() + count), true)) {
            files.push_back(std::make_shared<MediaSingleton>(record));
        }
        return files;
    }
    Tags ReadTags(size_t file, const ServiceKey& key = DEFAULT_LOCAL_TAG_SERVICE_KEY,
                  ContentStatus status = CONTENT_STATUS_CURRENT) {
        Tags tags;
        for (const TagText& tag : ReadFiles()[file]->GetTagsManager()->GetTags(status, key)) tags.insert(tag.str());
        return tags;
    }
    StatusesToPairs ReadPairs(ContentType type, const ServiceKey& key = DEFAULT_LOCAL_TAG_SERVICE_KEY) {
        return db().Read(type == CONTENT_TYPE_TAG_SIBLINGS ? action::tag_siblings : action::tag_parents, key)[key];
    }
    void Write(const ServiceKey& key, std::vector<ContentUpdate> updates) {
        WriteContentUpdatesSynchronous(db(), {{key, std::move(updates)}});
    }

    // Its account has this permission for mappings, siblings and parents.
    KnownService AddRepository(const std::string& name, PermissionAction permission = PERMISSION_ACTION_CREATE) {
        const auto type =
            repository::AccountType::GenerateNewAccountTypeFromParameters("user",
                                                                          {{CONTENT_TYPE_MAPPINGS, permission},
                                                                           {CONTENT_TYPE_TAG_SIBLINGS, permission},
                                                                           {CONTENT_TYPE_TAG_PARENTS, permission}},
                                                                          std::make_shared<BandwidthRules>());
        SerialisableDictionary settings;
        settings.Set("account", std::make_shared<repository::Account>(GenerateKey(), type, 0, std::nullopt));
        const KnownService service{GenerateKey(), TAG_REPOSITORY, name};
        auto services = context().services().GetServices();
        services.push_back(GenerateService(service.key, service.type, name, settings));
        SetServices(services);
        return service;
    }
    void DeleteService(const ServiceKey& key) {
        auto services = context().services().GetServices();
        std::erase_if(services, [&](const ServicePtr& service) { return service->GetServiceKey() == key; });
        SetServices(services);
    }

    // Types into an autocomplete and presses Enter.
    static void Type(wxWindow& root, const std::string& text, size_t box = 0) {
        wxTextCtrl& input = *Find<AutoCompleteDropdownTagsWrite>(root, box).GetTextCtrl();
        input.SetValue(wxString::FromUTF8(text));
        PressKey(input, WXK_RETURN);
    }

    std::vector<Hash> hashes_;
    const KnownService my_tags_{DEFAULT_LOCAL_TAG_SERVICE_KEY, LOCAL_TAG, "my tags"};

private:
    void SetServices(const std::vector<ServicePtr>& services) {
        db().WriteSynchronous(action::update_services, services);
        context().services().RefreshServices();
        Settle();
    }
};

}  // namespace tarvel::client
