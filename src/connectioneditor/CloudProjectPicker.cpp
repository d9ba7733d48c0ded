#include "connectioneditor/CloudProjectPicker.h"

#include "cloud/views/CloudAppearance.h"
#include "model/NotificationNames.h"
#include "ui/FocusOrder.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/controls/Card.h"

#include <QPushButton>

using namespace DesignTokens;

namespace {

QHBoxLayout *makeRow(QWidget *parent, const QString &symbolName, DynamicColor tint, int symbolSize,
                     const QString &title, const QFont &font)
{
    QHBoxLayout *mark = flushRow();
    const int margin = (Metric::icon - symbolSize) / 2;
    mark->setContentsMargins(margin, 0, margin, 0);
    mark->addWidget(new SymbolView(symbolName, tint, symbolSize));
    auto *row = new QHBoxLayout(parent);
    row->setContentsMargins(Metric::gap, 0, Metric::gap, 0);
    row->setSpacing(Metric::gap);
    row->addStrut(Metric::controlHeight);
    row->addLayout(mark);
    row->addWidget(new ElidedLabel(title, font), 1);
    return row;
}

QHBoxLayout *makeProviderRow(CloudProvider provider, const QString &title)
{
    return makeRow(nullptr, providerSymbol(provider), providerColor(provider), Metric::icon, title, Font::bodyMedium());
}

QVBoxLayout *layOutCard(Card *card)
{
    QVBoxLayout *rows = flushColumn(card);
    rows->setContentsMargins(4, Metric::gap, 4, Metric::gap);
    return rows;
}

QWidget *makeProviderCard(CloudProvider provider, QWidget *accessory)
{
    auto *card = new Card;
    QHBoxLayout *row = makeProviderRow(provider, providerName(provider));
    row->addWidget(accessory);
    layOutCard(card)->addLayout(row);
    return card;
}

}

CloudProjectPicker::CloudProjectPicker(CloudAccountStore &store, QWidget *parent)
    : QWidget(parent),
      m_store(store),
      m_column(flushColumn(this))
{
    auto *link = new QPushButton("Connect Supabase");
    link->setAutoDefault(false);
    connect(link, &QPushButton::clicked, this, [this] {
        notifications().post(brindleStartCloudLink,
                             { rawValue(CloudProvider::supabase), !m_store.accounts().isEmpty() });
    });
    m_column->setSpacing(12);
    m_column->addWidget(makeProviderCard(CloudProvider::supabase, link));
    m_column->addWidget(
        makeProviderCard(CloudProvider::neon, new Label("Coming soon", Font::caption(), Color::tertiaryLabel)));
    m_column->addStretch();

    for (const CloudAccount &account : QList(store.accounts()))
        store.refreshIfUnknown(account.id);
    connect(&store, &CloudAccountStore::changed, this, &CloudProjectPicker::showAccounts);
    showAccounts();
}

void CloudProjectPicker::showAccounts()
{
    const QWidget *focus = window()->focusWidget();
    const QString focusedProject = focus ? focus->objectName() : QString();
    handOverKeyboard(m_accounts, [&] {
        makeAccounts();
        return m_accounts->findChild<QWidget *>(focusedProject);
    });
}

void CloudProjectPicker::makeAccounts()
{
    if (m_accounts) {
        m_accounts->hide();
        m_accounts->deleteLater(); // it may be a project's own click that has changed the store
    }
    m_accounts = new QWidget;
    QVBoxLayout *column = flushColumn(m_accounts);
    column->setSpacing(12);
    column->addWidget(new Label(m_store.accounts().isEmpty() ? "Sign in to your provider to choose among its projects."
                                                             : "Choose a project to save it as a connection.",
                                Font::body(), Color::secondaryLabel));
    for (const CloudAccount &account : m_store.accounts())
        column->addWidget(makeAccountCard(account));
    m_column->insertWidget(0, m_accounts);
    m_accounts->show();
}

QWidget *CloudProjectPicker::makeAccountCard(const CloudAccount &account)
{
    const CloudAccountSummary summary = accountSummary(m_store, account);
    QHBoxLayout *heading = makeProviderRow(account.provider, account.userEmail);
    heading->addWidget(new Label(summary.text, Font::caption(), summary.color));

    auto *card = new Card;
    QVBoxLayout *rows = layOutCard(card);
    rows->addLayout(heading);
    if (const QString failure = m_store.refreshFailure(account.id); !failure.isEmpty()) {
        auto *reason = new Label(errorExcerpt(failure), Font::caption(), Color::secondaryLabel);
        reason->setWordWrap(true);
        reason->setContentsMargins(Metric::icon + 2 * Metric::gap, 0, Metric::gap, 4);
        rows->addWidget(reason);
    }
    for (const CloudProject &project : m_store.projects(account.id).value_or(QList<CloudProject>()))
        rows->addWidget(makeProjectButton(project));
    return card;
}

QWidget *CloudProjectPicker::makeProjectButton(const CloudProject &project)
{
    auto *button = new QPushButton;
    button->setObjectName(project.id);
    button->setAccessibleName(project.qualifiedName());
    button->setFlat(true);
    button->setAutoDefault(false);
    QHBoxLayout *row = makeRow(button, "circle.fill", supabaseBrandColor, 8, project.qualifiedName(), Font::body());
    row->addWidget(new Label(project.region.value_or(QString()), Font::monoCaption(), Color::tertiaryLabel));
    row->addWidget(new SymbolView("chevron.right", Color::tertiaryLabel, 12));
    connect(button, &QPushButton::clicked, this, [this, project] { emit projectChosen(project); });
    return button;
}
