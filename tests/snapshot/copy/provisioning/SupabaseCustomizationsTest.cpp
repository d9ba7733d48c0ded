/*
 * Copies triggers and policies that a user added to Supabase's own tables into a database that
 * already has those tables. The fixture holds a source with such additions; the tests build
 * destinations that differ in what they already contain, restore into them and list the triggers
 * and policies found afterwards. Additions come beside what is there, and a conflict or a failure
 * leaves the destination as it was.
 */
#include "snapshot/copy/provisioning/SupabaseCustomizations.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"

namespace {

// Roles are shared by the databases of a server, so an earlier test may have made this one
// already. Two sessions that create it at once can also end in a unique violation.
const QString baseline = R"(
    DO $$ BEGIN CREATE ROLE supabase_auth_admin; EXCEPTION WHEN duplicate_object OR unique_violation THEN END $$;
    CREATE SCHEMA auth;
    CREATE TABLE auth.users (id int);
    CREATE FUNCTION auth.uid() RETURNS int LANGUAGE sql AS 'SELECT 1';
    CREATE POLICY baseline ON auth.users USING (id = auth.uid());)";

// Kept apart from the baseline, so that a destination can be built without the function that the
// trigger needs.
const QString signUpFunction = R"(
    CREATE TABLE profiles (id int);
    CREATE FUNCTION add_profile() RETURNS trigger LANGUAGE plpgsql
        AS 'BEGIN INSERT INTO public.profiles VALUES (NEW.id); RETURN NEW; END';)";

class SupabaseCustomizations : public testing::Test {
protected:
    // Opens new sessions for each call. With auth alone in the search path, a name without its
    // schema would not be found in public, so the restore has to qualify what it creates.
    QString failureOfRestoreInto(const TestDatabase &destination) const
    {
        const auto from = PostgreSQLServer::connectedEngine(m_source);
        const auto into = PostgreSQLServer::connectedEngine(destination);
        // As the image's own login has it.
        wait(into->executeCommand("SET search_path = auth"));
        return failureOf([&] { wait(restoreSupabaseCustomizations(from, into, {})); });
    }

    static QString objectsOf(const TestDatabase &database)
    {
        return PostgreSQLServer::query(database, R"(
            SELECT string_agg(name, ', ' ORDER BY name)
            FROM (SELECT tgname FROM pg_trigger UNION SELECT polname FROM pg_policy) AS objects (name))");
    }

    // sign_up and "own row" are the user's additions. The trigger provider calls a function in
    // auth that belongs to supabase_auth_admin, and the tests expect it to stay behind.
    const TestDatabase m_source = PostgreSQLServer::createDatabase(baseline + signUpFunction + R"(
        CREATE TRIGGER sign_up AFTER INSERT ON auth.users FOR EACH ROW EXECUTE FUNCTION add_profile();
        CREATE POLICY "own row" ON auth.users AS RESTRICTIVE FOR UPDATE TO supabase_auth_admin
            USING (id > 0) WITH CHECK (id = auth.uid());
        CREATE FUNCTION auth.audit() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN NEW; END';
        ALTER FUNCTION auth.audit OWNER TO supabase_auth_admin;
        CREATE TRIGGER provider BEFORE INSERT ON auth.users FOR EACH ROW EXECUTE FUNCTION auth.audit())");
};

TEST_F(SupabaseCustomizations, ArriveBesideWhatTheImageBrought)
{
    const TestDatabase destination
        = PostgreSQLServer::createDatabase(baseline + signUpFunction + "CREATE POLICY local ON auth.users");

    EXPECT_EQ(failureOfRestoreInto(destination), "");
    EXPECT_EQ(objectsOf(destination), "baseline, local, own row, sign_up");
    // The whole row as text compares roles, command, the restrictive kind and both conditions at
    // once.
    const QString policy = "SELECT p::text FROM pg_policies p WHERE policyname = 'own row'";
    EXPECT_EQ(PostgreSQLServer::query(destination, policy), PostgreSQLServer::query(m_source, policy));
    // The insert fires the copied trigger, which writes 7 to profiles, so the trigger works and
    // does not merely exist.
    EXPECT_EQ(PostgreSQLServer::query(destination, "INSERT INTO auth.users VALUES (7); SELECT id FROM profiles"), "7");
    // A second run finds the same definitions, which is no conflict.
    EXPECT_EQ(failureOfRestoreInto(destination), "") << "when all is in place";
}

TEST_F(SupabaseCustomizations, ADisabledTriggerStaysDisabled)
{
    PostgreSQLServer::query(m_source, "ALTER TABLE auth.users DISABLE TRIGGER sign_up");
    const TestDatabase destination = PostgreSQLServer::createDatabase(baseline + signUpFunction);

    EXPECT_EQ(failureOfRestoreInto(destination), "");
    // D is the server's mark for a disabled trigger; one created without further ado would have O.
    EXPECT_EQ(PostgreSQLServer::query(destination, "SELECT tgenabled FROM pg_trigger WHERE tgname = 'sign_up'"), "D");
}

TEST_F(SupabaseCustomizations, ArriveAllOrNotAtAll)
{
    // Same name, but it fires on UPDATE instead of INSERT. "own row" has no such conflict, and its
    // absence below shows that nothing was kept.
    const TestDatabase conflicting = PostgreSQLServer::createDatabase(
        baseline + signUpFunction
        + "CREATE TRIGGER sign_up AFTER UPDATE ON auth.users FOR EACH ROW EXECUTE FUNCTION add_profile()");
    EXPECT_EQ(failureOfRestoreInto(conflicting),
              "Supabase provider object trigger:auth.users:sign_up exists locally with a different definition. Brindle "
              "stopped rather than overwrite the runtime baseline.");
    EXPECT_EQ(objectsOf(conflicting), "baseline, sign_up");

    // Without add_profile the trigger cannot be created, and again the policy, which does not need
    // it, must not remain.
    const TestDatabase withoutFunction = PostgreSQLServer::createDatabase(baseline);
    EXPECT_THAT(failureOfRestoreInto(withoutFunction).toStdString(), testing::HasSubstr("add_profile"));
    EXPECT_EQ(objectsOf(withoutFunction), "baseline");
}

}
