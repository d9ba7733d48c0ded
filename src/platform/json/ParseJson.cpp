#include "platform/json/Json.h"

#include <span>
#include <unordered_map>

namespace {

/// The library's own builders can take quadratic time: they search an object for each new key, copy its values
/// whenever it grows and, when asked to watch the depth, walk through a list after each object in it.
class TreeBuilder final : public nlohmann::json_sax<Json> {
public:
    Json takeRoot() { return std::move(m_values.back()); }

    bool null() override { return add(nullptr); }
    bool boolean(bool value) override { return add(value); }
    bool number_integer(number_integer_t value) override { return add(value); }
    bool number_unsigned(number_unsigned_t value) override { return add(value); }
    bool number_float(number_float_t value, const string_t &) override { return add(value); }
    bool string(string_t &value) override { return add(std::move(value)); }
    bool binary(binary_t &value) override { return add(std::move(value)); }

    bool start_array(size_t) override { return open(); }
    bool start_object(size_t) override { return open(); }

    bool end_array() override
    {
        const size_t first = close().firstValue;
        const auto begin = m_values.begin() + ptrdiff_t(first);
        Json::array_t values(std::make_move_iterator(begin), std::make_move_iterator(m_values.end()));
        m_values.resize(first);
        return add(std::move(values));
    }

    bool end_object() override
    {
        const auto [firstKey, firstValue] = close();
        const std::span keys(m_keys.begin() + ptrdiff_t(firstKey), m_keys.end());
        Json::object_t object = objectOf(keys, m_values.data() + firstValue);
        m_keys.resize(firstKey);
        m_values.resize(firstValue);
        return add(std::move(object));
    }

    bool key(string_t &name) override
    {
        m_keys.push_back(std::move(name));
        return true;
    }

    bool parse_error(size_t position, const std::string &, const Json::exception &error) override
    {
        if (dynamic_cast<const Json::out_of_range *>(&error))
            throw JsonError("A number in the JSON is out of range");
        throw JsonError(QString("Invalid JSON at byte %1").arg(position));
    }

private:
    /// Where the keys and values of a container begin; those of the innermost are the last.
    struct Container {
        size_t firstKey;
        size_t firstValue;
    };

    bool open()
    {
        constexpr size_t deepestNesting = 512;
        if (m_open.size() > deepestNesting)
            throw JsonError("The JSON is nested too deeply");
        m_open.push_back({ m_keys.size(), m_values.size() });
        return true;
    }

    Container close()
    {
        const Container innermost = m_open.back();
        m_open.pop_back();
        return innermost;
    }

    bool add(Json value)
    {
        m_values.push_back(std::move(value));
        return true;
    }

    /// Of several values under one key the last counts, at the place of the first.
    static Json::object_t objectOf(std::span<const std::string> keys, Json *values)
    {
        constexpr size_t mostToSearch = 16;
        Json::object_t object;
        object.reserve(keys.size());
        std::unordered_map<std::string_view, size_t> places;
        for (const std::string &key : keys) {
            const size_t place = keys.size() > mostToSearch ? places.try_emplace(key, object.size()).first->second
                                                            : size_t(object.find(key) - object.begin());
            if (place < object.size())
                object.begin()[ptrdiff_t(place)].second = std::move(*values++);
            else
                object.emplace_back(key, std::move(*values++));
        }
        return object;
    }

    std::vector<Container> m_open;
    std::vector<std::string> m_keys;
    std::vector<Json> m_values;
};

}

Json parseJson(QByteArrayView text)
{
    TreeBuilder builder;
    Json::sax_parse(text.begin(), text.end(), &builder);
    return builder.takeRoot();
}
