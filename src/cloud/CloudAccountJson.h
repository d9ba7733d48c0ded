#pragma once

#include "cloud/CloudAccount.h"
#include "platform/json/Json.h"

void to_json(Json &json, const CloudAccount &account);
void from_json(const Json &json, CloudAccount &account);
