#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "client/core/ClientConstants.h"
#include "client/core/display/Colour.h"
#include "client/core/options/OptionNames.h"
#include "client/core/options/OptionValues.h"
#include "foundation/base/Snapshot.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// The user's settings. The controller owns the one in force; the options dialog edits a duplicate.
//
//     if (options.GetBoolean("show_namespaces")) ...
//
// Any thread may read and write, also in drawing loops: reading takes no lock and waits for nobody. Each call is atomic
// by itself. Objects are handed out as they are and never change; to change one, set another.
class ClientOptions : public Serialisable<ClientOptions, SERIALISABLE_TYPE_CLIENT_OPTIONS, 3> {
    template <class T>
    using Ptr = OptionValues::Ptr<T>;

public:
    ClientOptions();  // the defaults

    bool GetBoolean(BooleanOption option) const { return Read().booleans[option]; }
    void SetBoolean(BooleanOption option, bool value);
    void FlipBoolean(BooleanOption option);
    void InvertBoolean(BooleanOption option) { FlipBoolean(option); }

    int64_t GetInteger(IntegerOption option) const { return Read().integers[option]; }
    void SetInteger(IntegerOption option, int64_t value);

    std::optional<int64_t> GetNoneableInteger(NoneableIntegerOption option) const {
        return Read().noneable_integers[option];
    }
    void SetNoneableInteger(NoneableIntegerOption option, std::optional<int64_t> value);

    std::string GetString(StringOption option) const { return Read().strings[option]; }
    void SetString(StringOption option, std::string value);  // an empty one is ignored

    std::optional<std::string> GetNoneableString(NoneableStringOption option) const {
        return Read().noneable_strings[option];
    }
    void SetNoneableString(NoneableStringOption option, std::optional<std::string> value);

    std::vector<std::string> GetStringList(StringListOption option) const { return Read().string_lists[option]; }
    void SetStringList(StringListOption option, std::vector<std::string> value);

    Bytes GetKey(KeyOption option) const { return Read().keys[option]; }
    void SetKey(KeyOption option, Bytes value);
    std::vector<Bytes> GetKeyList(KeyListOption option) const { return Read().key_lists[option]; }
    void SetKeyList(KeyListOption option, std::vector<Bytes> value);

    // ---- looks

    Colour GetColour(ColourSlot slot) const;  // of the set that the option "current_colourset" names
    Colour GetColour(ColourSlot slot, const std::string& colour_set) const;
    void SetColour(ColourSlot slot, const std::string& colour_set, Colour colour);

    FrameLocation GetFrameLocation(FrameName frame) const { return Read().frame_locations[frame]; }
    std::vector<std::pair<FrameName, FrameLocation>> GetFrameLocations() const;
    void SetFrameLocation(FrameName frame, FrameLocation location);

    Ptr<TagSummaryGenerator> GetTagSummaryGenerator(TagSummaryGeneratorName name) const {
        return Read().tag_summary_generators[name];
    }
    void SetTagSummaryGenerator(TagSummaryGeneratorName name, Ptr<TagSummaryGenerator> generator);

    // ---- viewing files. Types that cannot be imported are opened externally.

    MediaViewOptions GetMediaViewOptions(Mime mime) const;
    void SetMediaViewOptions(Mime mime, MediaViewOptions options);
    // Returns the user's setting, or a fallback if the viewer does not support it for this type.
    MediaViewerAction GetMediaShowAction(Mime mime) const;
    MediaViewerAction GetPreviewShowAction(Mime mime) const;
    MediaZoomOptions GetMediaZoomOptions(Mime mime) const { return GetMediaViewOptions(mime).zoom; }
    std::pair<ZoomQuality, ZoomQuality> GetMediaZoomQuality(Mime mime) const;  // to scale up, and to scale down
    std::vector<double> GetMediaZooms() const { return Read().media_zooms; }
    void SetMediaZooms(std::vector<double> zooms);

    // Returns the command that opens files of this type, or std::nullopt for the desktop's default.
    std::optional<std::string> GetMimeLaunch(Mime mime) const;
    void SetMimeLaunch(Mime mime, std::optional<std::string> command_template);

    // ---- pages

    Ptr<MediaSort> GetDefaultSort() const { return Read().default_sort; }
    void SetDefaultSort(Ptr<MediaSort> sort);
    Ptr<MediaSort> GetFallbackSort() const { return Read().fallback_sort; }
    void SetFallbackSort(Ptr<MediaSort> sort);
    Ptr<MediaCollect> GetDefaultCollect() const { return Read().default_collect; }
    void SetDefaultCollect(Ptr<MediaCollect> collect);

    std::set<std::string> GetSuggestedTagsFavourites(const ServiceKey& service_key) const;
    void SetSuggestedTagsFavourites(const ServiceKey& service_key, const std::set<std::string>& tags);

    // ---- importing, and judging duplicates

    Ptr<FileImportOptions> GetDefaultFileImportOptions(FileImportOptionsName name) const {
        return Read().file_import_options[name];
    }
    void SetDefaultFileImportOptions(FileImportOptionsName name, Ptr<FileImportOptions> options);

    Ptr<CheckerOptions> GetDefaultWatcherCheckerOptions() const {
        return Read().checker_options["default_thread_watcher_options"];
    }
    void SetDefaultWatcherCheckerOptions(Ptr<CheckerOptions> options);
    Ptr<CheckerOptions> GetDefaultSubscriptionCheckerOptions() const {
        return Read().checker_options["default_subscription_checker_options"];
    }
    void SetDefaultSubscriptionCheckerOptions(Ptr<CheckerOptions> options);

    Ptr<SerialisableList> GetSimpleDownloaderFormulae() const { return Read().simple_downloader_formulae; }
    void SetSimpleDownloaderFormulae(Ptr<SerialisableList> formulae);

    Ptr<DuplicateActionOptions> GetDuplicateActionOptions(DuplicateType type) const;  // without rules for other types
    void SetDuplicateActionOptions(DuplicateType type, Ptr<DuplicateActionOptions> options);

    // Returns an entry that older versions stored in the options, for the version step that moves it. Null if there is
    // none.
    JsonValue GetFormerFamily(const std::string& name) const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    // Returns the current values from a thread-local cache. The reference is valid until this thread calls Read again.
    const OptionValues& Read() const;
    template <class Act>
    void Change(const Act& act);

    Snapshot<OptionValues> values_;
    std::atomic<uint64_t> version_;  // differs after each change, and from those of other objects
};

}  // namespace tarvel::client
