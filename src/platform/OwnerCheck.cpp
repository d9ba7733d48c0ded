#include "platform/OwnerCheck.h"

#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "platform/waiting/SerialQueue.h"

#include <QDeadlineTimer>
#include <pwd.h>
#include <security/pam_appl.h>
#include <unistd.h>

namespace {

OwnerPrompt ownerPrompt;
QDeadlineTimer successExpiry;

int answerWithPassword(int count, const pam_message **messages, pam_response **responses, void *password)
{
    // PAM frees these.
    *responses = static_cast<pam_response *>(calloc(count, sizeof(pam_response)));
    if (!*responses)
        return PAM_BUF_ERR;
    for (int index = 0; index < count; ++index) {
        if (messages[index]->msg_style == PAM_PROMPT_ECHO_OFF)
            (*responses)[index].resp = strdup(static_cast<const char *>(password));
    }
    return PAM_SUCCESS;
}

int authenticateWithPAM(QByteArray password, const QByteArray &rulesFolder)
{
    passwd record;
    passwd *account = nullptr;
    char texts[16384];
    if (getpwuid_r(getuid(), &record, texts, sizeof texts, &account) != 0 || !account)
        return PAM_USER_UNKNOWN;
    const pam_conv conversation { answerWithPassword, password.data() };
    pam_handle_t *handle = nullptr;
    int status = pam_start_confdir("brindle", account->pw_name, &conversation,
                                   rulesFolder.isEmpty() ? nullptr : rulesFolder.constData(), &handle);
    if (status != PAM_SUCCESS)
        return status;
    status = pam_authenticate(handle, PAM_DISALLOW_NULL_AUTHTOK);
    pam_end(handle, status);
    return status;
}

}

void setOwnerPrompt(OwnerPrompt prompt)
{
    ownerPrompt = std::move(prompt);
    successExpiry = {};
}

QCoro::Task<bool> authenticateDeviceOwner(QString reason, Asker asker)
{
    if (!asker && !successExpiry.hasExpired())
        co_return true;
    if (!ownerPrompt || !co_await asTask(ownerPrompt(reason, asker)))
        co_return false;
    if (!asker)
        successExpiry.setRemainingTime(std::chrono::seconds(10));
    co_return true;
}

QFuture<PasswordVerdict> checkAccountPassword(QString password, QString rulesFolder)
{
    return runInBackground([=] {
        const int status = authenticateWithPAM(password.toUtf8(), rulesFolder.toUtf8());
        if (status == PAM_SUCCESS)
            return PasswordVerdict::right;
        if (status == PAM_AUTH_ERR || status == PAM_MAXTRIES)
            return PasswordVerdict::wrong;
        logError("OwnerCheck", pam_strerror(nullptr, status));
        return PasswordVerdict::cannotBeChecked;
    });
}
