#pragma once

#include <array>
#include <atomic>
#include <exception>
#include <functional>
#include <memory>
#include <thread>

#include <boost/asio.hpp>

#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Print.h"
#include "foundation/network/http/HttpServer.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "foundation/runtime/threads/Workers.h"

// Only for HttpServer.cpp: the library behind it takes seconds to compile.

namespace tarvel {

namespace asio = boost::asio;

// The threads that move bytes. Calls on workers share it, since they may end after the server. What the network itself
// keeps alive, such as connections, must not.
class HttpNetwork : public std::enable_shared_from_this<HttpNetwork> {
public:
    HttpNetwork(Workers& workers, const HttpServer::Patience& patience) : patience(patience), workers_(workers) {}

    const HttpServer::Patience patience;

    void Start() {
        for (Loop& loop : loops_) loop.thread = StartThread("HTTP", record_, [&loop] { loop.Run(); });
    }

    void Stop() {
        for (Loop& loop : loops_) loop.io.stop();
        for (Loop& loop : loops_) loop.thread.join();
    }

    bool IsStopped() const { return loops_.front().io.stopped(); }

    // Each connection stays on one thread, so serving it needs no lock.
    asio::any_io_executor GetNextExecutor() { return loops_[next_loop_++ % loops_.size()].io.get_executor(); }

    // Runs a function on a worker and goes on where it was called. What the function throws comes out here; so does a
    // ShutdownException when the workers take no more calls or drop this one.
    asio::awaitable<void> OnWorker(std::function<void()> function) {
        auto executor = co_await asio::this_coro::executor;
        co_await asio::async_initiate<const asio::use_awaitable_t<>, void(std::exception_ptr)>(
            [&](auto done) {
                auto call = std::make_shared<Call<decltype(done)>>(std::move(done), executor, shared_from_this());
                auto run = [call, function = std::move(function)] {
                    try {
                        function();
                        call->error = nullptr;
                    } catch (...) {
                        call->error = std::current_exception();
                    }
                };
                try {
                    workers_.CallToThread("HTTP request", std::move(run));
                } catch (...) {
                    call->error = std::current_exception();
                }
            },
            asio::use_awaitable);
    }

private:
    struct Loop {
        asio::io_context io{1};
        asio::executor_work_guard<asio::io_context::executor_type> work{io.get_executor()};
        std::thread thread;

        void Run() {
            while (!io.stopped()) {
                try {
                    io.run();
                } catch (...) {
                    PrintException();
                }
            }
        }
    };

    // A Call resumes its coroutine when it is destroyed, whether or not it ran.
    template <class Done>
    struct Call {
        Done done;
        asio::any_io_executor executor;
        std::shared_ptr<HttpNetwork> network;
        std::exception_ptr error = std::make_exception_ptr(ShutdownException());

        Call(Done&& done, asio::any_io_executor executor, std::shared_ptr<HttpNetwork> network)
            : done(std::move(done)), executor(std::move(executor)), network(std::move(network)) {}
        ~Call() {
            asio::post(executor, [done = std::move(done), error = error]() mutable { done(error); });
        }
    };

    Workers& workers_;
    ThreadRecord record_{.ends_with_view = false};
    std::array<Loop, 4> loops_;  // enough for any network: they compute nothing but TLS
    std::atomic<size_t> next_loop_{0};
};

}  // namespace tarvel
