#include "support/Testing.h"

#include "ui/look/Look.h"

#include <QApplication>
#include <QPainter>

bool eventually(const std::function<bool()> &condition, int limitMilliseconds)
{
    for (const QDeadlineTimer deadline(limitMilliseconds); !condition(); QThread::usleep(500)) {
        if (deadline.hasExpired())
            return false;
        QCoreApplication::processEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    return true;
}

QString failureOf(const std::function<void()> &action)
{
    try {
        action();
    } catch (const std::exception &error) {
        return errorMessage(error);
    }
    return {};
}

static void paintWindowsAbove(QPainter &painter, const QWidget *widget, const QWidget *window)
{
    for (QWidget *above : QApplication::topLevelWidgets()) {
        if (above->isVisible() && above->parentWidget() && above->parentWidget()->window() == window) {
            const QRect shown = above->mask().isEmpty() ? above->rect() : above->mask().boundingRect();
            painter.drawPixmap(widget->mapFromGlobal(above->mapToGlobal(shown.topLeft())), above->grab(shown));
            paintWindowsAbove(painter, widget, above);
        }
    }
}

void savePicture(QWidget *widget, const QString &name)
{
    QCoreApplication::processEvents();
    QPixmap picture = widget->grab();
    QPainter painter(&picture);
    paintWindowsAbove(painter, widget, widget->window());
    painter.end();
    const QString folder = TestRun::buildFolder() + "/pictures/";
    EXPECT_TRUE(QDir().mkpath(folder) && picture.save(folder + name + ".png")) << name;
}

void savePictures(QWidget *widget, const QString &name)
{
    Look::apply(Look::Appearance::Dark);
    savePicture(widget, name + "-dark");
    Look::apply(Look::Appearance::Light);
    savePicture(widget, name + "-light");
}

void PrintTo(const QString &text, std::ostream *stream) { *stream << '"' << text << '"'; }

void PrintTo(const QByteArray &bytes, std::ostream *stream) { *stream << testing::PrintToString(bytes.toStdString()); }

void PrintTo(const QUuid &id, std::ostream *stream) { *stream << id.toString(); }

std::ostream &operator<<(std::ostream &stream, const QString &text) { return stream << text.toStdString(); }

void PrintTo(const DatabaseValue &value, std::ostream *stream)
{
    static constexpr std::array kinds { "null", "text", "integer", "double", "boolean",
                                        "date", "data", "json",    "uuid",   "array" };
    *stream << kinds.at(size_t(value.kind())) << '('
            << (value.kind() == DatabaseValue::Kind::data ? value.asData().toHex() : value.description()) << ')';
}
