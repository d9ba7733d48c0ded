#include "drift/check/prisma/PrismaDriftConsent.h"
#include "drift/check/prisma/PrismaDriftRunner.h"
#include "support/Processes.h"
#include "support/StandInPrisma.h"
#include "support/Testing.h"

namespace {

ResolvedPrismaCLI resolve(const StandInPrisma &prisma)
{
    return PrismaCLIResolver::resolve(prisma.root, prisma.context.nodePath);
}

PrismaDriftReport run(const StandInPrisma &prisma)
{
    return wait(PrismaDriftRunner::run(prisma.context, resolve(prisma)));
}

bool hasLeftItsFolder(const StandInPrisma &prisma)
{
    return QFile::exists(prisma.calls().last()["folder"].get<QString>());
}

}

TEST(PrismaResolution, TakesStableVersionsOfTheSupportedRange)
{
    for (const QString version : { "6.17.1", "6.18.0", "7.0.0", "6.19.2+build.7" })
        EXPECT_EQ(resolve(StandInPrisma({}, version)).version, version);
    for (const QString version : { "6.17.0", "6.16.9", "8.0.0", "5.22.0", "7.0", "7.0.0-dev.1", "v7.0.0" }) {
        EXPECT_EQ(failureOf([&] { resolve(StandInPrisma({}, version)); }),
                  "Prisma " + version + " is unsupported; use a stable Prisma 6.17.1 through 7.x release.");
    }
}

TEST(PrismaResolution, RefusesWhatItCannotPinDown)
{
    const StandInPrisma prisma;
    writeFileAtomically(prisma.root + "/outside.js", "");
    QFile::link(prisma.root + "/outside.js", prisma.package + "/link.js");
    writeFileAtomically(prisma.package + "/huge.js", "");
    QFile::resize(prisma.package + "/huge.js", 100 << 20);
    const QString invalid = "The local Prisma package manifest is invalid.";
    const QString leaves = "The local Prisma CLI entry point is invalid or leaves its package.";
    const std::pair<const char *, QString> programs[] {
        { R"("index.js")", {} },
        { R"({"other":"index.js"})", invalid },
        { R"({"prisma":"index.js","other":1})", invalid },
        { R"("../../outside.js")", leaves },
        { R"("link.js")", leaves },
        { R"("missing.js")", leaves },
        { R"("huge.js")", "Brindle could not fingerprint the local Node.js and Prisma executables." },
    };
    for (const auto &[bin, failure] : programs) {
        prisma.writeManifest({ { "version", "7.0.0" }, { "bin", parseJson(bin) } });
        EXPECT_EQ(failureOf([&] { resolve(prisma); }), failure) << bin;
    }
    EXPECT_EQ(failureOf([&] { PrismaCLIResolver::resolve(prisma.root, prisma.root + "/outside.js"); }),
              "The Node.js executable selected by brin is unavailable.");
    EXPECT_EQ(failureOf([&] { PrismaCLIResolver::resolve(TestRun::makeFolder(), prisma.context.nodePath); }),
              "Install Prisma in this project before enabling Prisma Drift.");
}

TEST(PrismaResolution, FindsTheWorkspacesPackageAndBindsConsentToTheProject)
{
    const StandInPrisma prisma;
    QDir(prisma.root).mkpath("apps/web/node_modules/prisma");
    const ResolvedPrismaCLI member = PrismaCLIResolver::resolve(prisma.root + "/apps/web", prisma.context.nodePath);
    EXPECT_EQ(member.entryPoint, prisma.package + "/index.js");

    PrismaDriftConsent::record(member.fingerprint);
    EXPECT_FALSE(PrismaDriftConsent::isGranted(resolve(prisma).fingerprint));
    for (int others = 0; others < 64; ++others) {
        settings().reload();
        EXPECT_TRUE(PrismaDriftConsent::isGranted(member.fingerprint));
        PrismaDriftConsent::record(QString::number(others));
    }
    EXPECT_FALSE(PrismaDriftConsent::isGranted(member.fingerprint));
}

TEST(PrismaRun, HandsOverTheURLInTheEnvironmentAlone)
{
    qputenv("OUR_OWN_TOKEN", "x");
    for (const QString version : { "7.10.0", "6.19.0" }) {
        StandInPrisma prisma(R"(say('-- AlterTable\nALTER TABLE "User" ADD "age" INT;\n\n'); exit(2))", version);
        const QString url = prisma.context.datasourceURL;
        const QString schema = prisma.context.schemaPath;
        for (const char *name : { "DATABASE_URL", "PRISMA_DATABASE_URL", "PRISMA_SCHEMA_ENGINE_BINARY", "NODE_OPTIONS",
                                  "LD_PRELOAD", "PATH", "A-B" })
            prisma.context.datasourceEnvironment.insert(name, url);

        EXPECT_EQ(run(prisma),
                  (PrismaDriftReport { PrismaDriftReport::Status::drift,
                                       "-- AlterTable\nALTER TABLE \"User\" ADD \"age\" INT;", version, "sales" }));
        EXPECT_FALSE(hasLeftItsFolder(prisma));

        QList<Json> calls = prisma.calls();
        ASSERT_EQ(calls.size(), 3);
        Json &diff = calls.last();
        QStringList carriers;
        for (const auto &variable : diff["env"].items()) {
            if (variable.value().get<QString>() == url)
                carriers << QString::fromStdString(variable.key());
        }
        const QString arguments = diff["args"].get<QStringList>().join(' ');
        if (version.startsWith('7')) {
            EXPECT_EQ(carriers, QStringList { "BRINDLE_PRISMA_DATABASE_URL" });
            EXPECT_EQ(arguments,
                      "migrate diff --from-config-datasource --to-schema " + schema + " --script --exit-code --config "
                          + diff["folder"].get<QString>() + "/prisma.config.mjs");
            EXPECT_TRUE(diff["files"].at(0).get<QString>().contains("schema: \"" + schema + '"'));
        } else {
            EXPECT_EQ(carriers, (QStringList { "DATABASE_URL", "PRISMA_DATABASE_URL" }));
            EXPECT_EQ(arguments,
                      "migrate diff --from-schema-datasource " + schema + " --to-schema-datamodel " + schema
                          + " --script --exit-code");
        }
        EXPECT_FALSE(diff["env"].contains("OUR_OWN_TOKEN"));
        diff.erase("env");
        for (const Json &call : calls)
            EXPECT_FALSE(jsonBytes(call).contains("s3cret")) << call;
    }
}

TEST(PrismaRun, SaysWhyThereIsNoAnswerAndLeavesNothingBehind)
{
    const std::pair<QString, QString> answers[] {
        { "exit(0)", {} },
        { "exit(1)", "Prisma migrate diff failed." },
        { "console.error('P1001 ' + process.env.BRINDLE_PRISMA_DATABASE_URL); process.exitCode = 1",
          "P1001 postgresql://***@127.0.0.1/shop?schema=sales" },
        { "say('.'.repeat(980) + process.env.BRINDLE_PRISMA_DATABASE_URL); exit(1)",
          QString(980, '.') + "postgresql://***@127" },
        { R"(say('-- empty\n\n  -- migration\n'); exit(2))", "Prisma reported drift without executable SQL evidence." },
        { "say(Buffer.from([65, 255, 65])); exit(2)", "Prisma returned output that Brindle could not decode safely." },
        { "exit(3)", "Prisma migrate diff exited unexpectedly with status 3." },
    };
    for (const auto &[diff, failure] : answers) {
        const StandInPrisma prisma(diff);
        EXPECT_EQ(failureOf([&] { run(prisma); }), failure) << diff;
        EXPECT_FALSE(hasLeftItsFolder(prisma)) << diff;
    }

    const StandInPrisma other;
    other.writeProgram("exit(0)", "7.9.0");
    EXPECT_EQ(failureOf([&] { run(other); }), "The verified Prisma package is 7.10.0, but the CLI reported 7.9.0.");
    other.writeProgram("exit(0)", "7.10.0", "--from-config-datasource --to-schema-datamodel");
    EXPECT_EQ(failureOf([&] { run(other); }),
              "This Prisma CLI does not expose the required read-only migrate diff options.");
}

TEST(PrismaRun, EndsWithAStop)
{
    const StandInPrisma prisma("setInterval(() => {}, 1000)");
    std::stop_source source;
    auto running = PrismaDriftRunner::run(prisma.context, resolve(prisma), source.get_token());
    ASSERT_TRUE(eventually([&] { return prisma.calls().size() == 3; }));
    source.request_stop();
    EXPECT_EQ(failureOf([&] { wait(std::move(running)); }), "The CLI request was cancelled.");
    EXPECT_TRUE(isProcessGone(jsonBytes(prisma.calls().last()["pid"])));
    EXPECT_FALSE(hasLeftItsFolder(prisma));
}
