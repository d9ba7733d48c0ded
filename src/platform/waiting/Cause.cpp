#include "platform/waiting/Cause.h"

#include <utility>

static std::shared_ptr<int> latestInput = std::make_shared<int>(0);
static int inputCount = 0;
static const Cause *resumed = nullptr;

Cause Cause::current() { return resumed ? *resumed : Cause(latestInput); }

bool Cause::isLate() { return resumed; }

void Cause::noteInput() { latestInput = std::make_shared<int>(++inputCount); }

bool Cause::isLatest() const { return *m_input == inputCount; }

void Cause::renew() const { *m_input = inputCount; }

Cause::Resumption::Resumption(const Cause &cause) : m_outer(std::exchange(resumed, &cause)) { }

Cause::Resumption::~Resumption() { resumed = m_outer; }
