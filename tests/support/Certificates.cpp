#include "support/Certificates.h"

#include "support/TestRun.h"

#include <array>

static QString file(const QString &name) { return TestRun::sharedServer("certificates").folder + '/' + name; }

static QString nameOf(Certificates::Kind kind)
{
    return std::array { "good", "wrong-name", "untrusted" }.at(size_t(kind));
}

QString Certificates::authority() { return file("authority.crt"); }

QString Certificates::certificate(Kind kind) { return file(nameOf(kind) + ".crt"); }

QString Certificates::key(Kind kind) { return file(nameOf(kind) + ".key"); }
