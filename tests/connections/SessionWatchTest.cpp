#include "connections/SessionWatch.h"
#include "support/Testing.h"

namespace {

/// Its server goes whenever the test says so.
class CheckedEngine final : public DatabaseEngine {
public:
    DatabaseType databaseType() const override { return DatabaseType::sqlite; }
    QFuture<void> connect(std::stop_token) override { return QtFuture::makeReadyFuture(); }
    QFuture<void> disconnect() override { return QtFuture::makeReadyFuture(); }
    QFuture<SchemaInfo> fetchSchema(std::stop_token) override { return QtFuture::makeReadyFuture(SchemaInfo()); }
    QFuture<void> checkConnection() override
    {
        ++checks;
        return isGone
            ? QtFuture::makeExceptionalFuture<void>(std::make_exception_ptr(DatabaseError::connectionFailed("gone")))
            : QtFuture::makeReadyFuture();
    }

    int checks = 0;
    bool isGone = false;
};

}

TEST(SessionWatch, GoesOnAfterEachCheck)
{
    const auto engine = std::make_shared<CheckedEngine>();
    SessionWatch watch;
    watch.watch(engine);
    ASSERT_TRUE(eventually([&] { return engine->checks == 1; }));
    EXPECT_EQ(watch.state(), SessionWatch::State::alive);
    engine->isGone = true;
    EXPECT_TRUE(eventually([&] { return watch.state() == SessionWatch::State::lost; }));
    engine->isGone = false;
    EXPECT_TRUE(eventually([&] { return watch.state() == SessionWatch::State::alive; }));
}
