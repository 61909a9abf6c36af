#include "client/db/objects/OlderRecords.h"

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/core/options/LegacyOptions.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Print.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/runtime/database/SqliteYaml.h"

namespace tarvel::client {

void OlderRecords::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::options, &OlderRecords::GetOptions, this);
    actions.Serve(action::save_options, &OlderRecords::SaveOptions, this);
    actions.Serve(action::set_password, &OlderRecords::SetPassword, this);

    actions.Serve(action::imageboards,
                  [this](const std::optional<std::string>& name) { return Get(YAML_DUMP_ID_IMAGEBOARD, name); });
    actions.Serve(action::imageboard, [this](const std::string& name, const YamlValue& record) {
        Set(YAML_DUMP_ID_IMAGEBOARD, name, record);
    });
    actions.Serve(action::delete_imageboard,
                  [this](const std::string& name) { Delete(YAML_DUMP_ID_IMAGEBOARD, name); });

    actions.Serve(action::local_booru_shares, &OlderRecords::GetShares, this);
    actions.Serve(action::local_booru_share_keys, &OlderRecords::GetShareKeys, this);
    actions.Serve(action::local_booru_share, &OlderRecords::GetShare, this);
    actions.Serve(action::write_local_booru_share, [this](const Bytes& share_key, const YamlValue& share) {
        Set(YAML_DUMP_ID_LOCAL_BOORU, share_key.ToHex(), share);
        PublishShares();
    });
    actions.Serve(action::delete_local_booru_share, [this](const Bytes& share_key) {
        Delete(YAML_DUMP_ID_LOCAL_BOORU, share_key.ToHex());
        PublishShares();
    });
}

// ---- records by name

std::map<std::string, YamlValue> OlderRecords::Get(YamlDumpType type, const std::optional<std::string>& name) {
    std::map<std::string, YamlValue> records;
    for (auto&& [row_name, record] : db_.Query<std::string, YamlValue>(
             "SELECT dump_name, dump FROM yaml_dumps WHERE dump_type = ? AND dump_name = ifnull(?, dump_name);", type,
             name)) {
        records.emplace(row_name, record);
    }
    if (name && records.empty()) throw DataMissing(*name + " was not found!");
    return records;
}

void OlderRecords::Set(YamlDumpType type, const std::string& name, const YamlValue& record) {
    db_.Execute("REPLACE INTO yaml_dumps (dump_type, dump_name, dump) VALUES (?, ?, ?);", type, name, record);
}

void OlderRecords::Delete(YamlDumpType type, const std::string& name) {
    db_.Execute("DELETE FROM yaml_dumps WHERE dump_type = ? AND dump_name = ?;", type, name);
}

std::optional<YamlValue> OlderRecords::GetShare(const Bytes& share_key) {
    return db_.QueryOne<YamlValue>("SELECT dump FROM yaml_dumps WHERE dump_type = ? AND dump_name = ?;",
                                   YAML_DUMP_ID_LOCAL_BOORU, share_key.ToHex());
}

// Without those that are damaged: the user must be able to see and end the others.
std::map<Bytes, YamlValue> OlderRecords::GetShares() {
    std::map<Bytes, YamlValue> shares;
    for (const Bytes& share_key : GetShareKeys()) {
        try {
            if (auto share = GetShare(share_key)) shares.emplace(share_key, std::move(*share));
        } catch (const SerialisationException&) {
            Print("A share of the local booru is damaged.");
            shares.emplace(share_key, YamlValue());
        }
    }
    return shares;
}

// The client asks at its start, so a damaged share must not make this fail.
std::vector<Bytes> OlderRecords::GetShareKeys() {
    std::vector<Bytes> keys;
    for (const std::string& name :
         db_.QuerySet<std::string>("SELECT dump_name FROM yaml_dumps WHERE dump_type = ?;", YAML_DUMP_ID_LOCAL_BOORU)) {
        try {
            keys.push_back(Bytes::FromHex(name));
        } catch (const TarvelException&) {
            Print("A share of the local booru has a damaged key.");
        }
    }
    return keys;
}

void OlderRecords::PublishShares() {
    counters_.Forget(services_.GetServiceId(LOCAL_BOORU_SERVICE_KEY), SERVICE_INFO_NUM_SHARES);
    publisher_.pub(topic::refresh_local_booru_shares);
}

// ---- options

YamlValue OlderRecords::GetOptions() {
    YamlValue defaults = LegacyOptions().ToYaml();
    auto stored = db_.QueryOne<YamlValue>("SELECT options FROM options;");
    if (!stored) {
        db_.Execute("INSERT INTO options (options) VALUES (?);", defaults);
        return defaults;
    }
    for (const auto& [key, value] : defaults.GetMap().entries) {
        if (!stored->Has(key)) stored->Set(key, value);
    }
    return *stored;
}

void OlderRecords::SaveOptions(const YamlValue& options) {
    if (db_.Execute("UPDATE options SET options = ?;", options) == 0) {
        db_.Execute("INSERT INTO options (options) VALUES (?);", options);
    }
    after_job_.pub(topic::clear_all_thumbnails);
    after_job_.pub(topic::notify_new_options);
}

void OlderRecords::SetPassword(const std::optional<std::string>& password) {
    std::optional<Bytes> digest;
    if (password) digest = GetSHA256(Bytes(*password));
    YamlValue options = GetOptions();
    options.Set("password", digest);
    SaveOptions(options);
    // The client saves its own copy of the options when it ends.
    after_job_.Do([this, digest] { client_.SetPasswordDigest(digest); });
}

}  // namespace tarvel::client
