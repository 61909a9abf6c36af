#pragma once

namespace tarvel {

// The typed names at which separate parts of a program meet. Each is declared once, as a constant in a header, so that
// the compiler checks both ends:
//
//     inline constexpr ReadAction<std::vector<HashId>(FileSearchContextPtr)> file_query_ids{"file_query_ids"};
//     inline constexpr Topic<std::shared_ptr<const ServiceKeysToContentUpdates>>
//     content_updates_gui{"content_updates_gui"};
//
// Arguments are values or shared_ptr<const T>: another thread reads them later. A name's address identifies it, so
// always pass the constant itself, never a copy.

// A question to a database, and a change of it. The signature is that of the operation that serves it.
template <class Signature>
struct ReadAction {
    const char* name;
};

template <class Signature>
struct WriteAction {
    const char* name;
};

// What a publisher tells and subscribers hear.
template <class... Arguments>
struct Topic {
    const char* name;
};

}  // namespace tarvel
