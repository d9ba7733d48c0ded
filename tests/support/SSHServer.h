#pragma once

#include "model/connection/Connection.h"
#include "support/TestRun.h"

/// A private OpenSSH server on 127.0.0.1. It alone knows that address as "database.test", "elsewhere.test" and
/// "db.test.supabase.co" too.
class SSHServer {
public:
    static constexpr auto password = "open sesame";
    /// Of the key "locked".
    static constexpr auto passphrase = "key phrase";

    /// The run's server.
    static SSHServer shared();
    /// A server for one test, which may freeze or kill it. `options` are sshd's.
    static SSHServer own(const QStringList &options = {});

    int port() const { return m_server.port; }

    SSHConfig passwordLogin() const;
    SSHConfig keyLogin(const QString &keyName = "ed25519") const;
    /// "ed25519", "rsa" and "locked" get in; "stranger" does not.
    QString keyPath(const QString &keyName) const;

    /// Type and key as known_hosts has them; `kind` is "ed25519", "ecdsa" or "rsa".
    QByteArray hostKey(const QString &kind = "ed25519") const;
    /// Lists the server in the test's ~/.ssh/known_hosts, so that nobody is asked about it.
    SSHServer trusted() const;

    /// Sends the signal to the server and to the processes that serve its connections.
    void signal(int number) const;

private:
    explicit SSHServer(TestRun::Server server) : m_server(std::move(server)) { }

    TestRun::Server m_server;
};

/// Adds a line to a file of the test's ~/.ssh.
void appendToSSHFile(const QString &name, const QByteArray &line);
