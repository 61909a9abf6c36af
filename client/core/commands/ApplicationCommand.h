#pragma once

#include <string>
#include <variant>

#include "client/core/ClientConstants.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

class KnownServices;

// What a shortcut, a menu or a button asks of the window that it belongs to: an action by its name, or a change to the
// tags or ratings of the files that are chosen there.
class ApplicationCommand : public Serialisable<ApplicationCommand, SERIALISABLE_TYPE_APPLICATION_COMMAND, 2> {
public:
    struct Content {
        ServiceKey service_key;
        ContentType content_type;
        ContentUpdateAction action;
        JsonValue value;  // a tag; a rating or none
        bool operator==(const Content&) const = default;
    };
    using Data = std::variant<std::string, Content>;

    explicit ApplicationCommand(Data data = "archive_file") : data_(std::move(data)) {}

    ApplicationCommandType GetCommandType() const { return static_cast<ApplicationCommandType>(data_.index()); }
    const Data& GetData() const { return data_; }
    std::string ToString(const KnownServices& services) const;

    friend bool operator==(const ApplicationCommand& a, const ApplicationCommand& b) { return a.data_ == b.data_; }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    Data data_;  // in the order of ApplicationCommandType
};

}  // namespace tarvel::client
