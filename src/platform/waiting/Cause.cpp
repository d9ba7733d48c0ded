#include "platform/waiting/Cause.h"

#include <utility>

std::shared_ptr<Cause::Input> Cause::latestInput = std::make_shared<Input>();
static int inputCount = 0;
static const Cause *resumed = nullptr;

Cause Cause::current() { return Cause(resumed ? resumed->m_input : latestInput); }

bool Cause::isLate() { return resumed && !resumed->isAnswered(); }

void Cause::noteInput() { latestInput = std::make_shared<Input>(++inputCount); }

bool Cause::isLatest() const { return m_input->number == inputCount; }

void Cause::renew() const
{
    m_input->number = inputCount;
    ++m_input->answers;
}

Cause::Resumption::Resumption(const Cause &cause) : m_outer(std::exchange(resumed, &cause)) { }

Cause::Resumption::~Resumption() { resumed = m_outer; }
