#pragma once

namespace tarvel {

// The typed names at which separate parts of a program meet. Each is declared once, as a constant in a header, so that
// the compiler checks both ends:
//
//     namespace action {
//     inline constexpr ReadAction<std::string(Hash)> file_notes{"file_notes"};
//     }
//     namespace topic {
//     inline constexpr Topic<ContentUpdatesPtr> content_updates_gui{"content_updates_gui"};
//     }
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

// Within the client, topic::name also finds the foundation's topics.
namespace topic {}
namespace client::topic {
using namespace tarvel::topic;
}

}  // namespace tarvel
