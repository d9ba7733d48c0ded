#include "drift/check/eloquent/Evaluator.h"

#include "drift/check/source/SourceCode.h"

#include <QFileInfo>
#include <QRegularExpression>

namespace eloquent {

namespace {

constexpr int deepestEvaluation = 60;

size_t placeOf(SourceTokens tokens, QStringView symbol)
{
    return std::ranges::find(tokens, symbol, &SourceToken::text) - tokens.begin();
}

bool isOperator(const SourceToken &token)
{
    static constexpr QStringView operators[] {
        u"|", u"&", u"!", u"==", u"===", u"!=", u"!==", u"<", u">", u"instanceof"
    };
    return std::ranges::find(operators, token.text) != std::end(operators);
}

}

QString driverName(DatabaseType dialect)
{
    return dialect == DatabaseType::postgresql ? "pgsql" : dialect == DatabaseType::mysql ? "mysql" : "sqlite";
}

bool isSchemaFacade(const SourceToken &token) { return token.is(u"Schema") || token.text.endsWith(u"\\Schema"); }

Value Value::ofBoolean(std::optional<bool> holds)
{
    return holds ? Value { Kind::boolean, *holds ? "1" : "", {}, {} } : Value();
}

Value Value::at(const QString &key) const
{
    if (kind != Kind::array)
        return {};
    const qsizetype place = keys.lastIndexOf(key);
    return place < 0 ? Value { Kind::null, {}, {}, {} } : values[size_t(place)];
}

std::optional<bool> Value::isTruthy() const
{
    if (kind == Kind::unknown)
        return std::nullopt;
    return kind == Kind::array ? !values.empty() : !text.isEmpty() && text != u"0";
}

Evaluator::Evaluator(SourceTokens file, const SchemaDraft &schema) : m_schema(&schema) { collect(file); }

void Evaluator::collect(SourceTokens tokens)
{
    static const QStringList modifiers { "const", "public", "protected", "private", "static", "readonly", "var" };
    bool declaresMember = false;
    for (; !tokens.empty(); tokens = tokens.subspan(1)) {
        if (startsWith(tokens, { u"function", u"", u"(" })) {
            if (const auto method = Function::read(tokens))
                m_methods.insert(tokens[1].text.toString().toLower(), *method);
        } else {
            collect(tokens[0].children);
        }
        if (modifiers.contains(tokens[0].text))
            declaresMember = true;
        else if (!tokens[0].isWord() && !tokens[0].is(u"?") && !tokens[0].is(u"|"))
            declaresMember = false;
        if (declaresMember && startsWith(tokens, { u"", u"=" }))
            m_members.insert(tokens[0].text.toString(), tokens.subspan(2).first(placeOf(tokens.subspan(2), u";")));
    }
}

const Function *Evaluator::method(const QString &name) const
{
    const auto found = m_methods.constFind(name);
    return found == m_methods.cend() ? nullptr : &*found;
}

void Evaluator::enter(const Function &function, const QList<Value> &arguments)
{
    QHash<QString, Value> known;
    for (const auto &[name, value] : std::as_const(variables).asKeyValueRange()) {
        if (name.startsWith(u"$this->"))
            known.insert(name, value);
    }
    const QList<SourceTokens> parameters = splitAt(function.parameters, u",");
    for (qsizetype index = 0; index < parameters.size(); ++index) {
        const SourceTokens parameter = parameters[index];
        const size_t mark = placeOf(parameter, u"=");
        const Value usual = mark < parameter.size() ? value(parameter.subspan(mark + 1)) : Value();
        known.insert(function.parameter(index).toString(), index < arguments.size() ? arguments[index] : usual);
    }
    variables = known;
}

Value Evaluator::value(SourceTokens expression) const
{
    if (expression.empty() || m_depth > deepestEvaluation)
        return {};
    if (Function::read(expression))
        return {};
    if (const size_t mark = placeOf(expression, u"?"); mark < expression.size()) {
        const SourceTokens condition = expression.first(mark), rest = expression.subspan(mark + 1);
        if (startsWith(rest, { u"?" })) {
            const Value first = value(condition);
            return first.kind == Value::Kind::null ? value(rest.subspan(1)) : first;
        }
        const size_t colon = placeOf(rest, u":");
        const auto isMet = holds(condition);
        if (!isMet || colon == rest.size())
            return {};
        return value(!*isMet ? rest.subspan(colon + 1) : colon == 0 ? condition : rest.first(colon));
    }
    if (std::ranges::any_of(expression, isOperator))
        return Value::ofBoolean(holds(expression));
    if (placeOf(expression, u".") < expression.size()) {
        const QString joined = textWithGaps(expression);
        return joined.contains(gap) ? Value() : Value::ofText(joined);
    }
    if (const auto number = numberValue(expression))
        return { Value::Kind::number, *number, {}, {} };
    const Value result = takeOperand(expression);
    return expression.empty() ? result : Value();
}

Value Evaluator::arrayOf(SourceTokens items) const
{
    Value array { Value::Kind::array, {}, {}, {} };
    for (const SourceTokens item : splitAt(items, u",")) {
        const size_t arrow = Function::read(item) ? item.size() : placeOf(item, u"=>");
        const auto key = arrow < item.size() ? text(item.first(arrow)) : QString::number(array.keys.size());
        if (!key || item[0].is(u"..."))
            return {};
        array.keys << *key;
        array.values.push_back(value(arrow < item.size() ? item.subspan(arrow + 1) : item));
    }
    return array;
}

Value Evaluator::takeOperand(SourceTokens &tokens) const
{
    const auto take = [&tokens](size_t count) { return std::exchange(tokens, tokens.subspan(count)).first(count); };
    // Whatever connection or grammar is asked.
    if (tokens.size() > 1 && tokens.back().isGroup('(')) {
        const SourceToken &question = tokens[tokens.size() - 2], &argument = tokens.back();
        const bool asksForDriver
            = question.is(u"getDriverName") || (question.is(u"getAttribute") && argument.text.contains(u"DRIVER_NAME"));
        if (asksForDriver || question.is(u"getTablePrefix")) {
            take(tokens.size());
            return Value::ofText(asksForDriver ? driverName(m_schema->dialect) : "");
        }
        if (question.is(u"wrapTable")) {
            take(tokens.size());
            return value(argument.children);
        }
    }

    Value result;
    const bool isOwn = tokens[0].is(u"$this") || tokens[0].is(u"self") || tokens[0].is(u"static");
    if (tokens[0].kind == SourceToken::Kind::string) {
        const QString text = interpolated(take(1)[0]);
        if (!text.contains(gap))
            result = Value::ofText(text);
    } else if (tokens[0].isGroup('[')) {
        result = arrayOf(take(1)[0].children);
    } else if (startsWith(tokens, { u"array", u"(" })) {
        result = arrayOf(take(2)[1].children);
    } else if (tokens[0].isGroup('(')) {
        static const QStringList casts { "(string)", "(int)", "(array)", "(bool)" };
        const SourceToken &group = take(1)[0];
        if (casts.contains(group.text) && !tokens.empty())
            return takeOperand(tokens);
        result = value(group.children);
    } else if (tokens.size() > 3 && isSchemaFacade(tokens[0]) && startsWith(tokens.subspan(1), { u"::", u"", u"(" })) {
        const SourceTokens call = take(4);
        result = Value::ofBoolean(answer(call[2].text.toString().toLower(), splitAt(call[3].children, u",")));
    } else if (isOwn && tokens.size() > 2 && (tokens[1].is(u"->") || tokens[1].is(u"::"))) {
        const QString name = tokens[2].text.toString();
        if (tokens.size() > 3 && tokens[3].isGroup('(')) {
            const Function *called = method(name.toLower());
            const SourceTokens call = take(4);
            if (!called)
                return {};
            result = resultOf(*called, splitAt(call[3].children, u","));
        } else {
            const QString property = (tokens[1].is(u"->") ? "$" : "") + name;
            const auto set = variables.constFind("$this->" + name);
            result = set != variables.cend() ? *set : value(m_members.value(property));
            take(3);
        }
    } else if (startsWith(tokens, { u"", u"::", u"class" })) {
        result = Value::ofText(take(3)[0].text.toString());
    } else if (startsWith(tokens, { u"", u"(" })) {
        const SourceTokens call = take(2);
        result = resultOf(call[0].text.toString().toLower(), splitAt(call[1].children, u","));
    } else if (tokens[0].isWord()) {
        const QString word = take(1)[0].text.toString(), lowerWord = word.toLower();
        result = lowerWord == u"null"                       ? Value { Value::Kind::null, {}, {}, {} }
            : lowerWord == u"true" || lowerWord == u"false" ? Value::ofBoolean(lowerWord == u"true")
                                                            : variables.value(word);
    }

    while (!tokens.empty()) {
        static const QStringList conversions { "all", "toArray", "toBase", "lazy" };
        if (tokens[0].isGroup('[')) {
            const auto key = text(take(1)[0].children);
            result = key ? result.at(*key) : Value();
        } else if (startsWith(tokens, { u"->", u"", u"(" }) && conversions.contains(tokens[1].text)) {
            take(3);
        } else {
            return {};
        }
    }
    return result;
}

Value Evaluator::resultOf(const QString &functionName, const QList<SourceTokens> &arguments) const
{
    const Value first = value(arguments.value(0));
    if (functionName == u"collect")
        return first.kind == Value::Kind::array ? first : Value();
    if (functionName == u"config") {
        const Value found = first.kind == Value::Kind::text ? configured(first.text) : Value();
        return found.kind == Value::Kind::null && arguments.size() > 1 ? value(arguments[1]) : found;
    }
    if (functionName == u"sprintf") {
        const QString result = formatted(arguments);
        return result.contains(gap) ? Value() : Value::ofText(result);
    }
    if (functionName == u"empty" || functionName == u"isset" || functionName == u"is_null") {
        const auto isTruthy = first.isTruthy();
        if (!isTruthy)
            return {};
        const bool isNull = first.kind == Value::Kind::null;
        return Value::ofBoolean(functionName == u"empty" ? !*isTruthy : isNull == (functionName == u"is_null"));
    }
    if (functionName == u"in_array") {
        const Value list = value(arguments.value(1));
        const bool isKnown = first.kind != Value::Kind::unknown && list.kind == Value::Kind::array
            && std::ranges::none_of(list.values, [](const Value &each) { return each.kind == Value::Kind::unknown; });
        return isKnown ? Value::ofBoolean(std::ranges::find(list.values, first.text, &Value::text) != list.values.end())
                       : Value();
    }
    if (functionName == u"array_keys" && first.kind == Value::Kind::array) {
        Value keys { Value::Kind::array, {}, {}, {} };
        for (const QString &key : first.keys) {
            keys.keys << QString::number(keys.keys.size());
            keys.values.push_back(Value::ofText(key));
        }
        return keys;
    }
    return {};
}

Value Evaluator::resultOf(const Function &method, const QList<SourceTokens> &arguments) const
{
    QList<Value> values;
    for (const SourceTokens argument : arguments)
        values << value(argument);
    Evaluator inside = *this;
    ++inside.m_depth;
    inside.enter(method, values);
    for (SourceTokens statement : splitAt(method.body, u";")) {
        if (startsWith(statement, { u"return" }))
            return inside.value(statement.subspan(1));
        if (statement.size() < 3 || !statement[0].text.startsWith('$') || !statement[1].is(u"="))
            return {};
        inside.variables.insert(statement[0].text.toString(), inside.value(statement.subspan(2)));
    }
    return {};
}

Value Evaluator::configured(const QString &path) const
{
    if (path == u"database.default")
        return Value::ofText(driverName(m_schema->dialect));
    const QStringList keys = path.split('.');
    const QString file = m_schema->configFolder + '/' + keys.first() + ".php";
    if (!QFileInfo::exists(file))
        return {};
    const SourceCode code = SourceCode::read(file, SourceLanguage::php);
    for (const SourceTokens statement : splitAt(code.tokens(), u";")) {
        const size_t start = placeOf(statement, u"return");
        if (start == statement.size())
            continue;
        Value found = Evaluator({}, *m_schema).value(statement.subspan(start + 1));
        for (const QString &key : keys.sliced(1))
            found = Value(found).at(key);
        return found;
    }
    return {};
}

std::optional<bool> Evaluator::holds(SourceTokens condition) const
{
    for (const bool decisive : { true, false }) {
        const QList<SourceTokens> parts = splitAt(condition, decisive ? u"|" : u"&");
        if (parts.size() < 2)
            continue;
        std::optional<bool> outcome = !decisive;
        for (const SourceTokens part : parts) {
            const auto isMet = holds(part);
            if (isMet == decisive)
                return decisive;
            outcome = isMet ? outcome : std::nullopt;
        }
        return outcome;
    }
    const bool isNegated = startsWith(condition, { u"!" });
    condition = condition.subspan(isNegated);
    const auto isMet = std::ranges::any_of(condition, isOperator) ? compare(condition) : value(condition).isTruthy();
    return isMet ? std::optional(*isMet != isNegated) : std::nullopt;
}

bool Evaluator::isThisConnection(SourceTokens name) const
{
    const Value found = value(name);
    return found.kind == Value::Kind::null || (!name.empty() && found.text == driverName(m_schema->dialect));
}

std::optional<bool> Evaluator::compare(SourceTokens comparison) const
{
    const auto sign = std::ranges::find_if(comparison, isOperator);
    const Value one = value({ comparison.begin(), sign }), other = value({ sign + 1, comparison.end() });
    if (one.kind == Value::Kind::unknown || other.kind == Value::Kind::unknown || sign->text.size() < 2
        || !sign->text.endsWith('='))
        return std::nullopt;
    const bool isEqual = one.text == other.text && one.values == other.values;
    return isEqual != sign->text.startsWith('!');
}

std::optional<bool> Evaluator::answer(const QString &question, const QList<SourceTokens> &arguments) const
{
    const auto tableName = text(arguments.value(0));
    if (!tableName || !question.startsWith(u"has"))
        return std::nullopt;
    const auto found = m_schema->tables.find(*tableName);
    const TableInfo *table = found == m_schema->tables.end() ? nullptr : &found->second;
    // More may be there than is known.
    const auto unlessOpen = [&](bool isThere) {
        return isThere || !m_schema->partlyKnownTables.contains(*tableName) ? std::optional(isThere) : std::nullopt;
    };
    if (table && m_schema->optionalTables.contains(*tableName))
        return std::nullopt;
    if (question == u"hastable")
        return unlessOpen(table);
    if (question != u"hascolumn" && question != u"hascolumns" && question != u"hasindex")
        return std::nullopt;
    try {
        const QStringList columns = names(arguments.value(1));
        if (question == u"hasindex") {
            const bool hasIndex = table && std::ranges::any_of(table->indexes, [&columns](const IndexInfo &index) {
                                      return index.columns == columns || QStringList { index.name } == columns;
                                  });
            const bool mayHaveMore = m_schema->dialect == DatabaseType::mysql && table && !table->foreignKeys.isEmpty();
            return mayHaveMore && !hasIndex ? std::nullopt : unlessOpen(hasIndex);
        }
        return unlessOpen(
            table && std::ranges::all_of(columns, [table](const QString &each) { return table->column(each); }));
    } catch (const Unknowable &) {
        return std::nullopt;
    }
}

std::optional<QString> Evaluator::text(SourceTokens expression) const
{
    const Value found = value(expression);
    return found.kind == Value::Kind::text || found.kind == Value::Kind::number ? std::optional(found.text)
                                                                                : std::nullopt;
}

QString Evaluator::textWithGaps(SourceTokens expression) const
{
    QString joined;
    for (const SourceTokens part : splitAt(expression, u".")) {
        if (part.size() == 1 && part[0].kind == SourceToken::Kind::string)
            joined += interpolated(part[0]);
        else if (part.size() == 2 && startsWith(part, { u"sprintf", u"(" }))
            joined += formatted(splitAt(part[1].children, u","));
        else
            joined += text(part).value_or(gap);
    }
    return joined;
}

QString Evaluator::formatted(const QList<SourceTokens> &arguments) const
{
    static const QRegularExpression placeholder(R"(%(?:(%)|(?:(\d+)\$)?(?:[sd]|(.))))");
    const QString format = textWithGaps(arguments.value(0));
    QString result;
    qsizetype end = 0, next = 1;
    for (const QRegularExpressionMatch &match : placeholder.globalMatch(format)) {
        result += QStringView(format).sliced(end, match.capturedStart() - end);
        end = match.capturedEnd();
        if (match.hasCaptured(1)) {
            result += '%';
            continue;
        }
        const qsizetype place = match.hasCaptured(2) ? match.captured(2).toInt() : next++;
        result += match.hasCaptured(3) ? QString(gap) : textWithGaps(arguments.value(place));
    }
    return result + format.sliced(end);
}

QString Evaluator::interpolated(const SourceToken &string) const
{
    const bool isHereDocument = string.text.startsWith(u"<<<");
    if (!string.isInterpolated && (!isHereDocument || string.text.sliced(3).trimmed().startsWith('\'')))
        return string.value;
    static const QRegularExpression variable(R"(\{?\$(\w+(?:->\w+)?)(\})?|\{\$[^}]*\})");
    const QString written
        = isHereDocument ? string.value : string.text.sliced(1).chopped(1).toString().replace("\\\"", "\"");
    QString result;
    qsizetype end = 0;
    for (const QRegularExpressionMatch &match : variable.globalMatch(written)) {
        result += QStringView(written).sliced(end, match.capturedStart() - end);
        end = match.capturedEnd();
        const bool isWhole = match.captured().startsWith('{') == match.hasCaptured(2);
        const QString name = match.captured(1);
        const Value found = name.startsWith(u"this->") && !variables.contains('$' + name)
            ? value(m_members.value('$' + name.sliced(6)))
            : variables.value('$' + name);
        const bool isText = found.kind == Value::Kind::text || found.kind == Value::Kind::number;
        result += isWhole && isText ? found.text : QString(gap);
    }
    return result + written.sliced(end);
}

QString Evaluator::name(SourceTokens expression) const
{
    if (const auto known = text(expression))
        return *known;
    throw Unknowable(expression.empty() ? "a call without a name" : "the name " + sourceText(expression).toString());
}

QStringList Evaluator::names(SourceTokens expression) const
{
    const Value list = value(expression);
    if (list.kind != Value::Kind::array)
        return expression.empty() ? QStringList() : QStringList { name(expression) };
    QStringList names;
    for (const Value &each : list.values) {
        if (each.kind != Value::Kind::text)
            throw Unknowable("the names " + sourceText(expression).toString());
        names << each.text;
    }
    return names;
}

}
