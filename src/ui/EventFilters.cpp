#include "ui/EventFilters.h"

#include <QCoreApplication>
#include <QPointer>

namespace {

class Filters final : public QObject {
public:
    explicit Filters(QObject *application) : QObject(application) { application->installEventFilter(this); }

    bool eventFilter(QObject *receiver, QEvent *event) override
    {
        const QList<Entry> entries = m_entries; // a filter may remove itself and others
        return std::ranges::any_of(
            entries, [=](const Entry &entry) { return entry.filter && entry.filter->eventFilter(receiver, event); });
    }

    void add(EventFilter place, QObject *filter)
    {
        remove(filter);
        m_entries.insert(std::ranges::lower_bound(m_entries, place, {}, &Entry::place), { place, filter });
    }

    void remove(const QObject *filter)
    {
        m_entries.removeIf([filter](const Entry &entry) { return !entry.filter || entry.filter == filter; });
    }

private:
    struct Entry {
        EventFilter place;
        QPointer<QObject> filter;
    };

    QList<Entry> m_entries;
};

}

static Filters &filters()
{
    static QPointer<Filters> filters;
    if (!filters)
        filters = new Filters(qApp);
    return *filters;
}

void addEventFilter(EventFilter place, QObject *filter) { filters().add(place, filter); }

void dropEventFilter(QObject *filter) { filters().remove(filter); }
