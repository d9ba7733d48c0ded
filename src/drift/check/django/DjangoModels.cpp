#include "drift/check/django/DjangoModels.h"

#include "drift/check/ORMSchemaInfo.h"
#include "drift/check/django/DatabaseRouters.h"
#include "model/sql/CanonicalSQL.h"

#include <QCryptographicHash>
#include <QDir>

namespace {

using Kind = DjangoModel::Kind;

constexpr int deepestInheritance = 100;

/// The columns that Django's bases for a project's own user class bring along.
constexpr auto builtInBases = R"(
class AbstractBaseUser(Model):
    password = CharField(max_length=128)
    last_login = DateTimeField(null=True)
    class Meta: abstract = True
class PermissionsMixin(Model):
    is_superuser = BooleanField()
    groups = ManyToManyField("auth.Group")
    user_permissions = ManyToManyField("auth.Permission")
    class Meta: abstract = True
class AbstractUser(AbstractBaseUser, PermissionsMixin):
    username = CharField(max_length=150, unique=True)
    first_name = CharField(max_length=150)
    last_name = CharField(max_length=150)
    email = EmailField()
    is_staff = BooleanField()
    is_active = BooleanField()
    date_joined = DateTimeField()
    class Meta: abstract = True
)";

ORMSchemaParserError refusal(const PythonClass &source, const QString &reason)
{
    return ORMSchemaParserError::parseError(source.module->code.path() + ", class " + source.name + ": " + reason);
}

DjangoTarget targetOf(const DjangoModel &model)
{
    const DjangoModel &concrete = model.concrete();
    return concrete.kind == Kind::proxy ? DjangoTarget { model.name }
                                        : DjangoTarget { model.name, concrete.tableName, &concrete };
}

/// Forms, serializers and database functions have fields too.
bool betraysModel(const DjangoField &field, SourceTokens written, DatabaseType dialect)
{
    const bool isFromModels = written[0].is(u"models") || written.size() == 2;
    return field.isRelation()
        || (isFromModels && !field.hasOwnClass && field.name != u"output_field"
            && knownSQLType(field.className, "Django", dialect));
}

bool isApp(const QString &folder) { return QFile::exists(folder + "/apps.py") || QDir(folder).exists("migrations"); }

/// Empty for a file that is not among an app's models.
QString appFolder(const QString &path)
{
    const QString folder = path.first(path.lastIndexOf('/'));
    const QString above = path.first(std::max<qsizetype>(path.lastIndexOf(u"/models/"), 0));
    if (!path.endsWith(u"/models.py") || above.isEmpty())
        return path.endsWith(u"/models.py") ? folder : above;
    // A package "models" may hold a "models.py" too.
    return !isApp(folder) && (isApp(above) || QFile::exists(above + "/__init__.py")) ? above : folder;
}

/// "shop" for "apps.shop" and "shop.apps.ShopConfig". Every string counts, since the list of apps is often pieced together.
void addPackageNames(SourceTokens tokens, QSet<QString> &names)
{
    for (const QString &text : stringsIn(tokens)) {
        const QStringList words = text.split('.');
        const QString above = words.value(words.size() - 2);
        names << words.last();
        if (words.last().endsWith(u"Config") || (above == u"apps" && !words.last().isLower()))
            names << above << words.value(words.size() - 3);
    }
}

/// Adds the key that Django makes where none is declared: a link to the parent's row, else "id".
void addImplicitKey(DjangoModel &model)
{
    const bool hasKey = model.field("pk") || std::ranges::any_of(model.fields, &DjangoField::isPrimaryKey);
    const auto link = std::ranges::find_if(
        model.fields, [](const DjangoField &field) { return field.arguments.is(u"parent_link", u"True"); });
    if (link != model.fields.end()) {
        link->isImplicitKey = !hasKey;
    } else if (model.parent) {
        const DjangoModel &parent = model.parent->concrete();
        model.fields.prepend({ .name = parent.name + "_ptr",
                               .className = "OneToOneField",
                               .parent = &parent,
                               .isImplicitKey = !hasKey });
    } else if (!hasKey && !model.hasUnknownBase) {
        model.fields.prepend({ .name = "id", .className = "BigAutoField", .isImplicitKey = true });
    }
}

}

DjangoModels::DjangoModels(const QString &root, DatabaseType dialect, std::stop_token stop)
    : m_python(root, std::move(stop)),
      m_dialect(dialect),
      m_builtInBases(SourceCode(builtInBases, SourceLanguage::python, {}))
{
    findApps();
    QList<const PythonModule *> modules;
    for (const QString &path : std::as_const(m_modelFiles))
        modules << m_python.module(path);
    // Whoever imports one model of a file makes Django know them all.
    for (qsizetype next = 0; next < modules.size(); ++next) {
        for (const PythonClass *source : m_python.classesIn(*modules[next])) {
            if (model(source) && !modules.contains(source->module))
                modules << source->module;
        }
    }
    for (const QString &path : m_python.paths()) {
        if (path.endsWith(u"/translation.py"))
            modules << m_python.module(path);
    }
    for (const PythonModule *module : std::as_const(modules))
        findRegistrations(*module);
}

void DjangoModels::findRegistrations(const PythonModule &module)
{
    static const QStringList packages { "modeltranslation", "simple_history" };
    for (const SourceTokens line : splitLines(module.code.tokens())) {
        const auto call = PythonCall::read(line[0].is(u"@") ? line.subspan(1) : line);
        if (!call || !packages.contains(m_python.lookUp(module, call->callee).package))
            continue;
        for (const SourceTokens name : listItems(call->arguments.at(0))) {
            if (const DjangoModel *found = model(m_python.lookUp(module, dottedName(name)).definedClass))
                m_doubtfulTables << found->tableName << historyTable(*found);
        }
    }
}

QList<const PythonModule *> DjangoModels::settingsModules()
{
    QList<const PythonModule *> modules;
    for (const QString &path : m_python.paths()) {
        if (path.endsWith(u"/settings.py") || QFileInfo(path).path().endsWith(u"/settings"))
            modules << m_python.module(path);
    }
    return modules;
}

void DjangoModels::findApps()
{
    QSet<QString> named;
    for (const PythonModule *settings : settingsModules()) {
        addPackageNames(settings->code.tokens(), named);
        m_mayLackApps |= settings->constants.contains("INSTALLED_APPS");
        m_hasSeveralDatabases |= hasRouterByModel(m_python, *settings);
    }
    const auto isNamed = [&named](const QString &folder) { return named.contains(QFileInfo(folder).fileName()); };
    // Django counts a package that is no app to the one around it.
    const auto appAround = [&](const QString &path) {
        const QString folder = appFolder(path);
        for (QString above = folder; above.size() > m_python.root().size() && !isApp(folder);
             above.truncate(above.lastIndexOf('/'))) {
            if (isApp(above) && isNamed(above))
                return above;
        }
        return folder;
    };

    QStringList paths = m_python.paths();
    paths.removeIf([this](const QString &path) { return appFolder(path).size() < m_python.root().size(); });
    // Settings that name none of the apps find them in a way of their own.
    const bool areAppsNamed = std::ranges::any_of(paths, [&](const QString &path) { return isNamed(appFolder(path)); });
    m_mayLackApps &= !areAppsNamed;
    for (const QString &path : std::as_const(paths)) {
        const QString folder = appAround(path);
        if (areAppsNamed && !isNamed(folder)) {
            if (!path.contains(u"/tests/"))
                m_uninstalledFiles << path;
            continue;
        }
        m_modelFiles << path;
        QString &label = m_appLabels[folder] = QFileInfo(folder).fileName();
        const PythonModule *configuration = m_python.module(folder + "/apps.py");
        if (!configuration)
            continue;
        for (const PythonClass &each : configuration->classes) {
            for (const auto &[name, value] : each.assignments) {
                if (name == u"label")
                    label = stringValue(m_python.valueOf(*configuration, value)).value_or(label);
            }
        }
    }
}

QString DjangoModels::appOf(QString path) const
{
    while (path.contains('/') && !m_appLabels.contains(path))
        path.truncate(path.lastIndexOf('/'));
    return path;
}

bool DjangoModels::mayBeUnloaded(const QString &path)
{
    const QString app = appOf(path);
    if (path == app + "/models.py" || path == app + "/models/__init__.py")
        return false;
    return !m_python.isNamedElsewhere(path);
}

const DjangoModel *DjangoModels::model(const PythonClass *source)
{
    if (!source)
        return nullptr;
    const auto [place, isNew] = m_models.try_emplace(source);
    std::optional<DjangoModel> &read = place->second;
    if (isNew) {
        if (++m_openClasses > deepestInheritance
            || ((read = readModel(*source)) && read->inheritanceDepth > deepestInheritance))
            throw refusal(*source, "its bases are nested too deeply");
        --m_openClasses;
        if (read && read->kind != Kind::abstract && !read->appLabel.isEmpty()) {
            m_all << &*read;
            m_byName.insert(read->name, &*read);
        }
    }
    return read ? &*read : nullptr;
}

std::optional<DjangoModel> DjangoModels::readModel(const PythonClass &source)
{
    DjangoModel read { .name = source.name.toLower(), .hasUnknownPart = source.hasConditionalPart };
    bool isModel = false;
    QSet<QString> hidden;
    for (qsizetype index = 0; index < source.bases.size(); ++index) {
        isModel |= inherit(read, source, source.bases[index], hidden);
        hidden += attributesAround(source, index);
    }
    if (!isModel && !read.hasUnknownBase)
        return std::nullopt;
    read.isUser |= source.module == &m_builtInBases && source.name == u"AbstractBaseUser";

    for (const auto &[name, value] : source.assignments) {
        read.fields.removeIf([&](const DjangoField &inherited) { return inherited.name == name; });
        if (const auto field = readField(read, *source.module, name, value)) {
            read.fields << *field;
            isModel |= betraysModel(*field, value, m_dialect);
        } else if (const auto call = PythonCall::read(value)) {
            for (const PythonMeaning &root : rootsOf(m_python.lookUp(*source.module, call->callee))) {
                read.hasHistory |= root.name == u"HistoricalRecords";
                read.hasTranslations |= root.name == u"TranslatedFields";
            }
        }
    }

    read.options.remove("abstract");
    if (const PythonClass *meta = source.innerClass("Meta"))
        read.options = readOptions(*meta);
    const auto says
        = [&read](const char *option, QStringView word) { return sourceText(read.options.value(option)) == word; };
    read.kind = says("abstract", u"True") ? Kind::abstract
        : says("proxy", u"True")          ? Kind::proxy
        : says("managed", u"False")       ? Kind::unmanaged
                                          : Kind::table;
    read.appLabel
        = stringValue(read.options.value("app_label")).value_or(m_appLabels.value(appOf(source.module->code.path())));
    read.tableName = shortened(read.appLabel + '_' + read.name);
    if (read.options.contains("db_table") && read.kind != Kind::abstract) {
        const QString name = stringValue(read.options.value("db_table")).value_or("");
        read.tableName = name.section(R"(".")", -1).remove('"');
    }
    if (source.hasDecorator)
        m_decoratedPrefixes << read.appLabel + '_' + read.name + '_';
    if (!isModel && read.kind != Kind::abstract && read.kind != Kind::proxy) {
        m_doubtfulTables << read.tableName;
        return std::nullopt;
    }
    if (read.kind == Kind::table || read.kind == Kind::unmanaged)
        addImplicitKey(read);
    const bool dependsOnSettings = read.options.contains("swappable") || read.options.contains("required_db_vendor");
    read.mayBeUnloaded = read.kind == Kind::table && (dependsOnSettings || mayBeUnloaded(source.module->code.path()));
    if (read.kind == Kind::table && (read.hasHistory || read.hasUnknownBase))
        m_doubtfulTables << historyTable(read);
    if (read.kind == Kind::table && (read.hasTranslations || read.hasUnknownBase))
        m_doubtfulTables << read.tableName + "_translation";
    return read;
}

QList<const PythonClass *> DjangoModels::ancestry(const PythonClass &source, SourceTokens baseName)
{
    QList<const PythonClass *> classes { m_python.lookUp(*source.module, dottedName(baseName)).definedClass };
    for (qsizetype next = 0; next < classes.size() && next < deepestInheritance; ++next) {
        for (const SourceTokens name : classes[next] ? classes[next]->bases : QList<SourceTokens>())
            classes << m_python.lookUp(*classes[next]->module, dottedName(name)).definedClass;
    }
    classes.removeAll(nullptr);
    return classes;
}

QSet<QString> DjangoModels::attributesAround(const PythonClass &source, qsizetype index)
{
    QList<const PythonClass *> classes = ancestry(source, source.bases[index]);
    if (!classes.isEmpty() && model(classes.first()))
        classes.removeFirst();
    for (const SourceTokens later : source.bases.mid(index + 1)) {
        for (const PythonClass *shared : ancestry(source, later))
            classes.removeAll(shared);
    }
    QSet<QString> names;
    for (const PythonClass *each : std::as_const(classes)) {
        for (const auto &[name, value] : each->assignments)
            names << name;
    }
    return names;
}

bool DjangoModels::inherit(DjangoModel &child, const PythonClass &source, SourceTokens baseName,
                           const QSet<QString> &hidden)
{
    static const QStringList plainBases { "object", "ABC", "Generic", "Protocol", "QuerySet", "Manager" };
    if (baseName.size() > 1 && baseName.back().isGroup('['))
        baseName = baseName.first(baseName.size() - 1);
    const PythonMeaning meaning = m_python.lookUp(*source.module, dottedName(baseName));
    const bool isOwn = meaning.definedClass && meaning.definedClass != &source;
    const PythonClass *baseClass = isOwn ? meaning.definedClass : m_builtInBases.classesByName.value(meaning.name);
    if (!baseClass) {
        child.hasUnknownBase |= meaning.name != u"Model" && !plainBases.contains(meaning.name);
        return meaning.name == u"Model";
    }

    const DjangoModel *base = model(baseClass);
    if (!base) {
        child.hasUnknownBase |= !baseClass->bases.isEmpty();
        return false;
    }
    child.inheritanceDepth = std::max(child.inheritanceDepth, base->inheritanceDepth + 1);
    if (base->kind != Kind::abstract) {
        if (child.parent && &child.parent->concrete() != &base->concrete())
            child.fields.append({ .name = base->name + "_ptr", .className = "OneToOneField", .parent = base });
        else
            child.parent = base;
        return true;
    }
    for (const DjangoField &field : base->fields) {
        if (!child.field(field.name) && !hidden.contains(field.name))
            child.fields << field;
    }
    if (child.options.isEmpty())
        child.options = base->options;
    if (!child.parent)
        child.parent = base->parent;
    child.hasUnknownBase |= base->hasUnknownBase;
    child.hasUnknownPart |= base->hasUnknownPart;
    child.isUser |= base->isUser;
    child.hasHistory |= base->hasHistory;
    return true;
}

QList<PythonMeaning> DjangoModels::rootsOf(const PythonMeaning &meaning)
{
    QList<PythonMeaning> classes { meaning };
    QSet<const PythonClass *> followed;
    for (qsizetype next = 0; next < classes.size(); ++next) {
        const PythonClass *own = classes[next].definedClass;
        if (!own || followed.contains(own))
            continue;
        followed << own;
        for (const SourceTokens base : own->bases)
            classes << m_python.lookUp(*own->module, dottedName(base));
    }
    classes.removeIf([](const PythonMeaning &each) { return each.definedClass || each.name == u"object"; });
    return classes;
}

QString DjangoModels::fieldClassName(const PythonMeaning &meaning)
{
    static const QStringList withoutColumn { "GenericForeignKey", "GenericRelation", "ForeignObject" };
    QString found;
    for (const PythonMeaning &root : rootsOf(meaning)) {
        if (withoutColumn.contains(root.name))
            return {};
        const DjangoField field { .className = root.name };
        const bool isDjangos = root.value.empty() && (root.package.isEmpty() || root.package == u"django");
        const bool isColumn = isDjangos && root.name.endsWith(u"Field") && root.name != u"Field";
        if (isColumn || field.isRelation() || field.isManyToMany() || root.name == u"CompositePrimaryKey")
            return root.name;
        if (root.name.endsWith(u"Field") || meaning.name.endsWith(u"Field"))
            found = "Field";
    }
    return found;
}

void DjangoModels::addOwnArguments(DjangoField &field, const PythonClass *fieldClass)
{
    static const QStringList understood { "null", "unique", "db_index", "primary_key" };
    for (int depth = 0; fieldClass && depth < deepestInheritance; ++depth) {
        for (const auto &[name, value] : fieldClass->addedArguments) {
            if (understood.contains(name) && !field.arguments.has(name))
                field.arguments.named.append({ name, value });
        }
        fieldClass = fieldClass->bases.isEmpty()
            ? nullptr
            : m_python.lookUp(*fieldClass->module, dottedName(fieldClass->bases.last())).definedClass;
    }
}

std::optional<DjangoField> DjangoModels::readField(DjangoModel &model, const PythonModule &module, const QString &name,
                                                   SourceTokens value)
{
    const auto call = PythonCall::read(value);
    if (!call)
        return std::nullopt;
    const PythonMeaning fieldClass = m_python.lookUp(module, call->callee);
    DjangoField field { name, fieldClassName(fieldClass), call->arguments, &module };
    if (field.className.isEmpty())
        return std::nullopt;
    field.hasOwnClass = fieldClass.definedClass;

    // A key surely is a column, whatever its class.
    bool hasComputedPart = field.className == u"Field" && !field.isPrimaryKey();
    for (const SourceTokens argument : call->arguments.positional) {
        if (!startsWith(argument, { u"*", u"*" }))
            continue;
        const SourceTokens shared = m_python.valueOf(module, argument.subspan(2));
        if (const auto dictionary = PythonCall::read(shared); dictionary && dictionary->callee[0] == u"dict")
            field.arguments.named << dictionary->arguments.named;
        else if (startsWith(shared, { u"{" }))
            field.arguments.named << SourceArguments(shared[0].children, u":").named;
        else
            hasComputedPart = true;
    }
    if (hasComputedPart) {
        model.hasUnknownPart = true;
        return std::nullopt;
    }
    addOwnArguments(field, fieldClass.definedClass);
    for (auto &[option, tokens] : field.arguments.named) {
        if (option == u"null" || option == u"unique" || option == u"db_index" || option == u"db_column"
            || option == u"db_table")
            tokens = m_python.valueOf(module, tokens);
    }
    return field;
}

QHash<QString, SourceTokens> DjangoModels::readOptions(const PythonClass &meta, int depth)
{
    QHash<QString, SourceTokens> options;
    for (const SourceTokens baseName : meta.bases) {
        const PythonClass *base = m_python.lookUp(*meta.module, dottedName(baseName)).definedClass;
        if (base && options.isEmpty() && depth < deepestInheritance)
            options = readOptions(*base, depth + 1);
    }
    options.remove("abstract");
    for (const auto &[name, value] : meta.assignments)
        options.insert(name, m_python.valueOf(*meta.module, value));
    return options;
}

DjangoTarget DjangoModels::target(const DjangoModel &owner, const DjangoField &field)
{
    if (field.parent)
        return targetOf(*field.parent);
    const SourceTokens written = field.arguments.at(0, u"to");
    const PythonMeaning meaning = m_python.lookUp(*field.module, dottedName(written));
    const SourceTokens value = meaning.value.empty() ? written : meaning.value;
    if (const auto text = stringValue(value)) {
        if (text == u"self")
            return targetOf(owner);
        if (text->contains('.'))
            return targetNamed(text->section('.', 0, 0), text->section('.', 1).toLower());
        const DjangoTarget inOwnApp = targetNamed(owner.appLabel, text->toLower());
        const DjangoModel *elsewhere = m_byName.value(inOwnApp.modelName);
        return inOwnApp.model ? inOwnApp : elsewhere ? targetOf(*elsewhere) : DjangoTarget { inOwnApp.modelName };
    }
    if (meaning.name == u"AUTH_USER_MODEL" || sourceText(value).contains(u"AUTH_USER_MODEL")
        || sourceText(value).contains(u"get_user_model"))
        return userTarget();
    const DjangoModel *own = model(meaning.definedClass);
    return own ? targetOf(*own) : DjangoTarget { meaning.name.toLower() };
}

DjangoTarget DjangoModels::targetNamed(const QString &label, const QString &name) const
{
    for (const DjangoModel *each : m_byName.values(name)) {
        if (each->appLabel == label)
            return targetOf(*each);
    }
    static const QHash<QString, QString> djangosOwn {
        { "admin_logentry", "django_admin_log" },    { "contenttypes_contenttype", "django_content_type" },
        { "flatpages_flatpage", "django_flatpage" }, { "redirects_redirect", "django_redirect" },
        { "sessions_session", "django_session" },    { "sites_site", "django_site" },
    };
    const QString table = label + '_' + name;
    return { name, djangosOwn.value(table, table) };
}

DjangoTarget DjangoModels::userTarget()
{
    if (m_user)
        return *m_user;
    const auto own = std::ranges::find_if(m_all, &DjangoModel::isUser);
    m_user = own != m_all.end() ? targetOf(**own) : targetNamed("auth", "user");
    // Only the settings tell of a user class whose base comes from an installed package.
    for (const PythonModule *settings : settingsModules()) {
        if (const auto name = stringValue(settings->constants.value("AUTH_USER_MODEL")))
            m_user = targetNamed(name->section('.', 0, 0), name->section('.', 1).toLower());
    }
    return *m_user;
}

QString DjangoModels::historyTable(const DjangoModel &model) const
{
    return shortened(model.appLabel + "_historical" + model.name);
}

QString DjangoModels::shortened(const QString &name) const
{
    constexpr qsizetype digestLength = 4;
    const qsizetype longest = m_dialect == DatabaseType::postgresql ? 63 : 64;
    if (m_dialect == DatabaseType::sqlite || name.size() <= longest)
        return name;
    const QByteArray digest = QCryptographicHash::hash(name.toUtf8(), QCryptographicHash::Md5).toHex();
    return name.first(longest - digestLength) + digest.first(digestLength);
}
