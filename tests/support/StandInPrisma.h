#pragma once

#include "platform/files/Files.h"
#include "support/TestRun.h"
#include "wire/ConnectRecords.h"

#include <QDir>
#include <QStandardPaths>

/// A project with a package in place of Prisma, which would fetch its engine from the network. Node.js really runs it.
struct StandInPrisma {
    /// `diff` is JavaScript that answers `migrate diff`, with `say(text)` and `exit(code)` at hand.
    explicit StandInPrisma(const QString &diff = "exit(0)", const QString &version = "7.10.0")
    {
        QDir().mkpath(package);
        writeManifest({ { "version", version }, { "bin", { { "prisma", "index.js" } } } });
        writeProgram(diff, version);
    }

    void writeManifest(const Json &manifest) const
    {
        writeFileAtomically(package + "/package.json", jsonBytes(manifest));
    }

    void writeProgram(const QString &diff, const QString &version = "7.10.0",
                      const QString &help = "--from-config-datasource --to-schema --from-schema-datasource "
                                            "--to-schema-datamodel") const
    {
        writeFileAtomically(package + "/index.js",
                            QString(R"(
            const fs = require('fs'), args = process.argv.slice(2)
            const say = text => fs.writeSync(1, text), exit = process.exit
            const files = fs.readdirSync('.').map(name => fs.readFileSync(name, 'utf8'))
            fs.appendFileSync(__dirname + '/calls',
                JSON.stringify({ args, files, env: process.env, folder: process.cwd(), pid: process.pid }) + '\n')
            if (args.includes('--version')) say('prisma : %1\nNode.js : v18.19.0\n')
            else if (args.includes('--help')) say('%2')
            else { %3 })")
                                .arg(version, help, diff)
                                .toUtf8());
    }

    /// For each run so far: its `args`, `env`, `folder`, the `files` there, and its `pid`.
    QList<Json> calls() const
    {
        QList<Json> calls;
        for (const QByteArray &line : readFile(package + "/calls").value_or("").split('\n')) {
            if (line.endsWith('}'))
                calls << parseJson(line);
        }
        return calls;
    }

    const QString root = TestRun::makeFolder();
    const QString package = root + "/node_modules/prisma";
    PrismaProjectContext context { .schemaPath = root + "/prisma/schema.prisma",
                                   .datasourceURL = "postgresql://ann:s3cret@127.0.0.1/shop?schema=sales",
                                   .nodePath = QStandardPaths::findExecutable("node") };
};
