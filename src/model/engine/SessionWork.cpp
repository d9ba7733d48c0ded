#include "model/engine/SessionWork.h"

#include "model/engine/DatabaseEngine.h"
#include "model/sql/PlainReading.h"
#include "platform/waiting/Await.h"

#include <QPromise>

DatabaseEngine::DatabaseEngine() : m_work(std::make_shared<SessionWork>()) { }

bool DatabaseEngine::onlyReads(const QString &text) const { return plainlyReads(text, databaseType()); }

SessionWork::Piece::Piece(std::weak_ptr<SessionWork> work, QString text, const std::stop_token &stop,
                          RequestOwner owner)
    : m_work(std::move(work)),
      m_text(std::move(text)),
      m_owner(owner),
      m_onStop(stop, [this] { m_stop.request_stop(); })
{
}

SessionWork::Piece::~Piece()
{
    if (const auto work = m_work.lock(); work && work->onEnded)
        work->onEnded(m_text);
}

std::shared_ptr<const SessionWork::Piece> SessionWork::begin(const QString &text, const std::stop_token &stop,
                                                             RequestOwner owner)
{
    std::erase_if(m_pieces, [](const auto &piece) { return piece.expired(); });
    const auto piece = std::make_shared<Piece>(weak_from_this(), text, stop, owner);
    m_pieces.push_back(piece);
    m_usersBeginCount += owner != RequestOwner::agent;
    return piece;
}

QList<std::shared_ptr<SessionWork::Piece>> SessionWork::pieces() const
{
    QList<std::shared_ptr<Piece>> pieces;
    for (const auto &each : m_pieces) {
        if (auto piece = each.lock())
            pieces.append(std::move(piece));
    }
    return pieces;
}

bool SessionWork::isRunning() const
{
    return std::ranges::any_of(pieces(), [](const auto &piece) { return !piece->stop().stop_requested(); });
}

bool SessionWork::isRunningForAgentsOnly() const
{
    return isRunning() && std::ranges::all_of(pieces(), [](const auto &piece) {
               return piece->m_owner == RequestOwner::agent || piece->stop().stop_requested();
           });
}

bool SessionWork::isBeginningTransaction() const
{
    return std::ranges::any_of(pieces(), [](const auto &piece) { return piece->m_owner == RequestOwner::userInTurn; });
}

void SessionWork::stopAll()
{
    for (const auto &piece : pieces())
        piece->m_stop.request_stop();
}

std::shared_ptr<const void> SessionWork::keepAgentsOut()
{
    std::shared_ptr<const void> ban = m_agentsBan.lock();
    if (!ban)
        m_agentsBan = ban = std::make_shared<bool>();
    return ban;
}

static QCoro::Task<> reportEnd(QFuture<void> request, std::shared_ptr<QPromise<void>> end)
{
    co_await FutureEnd { request };
    end->finish();
}

void SessionWork::noteUsersRequest(QFuture<void> request)
{
    const auto end = std::make_shared<QPromise<void>>(); // the request itself would keep its rows in memory
    end->start();
    launch(reportEnd(std::move(request), end));
    m_usersRequests = usersRequests() << end->future();
}

QList<QFuture<void>> SessionWork::usersRequests() const
{
    QList<QFuture<void>> unanswered = m_usersRequests;
    unanswered.removeIf([](const QFuture<void> &each) { return each.isFinished(); });
    return unanswered;
}

static QCoro::Task<> followTurn(const QObject *owner, QList<QFuture<void>> earlier, std::stop_token stop,
                                std::function<void()> onTurn)
{
    for (const QFuture<void> &each : earlier)
        co_await awaitFor(owner, each);
    if (!stop.stop_requested())
        onTurn();
}

bool SessionWork::awaitTurn(const QObject *owner, std::stop_token stop, std::function<void()> onTurn) const
{
    const QList<QFuture<void>> earlier = usersRequests();
    if (!earlier.isEmpty())
        launch(followTurn(owner, earlier, stop, onTurn));
    return !earlier.isEmpty();
}

void SessionWork::noteStop(std::chrono::seconds limit)
{
    auto notYet = never;
    m_endOfStop.compare_exchange_strong(notYet, Clock::now() + limit);
}
