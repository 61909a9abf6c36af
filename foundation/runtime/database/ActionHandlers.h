#pragma once

#include <functional>
#include <type_traits>
#include <unordered_map>
#include <utility>

#include "foundation/base/Actions.h"
#include "foundation/runtime/database/JobDatabase.h"

namespace tarvel {

// Which operation of a database serves each action. Filled before the database starts, by the database itself or by the
// parts that it owns:
//
//     void TagPairs::ServeActions(ActionHandlers& actions) {
//         actions.Serve(tag_siblings, &TagPairs::GetSiblings, this);
class ActionHandlers {
public:
    struct Handler {
        bool writes = false;
        std::function<void(JobDatabase&)> run;
    };

    // Serves the action with any callable.
    template <template <class> class Action, class Result, class... Parameters, class Function>
        requires std::is_invocable_r_v<Result, const Function&, const std::decay_t<Parameters>&...>
    void Serve(const Action<Result(Parameters...)>& action, Function function) {
        handlers_[&action] = {
            false, [function = std::move(function)](JobDatabase& job) {
                // The action's address stands for its types.
                static_cast<TypedJobDatabase<Result, std::decay_t<Parameters>...>&>(job).Run(function);
            }};
    }

    // Serves the action with a member function of an object that lives as long as the database.
    template <template <class> class Action, class Signature, class Member, class Class, class Object>
    void Serve(const Action<Signature>& action, Member Class::* operation, Object* object) {
        Serve(action, std::bind_front(operation, static_cast<Class*>(object)));
    }

    // For read actions that also write.
    template <class Signature, class... Function>
    void ServeWriting(const ReadAction<Signature>& action, Function... function) {
        Serve(action, std::move(function)...);
        handlers_[&action].writes = true;
    }

    const Handler* Find(const void* action) const {
        auto found = handlers_.find(action);
        return found == handlers_.end() ? nullptr : &found->second;
    }

private:
    std::unordered_map<const void*, Handler> handlers_;  // by the address of the action
};

}  // namespace tarvel
