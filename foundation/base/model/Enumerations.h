#pragma once

#include <array>
#include <optional>

#include "foundation/base/TextLookup.h"

// The values of the data model that both programs share, with their display texts. They are stored in databases and
// sent between programs: no value ever changes its meaning.

namespace tarvel {

// What a bandwidth rule counts.
enum BandwidthType : int {
    BANDWIDTH_TYPE_DATA = 0,
    BANDWIDTH_TYPE_REQUESTS = 1,
};
inline constexpr TextLookup<BandwidthType, 2> bandwidth_type_string_lookup{{{
    {BANDWIDTH_TYPE_DATA, "data"},
    {BANDWIDTH_TYPE_REQUESTS, "requests"},
}}};

// What merging duplicates does with a kind of metadata.
enum ContentMergeAction : int {
    CONTENT_MERGE_ACTION_COPY = 0,
    CONTENT_MERGE_ACTION_MOVE = 1,
    CONTENT_MERGE_ACTION_TWO_WAY_MERGE = 2,
};
inline constexpr TextLookup<ContentMergeAction, 3> content_merge_string_lookup{{{
    {CONTENT_MERGE_ACTION_COPY, "copy from worse to better"},
    {CONTENT_MERGE_ACTION_MOVE, "move from worse to better"},
    {CONTENT_MERGE_ACTION_TWO_WAY_MERGE, "copy in both directions"},
}}};

enum ContentStatus : int {
    CONTENT_STATUS_CURRENT = 0,
    CONTENT_STATUS_PENDING = 1,
    CONTENT_STATUS_DELETED = 2,
    CONTENT_STATUS_PETITIONED = 3,
};
inline constexpr TextLookup<ContentStatus, 4> content_status_string_lookup{{{
    {CONTENT_STATUS_CURRENT, "current"},
    {CONTENT_STATUS_PENDING, "pending"},
    {CONTENT_STATUS_DELETED, "deleted"},
    {CONTENT_STATUS_PETITIONED, "petitioned"},
}}};

enum ContentType : int {
    CONTENT_TYPE_MAPPINGS = 0,
    CONTENT_TYPE_TAG_SIBLINGS = 1,
    CONTENT_TYPE_TAG_PARENTS = 2,
    CONTENT_TYPE_FILES = 3,
    CONTENT_TYPE_RATINGS = 4,
    CONTENT_TYPE_MAPPING = 5,
    CONTENT_TYPE_DIRECTORIES = 6,
    CONTENT_TYPE_URLS = 7,
    CONTENT_TYPE_VETO = 8,
    CONTENT_TYPE_ACCOUNTS = 9,
    CONTENT_TYPE_OPTIONS = 10,
    CONTENT_TYPE_SERVICES = 11,
    CONTENT_TYPE_UNKNOWN = 12,
    CONTENT_TYPE_ACCOUNT_TYPES = 13,
    CONTENT_TYPE_VARIABLE = 14,
    CONTENT_TYPE_HASH = 15,
    CONTENT_TYPE_TIMESTAMP = 16,
    CONTENT_TYPE_TITLE = 17,
    CONTENT_TYPE_NOTES = 18,
    CONTENT_TYPE_FILE_VIEWING_STATS = 19,
};
inline constexpr TextLookup<ContentType, 20> content_type_string_lookup{{{
    {CONTENT_TYPE_MAPPINGS, "mappings"},
    {CONTENT_TYPE_TAG_SIBLINGS, "tag siblings"},
    {CONTENT_TYPE_TAG_PARENTS, "tag parents"},
    {CONTENT_TYPE_FILES, "files"},
    {CONTENT_TYPE_RATINGS, "ratings"},
    {CONTENT_TYPE_MAPPING, "mapping"},
    {CONTENT_TYPE_DIRECTORIES, "directories"},
    {CONTENT_TYPE_URLS, "urls"},
    {CONTENT_TYPE_VETO, "veto"},
    {CONTENT_TYPE_ACCOUNTS, "accounts"},
    {CONTENT_TYPE_OPTIONS, "options"},
    {CONTENT_TYPE_SERVICES, "services"},
    {CONTENT_TYPE_UNKNOWN, "unknown"},
    {CONTENT_TYPE_ACCOUNT_TYPES, "account types"},
    {CONTENT_TYPE_VARIABLE, "variable"},
    {CONTENT_TYPE_HASH, "hash"},
    {CONTENT_TYPE_TIMESTAMP, "timestamp"},
    {CONTENT_TYPE_TITLE, "title"},
    {CONTENT_TYPE_NOTES, "notes"},
    {CONTENT_TYPE_FILE_VIEWING_STATS, "file viewing stats"},
}}};

inline constexpr std::array REPOSITORY_CONTENT_TYPES = {CONTENT_TYPE_FILES, CONTENT_TYPE_MAPPINGS,
                                                        CONTENT_TYPE_TAG_PARENTS, CONTENT_TYPE_TAG_SIBLINGS};

// 10 is not assigned.
enum ContentUpdateAction : int {
    CONTENT_UPDATE_ADD = 0,
    CONTENT_UPDATE_DELETE = 1,
    CONTENT_UPDATE_PEND = 2,
    CONTENT_UPDATE_RESCIND_PEND = 3,
    CONTENT_UPDATE_PETITION = 4,
    CONTENT_UPDATE_RESCIND_PETITION = 5,
    CONTENT_UPDATE_EDIT_LOG = 6,
    CONTENT_UPDATE_ARCHIVE = 7,
    CONTENT_UPDATE_INBOX = 8,
    CONTENT_UPDATE_RATING = 9,
    CONTENT_UPDATE_DENY_PEND = 11,
    CONTENT_UPDATE_DENY_PETITION = 12,
    CONTENT_UPDATE_ADVANCED = 13,
    CONTENT_UPDATE_UNDELETE = 14,
    CONTENT_UPDATE_SET = 15,
    CONTENT_UPDATE_FLIP = 16,
    CONTENT_UPDATE_CLEAR_DELETE_RECORD = 17,
    CONTENT_UPDATE_INCREMENT = 18,
    CONTENT_UPDATE_DECREMENT = 19,
};
inline constexpr TextLookup<ContentUpdateAction, 18> content_update_string_lookup{{{
    {CONTENT_UPDATE_ADD, "add"},
    {CONTENT_UPDATE_DELETE, "delete"},
    {CONTENT_UPDATE_PEND, "pending"},
    {CONTENT_UPDATE_RESCIND_PEND, "rescind pending"},
    {CONTENT_UPDATE_PETITION, "petition"},
    {CONTENT_UPDATE_RESCIND_PETITION, "rescind petition"},
    {CONTENT_UPDATE_EDIT_LOG, "edit log"},
    {CONTENT_UPDATE_ARCHIVE, "archive"},
    {CONTENT_UPDATE_INBOX, "inbox"},
    {CONTENT_UPDATE_RATING, "rating"},
    {CONTENT_UPDATE_DENY_PEND, "deny pend"},
    {CONTENT_UPDATE_DENY_PETITION, "deny petition"},
    {CONTENT_UPDATE_UNDELETE, "undelete"},
    {CONTENT_UPDATE_SET, "set"},
    {CONTENT_UPDATE_FLIP, "flip on/off"},
    {CONTENT_UPDATE_CLEAR_DELETE_RECORD, "clear deletion record"},
    {CONTENT_UPDATE_INCREMENT, "increment"},
    {CONTENT_UPDATE_DECREMENT, "decrement"},
}}};

enum DefinitionsType : int {
    DEFINITIONS_TYPE_HASHES = 0,
    DEFINITIONS_TYPE_TAGS = 1,
};

enum DuplicateType : int {
    DUPLICATE_POTENTIAL = 0,
    DUPLICATE_FALSE_POSITIVE = 1,
    DUPLICATE_SAME_QUALITY = 2,
    DUPLICATE_ALTERNATE = 3,
    DUPLICATE_BETTER = 4,
    DUPLICATE_SMALLER_BETTER = 5,
    DUPLICATE_LARGER_BETTER = 6,
    DUPLICATE_WORSE = 7,
    DUPLICATE_MEMBER = 8,
    DUPLICATE_KING = 9,
    DUPLICATE_CONFIRMED_ALTERNATE = 10,
};
inline constexpr TextLookup<DuplicateType, 11> duplicate_type_string_lookup{{{
    {DUPLICATE_POTENTIAL, "potential duplicates"},
    {DUPLICATE_FALSE_POSITIVE, "not related/false positive"},
    {DUPLICATE_SAME_QUALITY, "same quality"},
    {DUPLICATE_ALTERNATE, "alternates"},
    {DUPLICATE_BETTER, "this is better"},
    {DUPLICATE_SMALLER_BETTER, "smaller hash_id is better"},
    {DUPLICATE_LARGER_BETTER, "larger hash_id is better"},
    {DUPLICATE_WORSE, "this is worse"},
    {DUPLICATE_MEMBER, "duplicates"},
    {DUPLICATE_KING, "the best quality duplicate"},
    {DUPLICATE_CONFIRMED_ALTERNATE, "confirmed alternates"},
}}};

// How a file identifier is written.
enum Encoding : int {
    ENCODING_RAW = 0,
    ENCODING_HEX = 1,
    ENCODING_BASE64 = 2,
};
inline constexpr TextLookup<Encoding, 3> encoding_string_lookup{{{
    {ENCODING_RAW, "raw bytes"},
    {ENCODING_HEX, "hexadecimal"},
    {ENCODING_BASE64, "base64"},
}}};

enum ExportFolderType : int {
    EXPORT_FOLDER_TYPE_REGULAR = 0,
    EXPORT_FOLDER_TYPE_SYNCHRONISE = 1,
};

// The most bits in which the perceptual hashes of similar files differ.
enum HammingDistance : int {
    HAMMING_EXACT_MATCH = 0,
    HAMMING_VERY_SIMILAR = 2,
    HAMMING_SIMILAR = 4,
    HAMMING_SPECULATIVE = 8,
};
inline constexpr TextLookup<HammingDistance, 4> hamming_string_lookup{{{
    {HAMMING_EXACT_MATCH, "exact match"},
    {HAMMING_VERY_SIMILAR, "very similar"},
    {HAMMING_SIMILAR, "similar"},
    {HAMMING_SPECULATIVE, "speculative"},
}}};

// Why maintenance work runs.
enum MaintenanceMode : int {
    MAINTENANCE_IDLE = 0,
    MAINTENANCE_SHUTDOWN = 1,
    MAINTENANCE_FORCED = 2,
    MAINTENANCE_ACTIVE = 3,  // only a stop time ends it
};

// No value means no permission.
enum PermissionAction : int {
    PERMISSION_ACTION_PETITION = 0,
    PERMISSION_ACTION_CREATE = 1,
    PERMISSION_ACTION_OVERRULE = 2,
};

struct PermissionText {
    ContentType content_type;
    std::optional<PermissionAction> action;
    const char* text;
};
inline constexpr std::array<PermissionText, 21> permission_pair_string_lookup = {{
    {CONTENT_TYPE_ACCOUNTS, std::nullopt, "cannot change accounts"},
    {CONTENT_TYPE_ACCOUNTS, PERMISSION_ACTION_CREATE, "can create accounts"},
    {CONTENT_TYPE_ACCOUNTS, PERMISSION_ACTION_OVERRULE, "can manage accounts completely"},
    {CONTENT_TYPE_ACCOUNT_TYPES, std::nullopt, "cannot change account types"},
    {CONTENT_TYPE_ACCOUNT_TYPES, PERMISSION_ACTION_OVERRULE, "can manage account types completely"},
    {CONTENT_TYPE_SERVICES, std::nullopt, "cannot change services"},
    {CONTENT_TYPE_SERVICES, PERMISSION_ACTION_OVERRULE, "can manage services completely"},
    {CONTENT_TYPE_FILES, std::nullopt, "can only download files"},
    {CONTENT_TYPE_FILES, PERMISSION_ACTION_PETITION, "can petition to remove existing files"},
    {CONTENT_TYPE_FILES, PERMISSION_ACTION_CREATE, "can upload new files and petition existing ones"},
    {CONTENT_TYPE_FILES, PERMISSION_ACTION_OVERRULE, "can upload and delete files and process petitions"},
    {CONTENT_TYPE_MAPPINGS, std::nullopt, "can only download mappings"},
    {CONTENT_TYPE_MAPPINGS, PERMISSION_ACTION_PETITION, "can petition to remove existing mappings"},
    {CONTENT_TYPE_MAPPINGS, PERMISSION_ACTION_CREATE, "can upload new mappings and petition existing ones"},
    {CONTENT_TYPE_MAPPINGS, PERMISSION_ACTION_OVERRULE, "can upload and delete mappings and process petitions"},
    {CONTENT_TYPE_TAG_PARENTS, std::nullopt, "can only download tag parents"},
    {CONTENT_TYPE_TAG_PARENTS, PERMISSION_ACTION_PETITION, "can petition to add or remove tag parents"},
    {CONTENT_TYPE_TAG_PARENTS, PERMISSION_ACTION_OVERRULE, "can upload and delete tag parents and process petitions"},
    {CONTENT_TYPE_TAG_SIBLINGS, std::nullopt, "can only download tag siblings"},
    {CONTENT_TYPE_TAG_SIBLINGS, PERMISSION_ACTION_PETITION, "can petition to add or remove tag siblings"},
    {CONTENT_TYPE_TAG_SIBLINGS, PERMISSION_ACTION_OVERRULE, "can upload and delete tag siblings and process petitions"},
}};

enum ServiceType : int {
    TAG_REPOSITORY = 0,
    FILE_REPOSITORY = 1,
    LOCAL_FILE_DOMAIN = 2,
    MESSAGE_DEPOT = 3,
    LOCAL_TAG = 5,
    LOCAL_RATING_NUMERICAL = 6,
    LOCAL_RATING_LIKE = 7,
    RATING_NUMERICAL_REPOSITORY = 8,
    RATING_LIKE_REPOSITORY = 9,
    COMBINED_TAG = 10,
    COMBINED_FILE = 11,
    LOCAL_BOORU = 12,
    IPFS = 13,
    LOCAL_FILE_TRASH_DOMAIN = 14,
    COMBINED_LOCAL_FILE = 15,
    TEST_SERVICE = 16,
    LOCAL_NOTES = 17,
    CLIENT_API_SERVICE = 18,
    SERVER_ADMIN = 99,
    NULL_SERVICE = 100,
};
inline constexpr TextLookup<ServiceType, 20> service_string_lookup{{{
    {TAG_REPOSITORY, "tarvel tag repository"},
    {FILE_REPOSITORY, "tarvel file repository"},
    {LOCAL_FILE_DOMAIN, "local file domain"},
    {MESSAGE_DEPOT, "tarvel message depot"},
    {LOCAL_TAG, "local tag service"},
    {LOCAL_RATING_NUMERICAL, "local numerical rating service"},
    {LOCAL_RATING_LIKE, "local like/dislike rating service"},
    {RATING_NUMERICAL_REPOSITORY, "tarvel numerical rating repository"},
    {RATING_LIKE_REPOSITORY, "tarvel like/dislike rating repository"},
    {COMBINED_TAG, "virtual combined tag service"},
    {COMBINED_FILE, "virtual combined file service"},
    {LOCAL_BOORU, "client local booru"},
    {IPFS, "ipfs daemon"},
    {LOCAL_FILE_TRASH_DOMAIN, "local trash file domain"},
    {COMBINED_LOCAL_FILE, "virtual combined local file service"},
    {TEST_SERVICE, "test service"},
    {LOCAL_NOTES, "local file notes service"},
    {CLIENT_API_SERVICE, "client api"},
    {SERVER_ADMIN, "tarvel server administration service"},
    {NULL_SERVICE, "null service"},
}}};

inline constexpr std::array LOCAL_FILE_SERVICES = {LOCAL_FILE_DOMAIN, LOCAL_FILE_TRASH_DOMAIN, COMBINED_LOCAL_FILE};
inline constexpr std::array LOCAL_TAG_SERVICES = {LOCAL_TAG};
inline constexpr std::array LOCAL_SERVICES = {
    LOCAL_FILE_DOMAIN, LOCAL_FILE_TRASH_DOMAIN, COMBINED_LOCAL_FILE, LOCAL_TAG,
    LOCAL_RATING_LIKE, LOCAL_RATING_NUMERICAL,  LOCAL_BOORU,         LOCAL_NOTES,
    CLIENT_API_SERVICE};
inline constexpr std::array RATINGS_SERVICES = {LOCAL_RATING_LIKE, LOCAL_RATING_NUMERICAL, RATING_LIKE_REPOSITORY,
                                                RATING_NUMERICAL_REPOSITORY};
inline constexpr std::array REPOSITORIES = {TAG_REPOSITORY, FILE_REPOSITORY, RATING_LIKE_REPOSITORY,
                                            RATING_NUMERICAL_REPOSITORY};
// These services need an account.
inline constexpr std::array RESTRICTED_SERVICES = {
    TAG_REPOSITORY, FILE_REPOSITORY, RATING_LIKE_REPOSITORY, RATING_NUMERICAL_REPOSITORY, SERVER_ADMIN, MESSAGE_DEPOT};
inline constexpr std::array REMOTE_SERVICES = {TAG_REPOSITORY,
                                               FILE_REPOSITORY,
                                               RATING_LIKE_REPOSITORY,
                                               RATING_NUMERICAL_REPOSITORY,
                                               SERVER_ADMIN,
                                               MESSAGE_DEPOT,
                                               IPFS};
inline constexpr std::array FILE_SERVICES = {LOCAL_FILE_DOMAIN, LOCAL_FILE_TRASH_DOMAIN, COMBINED_LOCAL_FILE,
                                             FILE_REPOSITORY, IPFS};
inline constexpr std::array TAG_SERVICES = {LOCAL_TAG, TAG_REPOSITORY};
// The user may add and delete these.
inline constexpr std::array ADDREMOVABLE_SERVICES = {
    LOCAL_TAG, LOCAL_RATING_LIKE, LOCAL_RATING_NUMERICAL, FILE_REPOSITORY, TAG_REPOSITORY, SERVER_ADMIN, IPFS};
inline constexpr std::array MUST_HAVE_AT_LEAST_ONE_SERVICES = {LOCAL_TAG};
// File services with tag count caches of their own.
inline constexpr std::array AUTOCOMPLETE_CACHE_SPECIFIC_FILE_SERVICES = {LOCAL_FILE_DOMAIN, LOCAL_FILE_TRASH_DOMAIN,
                                                                         COMBINED_LOCAL_FILE, FILE_REPOSITORY};
inline constexpr std::array ALL_SERVICES = {TAG_REPOSITORY,
                                            FILE_REPOSITORY,
                                            RATING_LIKE_REPOSITORY,
                                            RATING_NUMERICAL_REPOSITORY,
                                            SERVER_ADMIN,
                                            MESSAGE_DEPOT,
                                            IPFS,
                                            LOCAL_FILE_DOMAIN,
                                            LOCAL_FILE_TRASH_DOMAIN,
                                            COMBINED_LOCAL_FILE,
                                            LOCAL_TAG,
                                            LOCAL_RATING_LIKE,
                                            LOCAL_RATING_NUMERICAL,
                                            LOCAL_BOORU,
                                            LOCAL_NOTES,
                                            CLIENT_API_SERVICE,
                                            COMBINED_FILE,
                                            COMBINED_TAG};

// Keys of the cached counts of a service. Files and mappings share two numbers: the service's type tells which.
enum ServiceInfo : int {
    SERVICE_INFO_NUM_FILES = 0,
    SERVICE_INFO_NUM_INBOX = 1,
    SERVICE_INFO_NUM_LOCAL = 2,
    SERVICE_INFO_NUM_MAPPINGS = 3,
    SERVICE_INFO_NUM_DELETED_MAPPINGS = 4,
    SERVICE_INFO_NUM_DELETED_FILES = 5,
    SERVICE_INFO_NUM_THUMBNAILS = 6,
    SERVICE_INFO_NUM_THUMBNAILS_LOCAL = 7,
    SERVICE_INFO_TOTAL_SIZE = 8,
    SERVICE_INFO_NUM_NAMESPACES = 9,
    SERVICE_INFO_NUM_TAGS = 10,
    SERVICE_INFO_NUM_PENDING = 11,
    SERVICE_INFO_NUM_PENDING_MAPPINGS = 15,
    SERVICE_INFO_NUM_PENDING_FILES = 15,
    SERVICE_INFO_NUM_PETITIONED_MAPPINGS = 16,
    SERVICE_INFO_NUM_PETITIONED_FILES = 16,
    SERVICE_INFO_NUM_PENDING_TAG_SIBLINGS = 17,
    SERVICE_INFO_NUM_PETITIONED_TAG_SIBLINGS = 18,
    SERVICE_INFO_NUM_PENDING_TAG_PARENTS = 19,
    SERVICE_INFO_NUM_PETITIONED_TAG_PARENTS = 20,
    SERVICE_INFO_NUM_SHARES = 21,
    SERVICE_INFO_NUM_VIEWABLE_FILES = 22,
};

enum ServiceUpdateAction : int {
    SERVICE_UPDATE_DELETE_PENDING = 0,
    SERVICE_UPDATE_RESET = 1,
};

// The kind of reward recorded for accounts whose petitions were processed.
inline constexpr int SCORE_PETITION = 0;

enum QueryType : int {
    GET = 0,
    POST = 1,
    OPTIONS = 2,
};
inline constexpr TextLookup<QueryType, 3> query_type_string_lookup{
    {{{GET, "GET"}, {POST, "POST"}, {OPTIONS, "OPTIONS"}}}};

inline constexpr int TIMESTAMP_TYPE_SOURCE = 0;

enum Timezone : int {
    TIMEZONE_GMT = 0,
    TIMEZONE_LOCAL = 1,
    TIMEZONE_OFFSET = 2,
};

enum URLType : int {
    URL_TYPE_POST = 0,
    URL_TYPE_API = 1,
    URL_TYPE_FILE = 2,
    URL_TYPE_GALLERY = 3,
    URL_TYPE_WATCHABLE = 4,
    URL_TYPE_UNKNOWN = 5,
    URL_TYPE_NEXT = 6,
    URL_TYPE_DESIRED = 7,
    URL_TYPE_SOURCE = 8,
};
inline constexpr TextLookup<URLType, 9> url_type_string_lookup{{{
    {URL_TYPE_POST, "post url"},
    {URL_TYPE_API, "api url"},
    {URL_TYPE_FILE, "file url"},
    {URL_TYPE_GALLERY, "gallery url"},
    {URL_TYPE_WATCHABLE, "watchable url"},
    {URL_TYPE_UNKNOWN, "unknown url"},
    {URL_TYPE_NEXT, "next page url"},
    {URL_TYPE_DESIRED, "downloadable/pursuable url"},
    {URL_TYPE_SOURCE, "associable/source url"},
}}};

// Older gallery identifiers store these site types.
enum SiteType : int {
    SITE_TYPE_DEVIANT_ART = 0,
    SITE_TYPE_GIPHY = 1,
    SITE_TYPE_PIXIV = 2,
    SITE_TYPE_BOORU = 3,
    SITE_TYPE_TUMBLR = 4,
    SITE_TYPE_HENTAI_FOUNDRY = 5,
    SITE_TYPE_NEWGROUNDS = 6,
    SITE_TYPE_NEWGROUNDS_MOVIES = 7,
    SITE_TYPE_NEWGROUNDS_GAMES = 8,
    SITE_TYPE_HENTAI_FOUNDRY_ARTIST = 9,
    SITE_TYPE_HENTAI_FOUNDRY_ARTIST_PICTURES = 10,
    SITE_TYPE_HENTAI_FOUNDRY_ARTIST_SCRAPS = 11,
    SITE_TYPE_HENTAI_FOUNDRY_TAGS = 12,
    SITE_TYPE_PIXIV_ARTIST_ID = 13,
    SITE_TYPE_PIXIV_TAG = 14,
    SITE_TYPE_DEFAULT = 15,
    SITE_TYPE_WATCHER = 16,
};
inline constexpr TextLookup<SiteType, 17> site_type_string_lookup{{{
    {SITE_TYPE_DEVIANT_ART, "deviant art"},
    {SITE_TYPE_GIPHY, "giphy"},
    {SITE_TYPE_PIXIV, "pixiv"},
    {SITE_TYPE_BOORU, "booru"},
    {SITE_TYPE_TUMBLR, "tumblr"},
    {SITE_TYPE_HENTAI_FOUNDRY, "hentai foundry"},
    {SITE_TYPE_NEWGROUNDS, "newgrounds"},
    {SITE_TYPE_NEWGROUNDS_MOVIES, "newgrounds movies"},
    {SITE_TYPE_NEWGROUNDS_GAMES, "newgrounds games"},
    {SITE_TYPE_HENTAI_FOUNDRY_ARTIST, "hentai foundry artist"},
    {SITE_TYPE_HENTAI_FOUNDRY_ARTIST_PICTURES, "hentai foundry artist pictures"},
    {SITE_TYPE_HENTAI_FOUNDRY_ARTIST_SCRAPS, "hentai foundry artist scraps"},
    {SITE_TYPE_HENTAI_FOUNDRY_TAGS, "hentai foundry tags"},
    {SITE_TYPE_PIXIV_ARTIST_ID, "pixiv artist id"},
    {SITE_TYPE_PIXIV_TAG, "pixiv tag"},
    {SITE_TYPE_DEFAULT, "default"},
    {SITE_TYPE_WATCHER, "watcher"},
}}};

enum PredicateType : int {
    PREDICATE_TYPE_TAG = 0,
    PREDICATE_TYPE_NAMESPACE = 1,
    PREDICATE_TYPE_PARENT = 2,
    PREDICATE_TYPE_WILDCARD = 3,
    PREDICATE_TYPE_SYSTEM_EVERYTHING = 4,
    PREDICATE_TYPE_SYSTEM_INBOX = 5,
    PREDICATE_TYPE_SYSTEM_ARCHIVE = 6,
    PREDICATE_TYPE_SYSTEM_UNTAGGED = 7,
    PREDICATE_TYPE_SYSTEM_NUM_TAGS = 8,
    PREDICATE_TYPE_SYSTEM_LIMIT = 9,
    PREDICATE_TYPE_SYSTEM_SIZE = 10,
    PREDICATE_TYPE_SYSTEM_AGE = 11,
    PREDICATE_TYPE_SYSTEM_HASH = 12,
    PREDICATE_TYPE_SYSTEM_WIDTH = 13,
    PREDICATE_TYPE_SYSTEM_HEIGHT = 14,
    PREDICATE_TYPE_SYSTEM_RATIO = 15,
    PREDICATE_TYPE_SYSTEM_DURATION = 16,
    PREDICATE_TYPE_SYSTEM_MIME = 17,
    PREDICATE_TYPE_SYSTEM_RATING = 18,
    PREDICATE_TYPE_SYSTEM_SIMILAR_TO = 19,
    PREDICATE_TYPE_SYSTEM_LOCAL = 20,
    PREDICATE_TYPE_SYSTEM_NOT_LOCAL = 21,
    PREDICATE_TYPE_SYSTEM_NUM_WORDS = 22,
    PREDICATE_TYPE_SYSTEM_FILE_SERVICE = 23,
    PREDICATE_TYPE_SYSTEM_NUM_PIXELS = 24,
    PREDICATE_TYPE_SYSTEM_DIMENSIONS = 25,
    PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_COUNT = 26,
    PREDICATE_TYPE_SYSTEM_TAG_AS_NUMBER = 27,
    PREDICATE_TYPE_SYSTEM_KNOWN_URLS = 28,
    PREDICATE_TYPE_SYSTEM_FILE_VIEWING_STATS = 29,
    PREDICATE_TYPE_OR_CONTAINER = 30,
    PREDICATE_TYPE_LABEL = 31,
    PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_KING = 32,
    PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS = 33,
    PREDICATE_TYPE_SYSTEM_HAS_AUDIO = 34,
};

// Whether a predicate is a system one, in the order in which they are listed.
inline constexpr std::array SYSTEM_PREDICATES = {
    PREDICATE_TYPE_SYSTEM_EVERYTHING,
    PREDICATE_TYPE_SYSTEM_INBOX,
    PREDICATE_TYPE_SYSTEM_ARCHIVE,
    PREDICATE_TYPE_SYSTEM_UNTAGGED,
    PREDICATE_TYPE_SYSTEM_NUM_TAGS,
    PREDICATE_TYPE_SYSTEM_LIMIT,
    PREDICATE_TYPE_SYSTEM_SIZE,
    PREDICATE_TYPE_SYSTEM_AGE,
    PREDICATE_TYPE_SYSTEM_HASH,
    PREDICATE_TYPE_SYSTEM_WIDTH,
    PREDICATE_TYPE_SYSTEM_HEIGHT,
    PREDICATE_TYPE_SYSTEM_RATIO,
    PREDICATE_TYPE_SYSTEM_DURATION,
    PREDICATE_TYPE_SYSTEM_HAS_AUDIO,
    PREDICATE_TYPE_SYSTEM_MIME,
    PREDICATE_TYPE_SYSTEM_RATING,
    PREDICATE_TYPE_SYSTEM_SIMILAR_TO,
    PREDICATE_TYPE_SYSTEM_LOCAL,
    PREDICATE_TYPE_SYSTEM_NOT_LOCAL,
    PREDICATE_TYPE_SYSTEM_NUM_WORDS,
    PREDICATE_TYPE_SYSTEM_FILE_SERVICE,
    PREDICATE_TYPE_SYSTEM_NUM_PIXELS,
    PREDICATE_TYPE_SYSTEM_DIMENSIONS,
    PREDICATE_TYPE_SYSTEM_TAG_AS_NUMBER,
    PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS,
    PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_COUNT,
    PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_KING,
    PREDICATE_TYPE_SYSTEM_KNOWN_URLS,
    PREDICATE_TYPE_SYSTEM_FILE_VIEWING_STATS,
};

}  // namespace tarvel
