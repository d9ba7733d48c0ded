#include "model/sql/PlainReading.h"

#include <QSet>

using Tokens = QList<SQLToken>;
using Kind = SQLToken::Kind;

namespace {

QSet<QString> wordsOf(const char *text)
{
    // The raw strings below span lines and are indented. Without simplified(), the split would
    // give empty words and words with line breaks in them, which no lookup could match.
    const QStringList words = QString(text).simplified().split(' ');
    return { words.begin(), words.end() };
}

/// The keywords and types that a bracket may follow, and functions that have no effects on any of the servers.
bool mayStandBeforeBracket(const SQLToken &word)
{
    // The literals join into one text, and each begins and ends with white space, so that the last
    // word of one group does not run into the first of the next. Entries must be in lower case,
    // because the lookup lowers the word it is given. An addition here lets that function through
    // in every dialect, so it must have no effects in any of them.
    static const QSet<QString> known = wordsOf(
        // keywords
        R"(
            select distinct all any some from join lateral where and or xor not in exists on using as over
            filter group by having when then else case between like ilike regexp rlike glob match against is
            union intersect except limit offset partition values table row sets rollup cube materialized
            interval index key only array div columns of
        )"
        // types
        R"(
            varchar char character varying nchar numeric decimal dec bit int integer smallint bigint tinyint
            float double real text timestamp timestamptz time timetz date datetime binary varbinary point
            geometry geography
        )"
        // aggregates and windows
        R"(
            count sum avg min max total std stddev stddev_pop stddev_samp variance var_pop var_samp corr
            covar_pop covar_samp regr_slope regr_intercept regr_r2 array_agg string_agg group_concat
            json_agg jsonb_agg json_object_agg jsonb_object_agg json_arrayagg json_objectagg
            json_group_array json_group_object bool_and bool_or every bit_and bit_or bit_xor mode
            percentile_cont percentile_disc median any_value grouping row_number rank dense_rank
            percent_rank cume_dist ntile lag lead first_value last_value nth_value range_agg
        )"
        // choices, conversions and texts
        R"(
            coalesce nullif greatest least if ifnull iif isnull nvl cast convert typeof pg_typeof lower
            upper length char_length character_length octet_length bit_length concat concat_ws substr
            substring mid left right trim ltrim rtrim btrim lpad rpad replace reverse repeat space position
            strpos instr locate split_part substring_index initcap ascii chr unicode ord hex unhex quote
            quote_literal quote_ident quote_nullable format printf translate overlay regexp_replace
            regexp_match regexp_matches regexp_split_to_table regexp_split_to_array regexp_substr
            regexp_instr regexp_like regexp_count string_to_array string_to_table array_to_string
            starts_with md5 sha1 sha2 sha256 encode decode to_base64 from_base64 to_hex soundex strcmp
            find_in_set elt field similarity num_nulls num_nonnulls likely unlikely likelihood ucase lcase
            bin oct conv charset collation normalize parse_ident unaccent levenshtein word_similarity sha224
            sha384 sha512 digest crc32 get_byte get_bit bit_count make_set export_set snippet highlight bm25
            zeroblob randomblob uncompress
        )"
        // numbers
        R"(
            abs ceil ceiling floor round trunc truncate mod power pow sqrt cbrt exp ln log log10 log2 sign
            pi degrees radians sin cos tan cot asin acos atan atan2 rand random width_bucket gcd lcm
            factorial scale min_scale trim_scale sinh cosh tanh
        )"
        // times
        R"(
            now current_date current_time current_timestamp localtime localtimestamp julianday unixepoch
            strftime timediff date_trunc date_part date_bin extract age to_char to_date to_timestamp
            to_number make_date make_time make_timestamp make_timestamptz make_interval justify_days
            justify_hours justify_interval clock_timestamp statement_timestamp transaction_timestamp
            date_add date_sub adddate subdate addtime subtime datediff timestampdiff timestampadd
            date_format time_format str_to_date from_unixtime unix_timestamp from_days to_days last_day year
            quarter month week weekday weekofyear yearweek day dayname dayofmonth dayofweek dayofyear
            monthname hour minute second microsecond curdate curtime sysdate utc_date utc_time utc_timestamp
            convert_tz sec_to_time time_to_sec makedate maketime period_diff timezone isfinite to_seconds
            period_add get_format time_bucket
        )"
        // sets, arrays, ranges and JSON
        R"(
            generate_series generate_subscripts unnest array_length cardinality array_position
            array_positions array_append array_prepend array_cat array_remove array_upper array_lower
            isempty int4range int8range numrange daterange tsrange tstzrange json_extract json_unquote
            json_value json_query json_exists json_contains json_contains_path json_keys json_length
            json_type json_valid json_array json_object json_quote json_each json_tree json_search
            json_table json_array_length json_array_elements json_array_elements_text json_each_text
            json_object_keys json_build_object json_build_array json_typeof json_extract_path
            json_extract_path_text json_to_record json_to_recordset json_strip_nulls jsonb_array_length
            jsonb_array_elements jsonb_array_elements_text jsonb_each jsonb_each_text jsonb_object_keys
            jsonb_build_object jsonb_build_array jsonb_typeof jsonb_extract_path jsonb_extract_path_text
            jsonb_to_record jsonb_to_recordset jsonb_strip_nulls jsonb_path_query jsonb_path_query_array
            jsonb_path_query_first jsonb_path_exists jsonb_path_match jsonb_pretty jsonb_set to_json
            to_jsonb row_to_json array_to_json to_tsvector to_tsquery plainto_tsquery phraseto_tsquery
            websearch_to_tsquery ts_rank ts_rank_cd ts_headline array_replace array_dims array_ndims
            array_fill trim_array lower_inc upper_inc range_merge json jsonb json_set json_insert
            json_replace json_remove json_patch json_pretty json_depth json_overlaps json_merge_patch
            json_merge_preserve json_storage_size json_populate_record json_populate_recordset jsonb_object
            jsonb_insert jsonb_populate_record jsonb_populate_recordset setweight cosine_distance
            l2_distance inner_product vector_dims
        )"
        // about the server and its objects
        R"(
            version sqlite_version database schema user current_user session_user current_database
            current_schema current_schemas current_setting connection_id pg_size_pretty
            pg_total_relation_size pg_relation_size pg_table_size pg_indexes_size pg_database_size
            obj_description col_description format_type pg_get_viewdef pg_get_indexdef pg_get_constraintdef
            pg_get_functiondef pg_get_expr to_regclass gen_random_uuid uuid sqlite_source_id
            last_insert_rowid found_rows row_count uuidv4 uuidv7 uuid_generate_v4 is_uuid
            uuid_to_bin bin_to_uuid host masklen netmask network broadcast inet_aton inet_ntoa inet6_aton
            inet6_ntoa inet_client_addr inet_server_addr pg_column_size pg_tablespace_size pg_backend_pid
            pg_blocking_pids pg_is_in_recovery pg_postmaster_start_time pg_current_wal_lsn pg_wal_lsn_diff
            pg_table_is_visible pg_encoding_to_char pg_get_userbyid pg_get_serial_sequence pg_get_triggerdef
            pg_get_partkeydef pg_get_function_arguments pg_get_function_identity_arguments
            pg_get_function_result shobj_description to_regtype to_regproc to_regrole has_table_privilege
            has_column_privilege has_schema_privilege has_database_privilege has_function_privilege
            has_sequence_privilege pg_has_role
        )"
        // places
        R"(
            st_astext st_asewkt st_asbinary st_asgeojson st_askml st_assvg st_asmvt st_asmvtgeom st_geohash
            st_geomfromtext st_geomfromewkt st_geomfromwkb st_geomfromgeojson st_geogfromtext
            st_geographyfromtext st_point st_makepoint st_makeline st_makepolygon st_makeenvelope
            st_tileenvelope st_srid st_setsrid st_transform st_x st_y st_z st_xmin st_xmax st_ymin st_ymax
            st_latitude st_longitude st_area st_length st_perimeter st_azimuth st_distance st_distancesphere
            st_distance_sphere st_distancespheroid st_3ddistance st_maxdistance st_dwithin st_intersects
            st_contains st_within st_covers st_coveredby st_crosses st_overlaps st_touches st_disjoint
            st_equals st_relate st_intersection st_union st_difference st_symdifference st_collect st_dump
            st_dumppoints st_buffer st_centroid st_pointonsurface st_envelope st_extent st_convexhull
            st_concavehull st_simplify st_simplifypreservetopology st_snaptogrid st_segmentize st_subdivide
            st_force2d st_multi st_numgeometries st_geometryn st_geometrytype st_dimension st_npoints
            st_numpoints st_pointn st_startpoint st_endpoint st_exteriorring st_isvalid st_isvalidreason
            st_makevalid st_isempty st_isclosed st_issimple st_closestpoint st_shortestline
            st_lineinterpolatepoint st_linelocatepoint st_linesubstring st_linemerge st_clusterdbscan
            st_clusterkmeans
        )");
    // A name that is not listed is refused: "SELECT lower(a)" passes, "SELECT pg_sleep(1)" does
    // not.
    return known.contains(word.text.toString().toLower());
}

/// These give what they are named after, with an argument too. A setting is changed by its argument.
bool isReadingPragma(QStringView name, bool hasArgument)
{
    // With these an argument only picks the object to report on, as in "table_info(users)".
    static const QSet<QString> reports = wordsOf(
        "table_info table_xinfo table_list index_list index_info index_xinfo foreign_key_list "
        "foreign_key_check integrity_check quick_check database_list collation_list function_list module_list "
        "pragma_list compile_options page_count freelist_count data_version");
    // Without an argument these tell the present value; "journal_mode(wal)" would set it.
    static const QSet<QString> settings = wordsOf(
        "user_version application_id schema_version page_size encoding journal_mode foreign_keys synchronous "
        "cache_size auto_vacuum busy_timeout locking_mode mmap_size recursive_triggers temp_store query_only");
    const QString word = name.toString().toLower();
    return reports.contains(word) || (!hasArgument && settings.contains(word));
}

// Keywords are words too, so the IN of "id IN (1, 2)" looks like a name before a bracket. That is
// why the list above has keywords in it.
bool isName(const SQLToken &token) { return token.kind == Kind::word || token.kind == Kind::quotedName; }

/// `tokens` stand behind the word PRAGMA.
bool isReadingPragma(Tokens tokens)
{
    if (tokens.value(1).isSymbol('.'))
        tokens.remove(0, 2);
    // Exactly a name, a bracket, one token and a bracket. "journal_mode = wal" has three tokens,
    // which fits neither this nor the lone name, and so is refused as a change.
    const bool hasArgument = tokens.size() == 4 && tokens[1].isSymbol('(') && tokens[3].isSymbol(')');
    return (hasArgument || tokens.size() == 1) && isReadingPragma(tokens[0].text, hasArgument);
}

/// Whether the token at `index` calls a function that is not known to be harmless.
bool callsUnknown(const Tokens &tokens, qsizetype index, DatabaseType dialect)
{
    const SQLToken &token = tokens[index];
    constexpr QStringView pragma = u"pragma_";
    if (dialect == DatabaseType::sqlite && isName(token) && token.text.contains(pragma, Qt::CaseInsensitive))
        return !isReadingPragma(token.text.mid(pragma.size()), true); // it needs no bracket
    // To some servers a string in double quotes is a name.
    if (!(isName(token) || token.kind == Kind::string) || !tokens.value(index + 1).isSymbol('('))
        return false;
    // At the start of the list index - 1 is negative, for which value() gives an empty token that
    // matches none of the tests below.
    const SQLToken &before = tokens.value(index - 1);
    // The cast "a::numeric(10, 2)" comes as two separate colons before the type.
    const bool isCast = before.isSymbol(':') && tokens.value(index - 2).isSymbol(':');
    // Examples are "CAST(a AS mytype(3))", "WITH t(a) AS (...)" and "TABLESAMPLE system(10)". What
    // stands before the bracket there is not called, so it need not be in the list.
    if (isCast || before.isAnyWord({ u"AS", u"WITH", u"RECURSIVE", u"TABLESAMPLE" }))
        return false; // a type, a name with a list of columns, or a method
    // The list speaks only for plain, unqualified words. "lower(a)" passes, but "app.lower(a)" may
    // be somebody's own function of that name, and so may a quoted name, so both count as unknown.
    return token.kind != Kind::word || before.isSymbol('.') || !mayStandBeforeBracket(token);
}

}

bool callsOnlyKnown(const Tokens &tokens, DatabaseType dialect)
{
    // The tokens are one flat list, so calls inside subqueries and arguments are met here as well.
    // An empty list has no calls and gives true.
    for (qsizetype index = 0; index < tokens.size(); ++index) {
        if (callsUnknown(tokens, index, dialect))
            return false;
    }
    return true;
}

namespace {

/// Whether it writes, locks, advances a sequence or sets a variable.
bool hasEffect(const Tokens &tokens)
{
    for (qsizetype index = 0; index < tokens.size(); ++index) {
        const SQLToken &next = tokens.value(index + 1);
        // Looked for at any depth, because PostgreSQL lets a WITH clause hold "DELETE ...
        // RETURNING". FOR alone proves nothing, as in "substring(a FOR 3)", so the word behind it
        // decides; FOR UPDATE is already caught by UPDATE. The pair ":=" assigns a variable in
        // MySQL, while the two colons of a cast do not match it.
        if (tokens[index].isAnyWord({ u"INTO", u"INSERT", u"UPDATE", u"DELETE", u"MERGE", u"LOCK", u"NEXTVAL" })
            || (tokens[index].isWord(u"FOR") && next.isAnyWord({ u"SHARE", u"NO", u"KEY" }))
            || (tokens[index].isWord(u"NEXT") && next.isWord(u"VALUE"))
            || (tokens[index].isSymbol(':') && next.isSymbol('=')))
            return true;
    }
    return false;
}

// "TABLE t" is short for "SELECT * FROM t" in PostgreSQL and MySQL.
bool beginsQuery(const SQLToken &token) { return token.isAnyWord({ u"SELECT", u"WITH", u"VALUES", u"TABLE" }); }

bool isReadingQuery(const Tokens &tokens, DatabaseType dialect)
{
    // Skips the brackets of "(SELECT 1) UNION (SELECT 2)". If there is nothing but brackets, the
    // search runs to the end, which must be ruled out before the token is read.
    const auto first = std::ranges::find_if(tokens, [](const SQLToken &token) { return !token.isSymbol('('); });
    return first != tokens.end() && beginsQuery(*first) && !hasEffect(tokens) && callsOnlyKnown(tokens, dialect);
}

/// `tokens` stand behind EXPLAIN or DESCRIBE. What is explained may also run.
bool explainsReading(const Tokens &tokens, DatabaseType dialect)
{
    const auto isOption = [](const SQLToken &token) {
        static const QSet<QString> options
            = wordsOf("analyze analyse verbose costs settings generic_plan buffers serialize wal timing summary memory "
                      "format text xml json yaml tree traditional extended partitions query plan on off true false");
        // Symbols pass for the brackets and commas of "EXPLAIN (ANALYZE, BUFFERS) SELECT 1" and
        // the sign in "FORMAT=JSON".
        return token.kind == Kind::symbol || options.contains(token.text.toString().toLower());
    };
    // Finds the first query word anywhere, which may be inside another statement: in "ANALYZE
    // DELETE FROM t WHERE id IN (SELECT 1)" it is the inner SELECT. The check that only options
    // stand before it then meets DELETE and says no. This matters because EXPLAIN ANALYZE runs
    // what it explains.
    const auto query = std::ranges::find_if(tokens, beginsQuery);
    if (query != tokens.end())
        return std::all_of(tokens.begin(), query, isOption) && isReadingQuery(Tokens(query, tokens.end()), dialect);

    // MySQL describes a table or one of its columns.
    const qsizetype nameLength = tokens.value(1).isSymbol('.') ? 3 : 1;
    // The name may be followed by one more token for the column: "orders" has 1 token, "orders id"
    // 2, "shop.orders" 3 and "shop.orders id" 4. A bare DESCRIBE leaves 0, which is below the
    // lower bound.
    return dialect == DatabaseType::mysql && tokens.size() >= nameLength && tokens.size() <= nameLength + 1
        && std::ranges::all_of(tokens, [](const SQLToken &token) {
               // A string is allowed because MySQL takes a pattern for the columns, as in
               // "DESCRIBE orders 'i%'".
               return isName(token) || token.isSymbol('.') || token.kind == Kind::string;
           });
}

}

bool plainlyReads(const QList<SQLToken> &statement, DatabaseType dialect)
{
    const auto isObscure = [](const SQLToken &token) {
        // It depends on a server's settings whether a string goes on behind it, and its shell takes it for a command.
        const bool hasBackslash = token.isSymbol('\\') || token.text.contains(u"\\'") || token.text.contains(u"\\\"");
        // MySQL runs what stands in an executable comment, though the checks of words and calls
        // would not see it as code. Behind a token that never ends, it is unclear where the next
        // one begins.
        return token.kind == Kind::executableComment || !token.isTerminated || hasBackslash;
    };
    // Must come before everything else: the branches below trust the borders between tokens, and
    // first() needs a statement that is not empty.
    if (statement.isEmpty() || std::ranges::any_of(statement, isObscure))
        return false;
    const SQLToken &command = statement.first();
    if (command.isAnyWord({ u"EXPLAIN", u"DESCRIBE", u"DESC" }))
        return explainsReading(statement.mid(1), dialect);
    if (command.isWord(u"PRAGMA"))
        return isReadingPragma(statement.mid(1));
    // SHOW changes nothing itself, but MySQL lets it end in a WHERE with an expression, so its
    // calls are still checked. Any other first word goes to the query rules, where INSERT or SET
    // fails at once.
    return command.isWord(u"SHOW") ? callsOnlyKnown(statement, dialect) : isReadingQuery(statement, dialect);
}

bool plainlyReads(QStringView sql, DatabaseType dialect)
{
    const auto statements = SQLLexer::statements(sql, dialect);
    // One statement that fails makes the whole text fail: "SELECT 1; DELETE FROM t" gives false.
    // The test for emptiness is needed because all_of is true for an empty list, and a text
    // without statements would pass as reading.
    return !statements.isEmpty() && std::ranges::all_of(statements, [dialect](const QList<SQLToken> &statement) {
        return plainlyReads(statement, dialect);
    });
}
