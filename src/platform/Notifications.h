#pragma once

#include <QObject>
#include <string_view>

struct NoPayload { };

template <typename Payload = NoPayload> struct NotificationName {
    const char *text;
};

/// The one notification centre, for the main thread. A name fixes the type of what is sent with it.
class NotificationCentre final : public QObject {
    Q_OBJECT
public:
    template <typename Payload>
    void post(const NotificationName<Payload> &name, const std::type_identity_t<Payload> &payload)
    {
        emit posted(name.text, &payload);
    }
    void post(const NotificationName<> &name) { post(name, {}); }

    /// The handler takes the payload or nothing, and is called for as long as `owner` lives.
    template <typename Payload, typename Handler>
    QMetaObject::Connection observe(const NotificationName<Payload> &name, const QObject *owner, Handler handler)
    {
        const auto deliver = [wanted = std::string_view(name.text), handler](const char *text, const void *payload) {
            if (text != wanted)
                return;
            if constexpr (std::is_invocable_v<Handler, const Payload &>)
                handler(*static_cast<const Payload *>(payload));
            else
                handler();
        };
        return connect(this, &NotificationCentre::posted, owner, deliver, Qt::DirectConnection);
    }

signals:
    void posted(const char *name, const void *payload);
};

NotificationCentre &notifications();
