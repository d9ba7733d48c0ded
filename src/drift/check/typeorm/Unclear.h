#pragma once

#include "platform/Error.h"

namespace typeorm {

/// Code that is not understood, so that its table is known only in part. The message goes on from "because of ".
class Unclear final : public Error {
public:
    Unclear(const QString &feature, const QString &fileName) : Error(feature + " in " + fileName) { }
};

}
