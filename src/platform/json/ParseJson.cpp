#include "platform/json/Json.h"

#include <unordered_map>

namespace {

/// The library's own builders can take quadratic time: they search an object for each new key, copy its values
/// whenever it grows and, when asked to watch the depth, walk through a list after each object in it.
class TreeBuilder final : public nlohmann::json_sax<Json> {
public:
    Json takeRoot() { return std::move(m_root); }

    bool null() override { return add(nullptr); }
    bool boolean(bool value) override { return add(value); }
    bool number_integer(number_integer_t value) override { return add(value); }
    bool number_unsigned(number_unsigned_t value) override { return add(value); }
    bool number_float(number_float_t value, const string_t &) override { return add(value); }
    bool string(string_t &value) override { return add(std::move(value)); }
    bool binary(binary_t &value) override { return add(std::move(value)); }

    bool start_array(size_t) override { return open(); }
    bool end_array() override { return add(takeInnermost().values); }
    bool start_object(size_t) override { return open(); }
    bool end_object() override { return add(objectOf(takeInnermost())); }

    bool key(string_t &name) override
    {
        m_open.back().keys.push_back(std::move(name));
        return true;
    }

    bool parse_error(size_t position, const std::string &, const Json::exception &error) override
    {
        if (dynamic_cast<const Json::out_of_range *>(&error))
            throw JsonError("A number in the JSON is out of range");
        throw JsonError(QString("Invalid JSON at byte %1").arg(position));
    }

private:
    struct Container {
        /// Only of an object, one for each value.
        std::vector<std::string> keys;
        Json::array_t values;
    };

    bool open()
    {
        constexpr size_t deepestNesting = 512;
        if (m_open.size() > deepestNesting)
            throw JsonError("The JSON is nested too deeply");
        m_open.emplace_back();
        return true;
    }

    bool add(Json value)
    {
        if (m_open.empty())
            m_root = std::move(value);
        else
            m_open.back().values.push_back(std::move(value));
        return true;
    }

    Container takeInnermost()
    {
        Container innermost = std::move(m_open.back());
        m_open.pop_back();
        return innermost;
    }

    static Json objectOf(Container members)
    {
        Json::object_t object;
        object.reserve(members.keys.size());
        std::unordered_map<std::string_view, size_t> places;
        for (size_t index = 0; index < members.keys.size(); ++index) {
            const std::string &key = members.keys[index];
            Json &value = members.values[index];
            // Of several values under one key the last counts, at the place of the first.
            const size_t place = places.try_emplace(key, object.size()).first->second;
            if (place < object.size())
                object.begin()[ptrdiff_t(place)].second = std::move(value);
            else
                object.emplace_back(key, std::move(value));
        }
        return object;
    }

    std::vector<Container> m_open;
    Json m_root;
};

}

Json parseJson(QByteArrayView text)
{
    TreeBuilder builder;
    Json::sax_parse(text.begin(), text.end(), &builder);
    return builder.takeRoot();
}
