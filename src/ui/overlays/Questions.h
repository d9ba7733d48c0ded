#pragma once

#include "platform/Asker.h"
#include "platform/waiting/StillSo.h"

#include <QCoroTask>
#include <QPointer>
#include <QUuid>
#include <QVariant>
#include <QWidget>

/// Asked before something is given up. Its words say what, as it stands now.
struct Question {
    QString title;
    QString explanation;
    QString action;
    /// What the words leave open, like the text that would go. The question stays when that changes, but what the user has
    /// agreed to is only what it was then.
    QVariant state {};
    /// Tells apart two with the same words.
    QUuid place {};
    /// What is at stake, which comes into sight with the question. Without it, that is the view that asks.
    QPointer<QWidget> view {};
    /// If it is not the user.
    Asker asker {};
    /// For other answers than `action` and "Cancel". It may also settle the matter without a word.
    std::function<QCoro::Task<bool>(StillSo)> ask {};

    bool readsLike(const Question &other) const;
};

/// Asks what `questions` gives, one after the other, until the user has agreed to all or says no to one.
///
/// They may work on under each, also in what they have agreed to give up. So the questions are looked at again all the
/// time: one that is gone or reads otherwise now is taken back, and a new one is asked. What nobody has answered is never a
/// yes: when the last question has gone by itself, nothing happens, and a note in the corner of the view says so, like
/// "The tab was not closed". `isWanted` is for a request that can be overtaken.
QCoro::Task<bool> agreeToAll(QWidget *view, StillSo isWanted, std::function<QList<Question>()> questions,
                             QString undone);
