#include <gtest/gtest.h>

#include "foundation/base/Exceptions.h"
#include "foundation/runtime/threads/Publisher.h"
#include "tests/support/ShownErrors.h"

namespace tarvel {
namespace {

constexpr Topic<int, std::string> numbered{"numbered"};
constexpr Topic<> plain{"plain"};

struct Base : std::enable_shared_from_this<Base> {
    virtual ~Base() = default;
};

struct Subscriber : Base {
    std::vector<std::string> heard;

    void Hear(int number, const std::string& text) { heard.push_back(std::to_string(number) + text); }
    void Wake() { heard.push_back("wake"); }
    void Refuse(int, const std::string&) { throw DataMissing("refused"); }
    void End() { throw ShutdownException("over"); }

    // As classes do it, with the weak pointer of a base.
    void Subscribe(Publisher& publisher) { publisher.sub(numbered, weak_from_this(), &Subscriber::Hear); }
};

struct PublisherTest : testing::Test {
    Publisher publisher;
    std::shared_ptr<Subscriber> one = std::make_shared<Subscriber>(), two = std::make_shared<Subscriber>();

    template <class Operation, class T>
    void Sub(const T& topic, const std::shared_ptr<Subscriber>& subscriber, Operation operation) {
        publisher.sub(topic, std::weak_ptr(subscriber), operation);
    }
};

TEST_F(PublisherTest, DeliversInOrderAndOnlyWhatWasSubscribed) {
    one->Subscribe(publisher);
    Sub(numbered, two, &Subscriber::Wake);
    Sub(plain, two, &Subscriber::Wake);
    publisher.pub(numbered, 1, "a");
    publisher.pub(plain);
    publisher.pub(numbered, 2, "b");
    EXPECT_TRUE(publisher.WorkToDo());
    EXPECT_EQ(one->heard, std::vector<std::string>{});
    publisher.Process();
    EXPECT_FALSE(publisher.WorkToDo());
    EXPECT_EQ(one->heard, (std::vector<std::string>{"1a", "2b"}));
    EXPECT_EQ(two->heard, (std::vector<std::string>{"wake", "wake", "wake"}));
}

TEST_F(PublisherTest, NeitherKeepsNorCallsADeadSubscriber) {
    auto token = std::make_shared<int>();
    int calls = 0;
    publisher.sub(plain, std::weak_ptr(token), [&] { ++calls; });
    publisher.pub(plain);
    publisher.Process();
    EXPECT_EQ(token.use_count(), 1);
    token.reset();
    publisher.pub(plain);
    publisher.Process();
    EXPECT_EQ(calls, 1);
}

TEST_F(PublisherTest, AnErrorSkipsNobodyElse) {
    Sub(numbered, one, &Subscriber::Refuse);
    Sub(numbered, two, &Subscriber::Hear);
    publisher.pub(numbered, 1, "a");
    publisher.pub(numbered, 2, "b");
    test::ShownErrors shown;
    publisher.Process();
    EXPECT_EQ(shown.Get(), (std::vector<std::string>{"refused", "refused"}));
    EXPECT_EQ(two->heard, (std::vector<std::string>{"1a", "2b"}));
    EXPECT_THROW(publisher.pubimmediate(numbered, 3, "c"), DataMissing);
}

TEST_F(PublisherTest, ShutdownEndsTheBatch) {
    Sub(plain, one, &Subscriber::End);
    Sub(numbered, two, &Subscriber::Hear);
    publisher.pub(plain);
    publisher.pub(numbered, 1, "a");
    publisher.Process();
    EXPECT_TRUE(two->heard.empty());
    EXPECT_FALSE(publisher.DoingWork());
}

TEST_F(PublisherTest, CallsAtOnceWhenClosed) {
    one->Subscribe(publisher);
    publisher.pub(numbered, 1, "dropped");
    publisher.Close();
    publisher.pub(numbered, 2, "b");
    EXPECT_EQ(one->heard, (std::vector<std::string>{"2b"}));
    publisher.WaitOnPub(100);
    EXPECT_THROW(publisher.WaitUntilIdle(), ShutdownException);
}

}  // namespace
}  // namespace tarvel
