#include "terminal/presets/ClientScript.h"

#include "model/connection/CertificateAuthorities.h"
#include "platform/UUID.h"
#include "platform/process/Shell.h"

#include <csignal>

namespace {

/// The start files get no keys, for those are the client's, but Return for whatever they ask. They take this for a shell
/// within tmux, which they do not enter; a shell that they start in place of the login shell reads the same command.
/// Some name a client's folder only to a shell that has a prompt.
constexpr char beginning[] = R"sh(if [ $# = 0 ]; then
    export TMUX=, BRINDLE_TERMINAL="$0"
    case $SHELL in *csh) options=-c ;; *) options=-lc ;; esac
    client="exec /bin/sh \"\$BRINDLE_TERMINAL\" $(tty)"
    exec "$SHELL" $options "$client" <<.




$client
.
fi
if ! command -v %1 >/dev/null; then
    more=$(setsid -w "$SHELL" -ic 'printenv PATH' </dev/null 2>/dev/null | tail -n 1)
    PATH=$PATH${more:+:$more}
fi
unset TMUX
exec <"$1"
)sh";

/// A client in a container outlives the `docker` that has started it. So one that outlives the terminal waits for the end of
/// that, and finds the client by the mark among its variables, which only its own user can read.
constexpr char endingClient[] = R"( 3>&1 >/dev/tty | setsid sh -c 'cat
    docker exec "$0" sh -c "$1" "BRINDLE_TERMINAL=$BRINDLE_TERMINAL" >/dev/null 2>&1' %1 'cd /proc
    for pid in [0-9]*; do grep -qs "$0" $pid/environ && kill -HUP $pid; done'
)";

/// The client gets its login as a file that lies nowhere: anybody can read its arguments, and what it starts its variables.
QStringList withLogin(const QString &client)
{
    return { "sh", "-c", "login=$BRINDLE_LOGIN; unset BRINDLE_LOGIN\nexec " + client + " 3<<.\n$login\n." };
}

QString quotedWords(QStringList words)
{
    std::ranges::transform(words, words.begin(), shellQuoted);
    return words.join(' ');
}

}

QString clientScript(CliPreset client, const std::optional<TerminalLogin> &login, std::vector<ClientFile> &files)
{
    const auto isLoginFor = [&](CliPreset preset, DatabaseType type) {
        return client == preset && login && login->connection.type == type;
    };
    const bool isInContainer = login && hasContainer(login->connection);
    QString script = QString(beginning).arg(isInContainer ? "docker" : rawValue(client));
    QStringList words { rawValue(client) };
    QProcessEnvironment variables;
    if (isLoginFor(CliPreset::psql, DatabaseType::postgresql)) {
        script += "unset PGHOSTADDR PGPASSWORD PGSERVICE\n";
        variables = login->environment(files);
        if (isInContainer) { // where the server is at the client's side
            for (const char *name : { "PGHOST", "PGHOSTADDR", "PGPORT", "PGSSLMODE", "PGSSLROOTCERT", "PGPASSFILE" })
                variables.remove(name);
            variables.insert("PGPASSWORD", login->password.value_or(""));
        }
    } else if (isLoginFor(CliPreset::mysql, DatabaseType::mysql)) {
        script += "unset MYSQL_PWD\n";
        variables.insert("BRINDLE_LOGIN", login->mySQLOptionFile(files));
        variables.insert("MYSQL_TEST_LOGIN_FILE", "/dev/null"); // or MySQL's takes server and user from ~/.mylogin.cnf
        words = withLogin("mysql --defaults-file=/dev/fd/3");
    } else if (isLoginFor(CliPreset::mongosh, DatabaseType::mongodb)) {
        variables.insert("BRINDLE_LOGIN", login->mongoScript());
        words = withLogin("mongosh --nodb --shell /dev/fd/3");
    }

    QStringList docker { "docker", "exec", "-it", "-e", "BRINDLE_TERMINAL" };
    for (const QString &name : variables.keys()) {
        script += "export " + name + '=' + shellQuoted(variables.value(name)) + '\n';
        docker << "-e" << name;
    }
    if (isInContainer) {
        const QString container = *login->connection.dockerContainer;
        script += "BRINDLE_TERMINAL=" + uuidText(QUuid::createUuid()) + '\n';
        return script + quotedWords(docker + QStringList(container) + words)
            + QString(endingClient).arg(shellQuoted(container));
    }
    if (client != CliPreset::mysql)
        return script + "exec " + quotedWords(words) + '\n';
    // MariaDB's ends at Ctrl+Z if no shell is there to continue it.
    constexpr int stopped = 128 + SIGTSTP;
    script += "set -m\n" + quotedWords(words)
        + QString("\ncode=$?\nwhile [ $code = %1 ]; do fg >/dev/null; code=$?; done\n").arg(stopped);
    if (isLoginFor(CliPreset::mysql, DatabaseType::mysql) && login->connection.sslMode != SSLMode::disable) {
        const QString advice = login->mayBeOverheard
            ? "If a plug-in could not be loaded, or the right password was refused: the server has no TLS, and others "
              "could read the password on the line. The SSL mode \"disable\" sends it anyway."
            : QString("If the server's certificate was refused: ") + howToTrustCertificate;
        script += "[ $code = 0 ] || echo " + shellQuoted(advice) + '\n';
    }
    return script + "exit $code\n";
}
