#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/db/common/FamilyTools.h"
#include "client/db/common/YamlDumps.h"

namespace tarvel::client {

// What is still stored as YAML: the older options with the password that the client asks for when it starts, the
// imageboards, and the shares of the local booru. Owned by the database and used on its thread.
class OlderRecords : FamilyTools {
public:
    OlderRecords(const FamilyTools& tools, Publisher& publisher) : FamilyTools(tools), publisher_(publisher) {}

    void ServeActions(ActionHandlers& actions);

    // Returns the records of one type by name. If a name is given it returns only that record, or throws DataMissing.
    std::map<std::string, YamlValue> Get(YamlDumpType type, const std::optional<std::string>& name);
    void Set(YamlDumpType type, const std::string& name, const YamlValue& record);
    void Delete(YamlDumpType type, const std::string& name);

    YamlValue GetOptions();  // complete: a missing key has its default
    void SaveOptions(const YamlValue& options);

private:
    void SetPassword(const std::optional<std::string>& password);
    std::optional<YamlValue> GetShare(const Bytes& share_key);
    std::map<Bytes, YamlValue> GetShares();
    std::vector<Bytes> GetShareKeys();
    void PublishShares();

    Publisher& publisher_;
};

}  // namespace tarvel::client
