#pragma once

#include <unistd.h>
#include <utility>

/// Owns one descriptor, or none.
class FileDescriptor {
public:
    explicit FileDescriptor(int descriptor = -1) : m_descriptor(descriptor) { }
    FileDescriptor(FileDescriptor &&other) noexcept : m_descriptor(std::exchange(other.m_descriptor, -1)) { }
    FileDescriptor &operator=(FileDescriptor other) noexcept
    {
        std::swap(m_descriptor, other.m_descriptor);
        return *this;
    }
    ~FileDescriptor() { close(); }

    /// -1 when there is none, which poll() passes over.
    int get() const { return m_descriptor; }
    explicit operator bool() const { return m_descriptor >= 0; }

    void close()
    {
        if (*this)
            ::close(std::exchange(m_descriptor, -1));
    }

private:
    int m_descriptor;
};
