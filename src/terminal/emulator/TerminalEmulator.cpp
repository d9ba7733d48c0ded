#include "terminal/emulator/TerminalEmulator.h"

#include "terminal/emulator/TerminalColors.h"
#include "terminal/emulator/TerminalKeys.h"

#include <bit>
#include <vterm.h>

namespace {

constexpr QSize initialSize(80, 24);
/// Line editors ask for bracketed paste while they read, and give it up before the command runs.
constexpr QByteArrayView pasteMode = "\x1b[?2004";

QPoint pointOf(VTermPos position) { return { position.col, position.row }; }
VTermPos positionOf(QPoint point) { return { .row = point.y(), .col = point.x() }; }

QRect areaOf(VTermRect rect)
{
    return { rect.start_col, rect.start_row, std::max(0, rect.end_col - rect.start_col),
             std::max(0, rect.end_row - rect.start_row) };
}

/// libvterm garbles a character that it gets in two pieces, and can overrun its buffer of 1024 characters. A piece
/// also ends where the paste mode is switched.
QByteArrayView nextPiece(QByteArrayView bytes)
{
    const QByteArrayView piece = bytes.first(std::min<qsizetype>(bytes.size(), 1000));
    if (const qsizetype start = piece.chopped(!piece.isEmpty()).indexOf(pasteMode);
        start >= 0 && QByteArrayView("hl").contains(piece[start + pasteMode.size()]))
        return piece.first(start + pasteMode.size() + 1);
    for (int count = 1; count <= std::min<qsizetype>(3, piece.size()); ++count) {
        const int announcedLength = std::countl_one(uchar(piece[piece.size() - count]));
        if (announcedLength != 1) // which marks the further bytes of a character
            return announcedLength > count ? piece.chopped(count) : piece;
    }
    return piece;
}

quint32 colorOf(const VTermColor &color)
{
    if (color.type & VTERM_COLOR_DEFAULT_MASK)
        return TerminalColor::standard;
    if (VTERM_COLOR_IS_INDEXED(&color))
        return TerminalColor::numbered | color.indexed.idx;
    return TerminalColor::direct | color.rgb.red << 16 | color.rgb.green << 8 | color.rgb.blue;
}

}

/// libvterm parses and keeps the cursor and the modes. The lines are ours: its own screen copies every cell at each
/// line feed and cannot wrap the scroll-back anew.
struct TerminalEmulator::Callbacks {
    static TerminalEmulator &of(void *user) { return *static_cast<TerminalEmulator *>(user); }

    static int putGlyph(VTermGlyphInfo *glyph, VTermPos position, void *user)
    {
        TerminalEmulator &self = of(user);
        const uint32_t *characters = glyph->chars;
        self.activeScreen().put(pointOf(position),
                                { .character = characters[0] <= QChar::LastValidCodePoint ? characters[0] : 0xFFFD,
                                  .firstMark = characters[1],
                                  .secondMark = characters[1] ? characters[2] : 0,
                                  .isWide = glyph->width > 1,
                                  .style = self.m_pen });
        if (position.col == 0
            && vterm_state_get_lineinfo(vterm_obtain_state(self.m_terminal.get()), position.row)->continuation)
            self.activeScreen().markWrapped(position.row - 1);
        return true;
    }

    static int scroll(VTermRect rect, int up, int left, void *user)
    {
        of(user).activeScreen().scroll(areaOf(rect), { left, up }, of(user).m_pen.background);
        return true;
    }

    static int erase(VTermRect rect, int /*isSelective*/, void *user)
    {
        // What is written to an emptied row does not continue the one above: zsh goes to a new line that way.
        if (rect.start_col == 0 && rect.end_col == of(user).activeScreen().columns())
            const_cast<VTermLineInfo *>(
                vterm_state_get_lineinfo(vterm_obtain_state(of(user).m_terminal.get()), rect.start_row))
                ->continuation
                = 0;
        of(user).activeScreen().erase(areaOf(rect), of(user).m_pen.background);
        return true;
    }

    static int clearScrollBack(void *user)
    {
        of(user).m_primary.clearScrollBack();
        return true;
    }

    static int setPen(VTermAttr attribute, VTermValue *value, void *user)
    {
        TerminalStyle &pen = of(user).m_pen;
        switch (attribute) {
        case VTERM_ATTR_FOREGROUND: pen.foreground = colorOf(value->color); break;
        case VTERM_ATTR_BACKGROUND: pen.background = colorOf(value->color); break;
        case VTERM_ATTR_BOLD: pen.isBold = value->boolean; break;
        case VTERM_ATTR_FAINT: pen.isFaint = value->boolean; break;
        case VTERM_ATTR_ITALIC: pen.isItalic = value->boolean; break;
        case VTERM_ATTR_UNDERLINE: pen.isUnderlined = value->number != VTERM_UNDERLINE_OFF; break;
        case VTERM_ATTR_STRIKE: pen.isStruckOut = value->boolean; break;
        case VTERM_ATTR_REVERSE: pen.isReversed = value->boolean; break;
        case VTERM_ATTR_CONCEAL: pen.isConcealed = value->boolean; break;
        default: break;
        }
        return true;
    }

    static int setProperty(VTermProp property, VTermValue *value, void *user)
    {
        TerminalEmulator &self = of(user);
        switch (property) {
        case VTERM_PROP_ALTSCREEN: self.m_isAlternate = value->boolean; break;
        case VTERM_PROP_CURSORVISIBLE: self.m_isCursorVisible = value->boolean; break;
        case VTERM_PROP_CURSORSHAPE:
            self.m_cursorShape = CursorShape(value->number - VTERM_PROP_CURSORSHAPE_BLOCK);
            break;
        case VTERM_PROP_MOUSE: self.m_wantsMouse = value->number != VTERM_PROP_MOUSE_NONE; break;
        default: break;
        }
        return true;
    }

    static int resize(int rows, int columns, VTermStateFields *fields, void *user)
    {
        TerminalEmulator &self = of(user);
        VTermPos unused {};
        VTermPos &primary = self.m_isAlternate ? fields->primary_pos : fields->pos;
        VTermPos &alternate = self.m_isAlternate ? fields->pos : unused;
        primary = positionOf(self.m_primary.resize({ columns, rows }, pointOf(primary)));
        alternate = positionOf(self.m_alternate.resize({ columns, rows }, pointOf(alternate)));
        for (VTermLineInfo *&lines : fields->lineinfos) {
            std::free(lines);
            lines = static_cast<VTermLineInfo *>(std::calloc(rows, sizeof *lines));
        }
        return true;
    }

    /// Editors ask for the two standard colours, to choose a light or a dark scheme.
    static int operatingSystemCommand(int command, VTermStringFragment text, void *user)
    {
        if ((command != 10 && command != 11) || !text.initial || QByteArrayView(text.str, text.len) != "?")
            return false;
        const QRgb color = command == 10 ? TerminalColors().foreground : TerminalColors().background;
        of(user).m_output += QString::asprintf("\x1b]%d;rgb:%04x/%04x/%04x\x1b\\", command, qRed(color) * 0x101,
                                               qGreen(color) * 0x101, qBlue(color) * 0x101)
                                 .toLatin1();
        return true;
    }

    static void output(const char *bytes, size_t size, void *user) { of(user).m_output.append(bytes, qsizetype(size)); }

    static constexpr VTermStateCallbacks state { .putglyph = putGlyph,
                                                 .scrollrect = scroll,
                                                 .erase = erase,
                                                 .setpenattr = setPen,
                                                 .settermprop = setProperty,
                                                 .resize = resize,
                                                 .sb_clear = clearScrollBack };
    static constexpr VTermStateFallbacks fallbacks { .osc = operatingSystemCommand };
};

TerminalEmulator::TerminalEmulator()
    : m_primary(initialSize, true),
      m_alternate(initialSize, false),
      m_terminal(vterm_new(initialSize.height(), initialSize.width()), vterm_free)
{
    vterm_set_utf8(m_terminal.get(), true);
    vterm_output_set_callback(m_terminal.get(), Callbacks::output, this);
    VTermState *state = vterm_obtain_state(m_terminal.get());
    vterm_state_set_callbacks(state, &Callbacks::state, this);
    vterm_state_set_unrecognised_fallbacks(state, &Callbacks::fallbacks, this);
    vterm_state_reset(state, true);
}

TerminalEmulator::~TerminalEmulator() = default;

void TerminalEmulator::feed(QByteArrayView bytes)
{
    const bool wasAlternate = m_isAlternate;
    QByteArrayView rest = m_unfinished.append(bytes);
    for (QByteArrayView piece; !(piece = nextPiece(rest)).isEmpty(); rest = rest.sliced(piece.size())) {
        vterm_input_write(m_terminal.get(), piece.data(), size_t(piece.size()));
        if (piece.chopped(1).endsWith(pasteMode)) {
            const bool edits = piece.back() == 'h' && !m_isAlternate;
            m_primary.setEditedRow(edits ? std::optional(int(cursor().line - screen().topLine())) : std::nullopt);
        }
    }
    m_unfinished = rest.toByteArray();
    if (!m_output.isEmpty())
        emit answered(std::exchange(m_output, {}));
    if (m_isAlternate != wasAlternate)
        emit rearranged();
    emit changed();
}

void TerminalEmulator::resetModes()
{
    feed("\x18"); // cancels a sequence that was left open
    if (m_isAlternate)
        feed("\x1b[?1049l");
    feed("\x1b[?2004l\x1b[!p");
}

void TerminalEmulator::resize(QSize size)
{
    size = size.expandedTo(smallestSize);
    if (size == QSize(screen().columns(), screen().rows()))
        return;
    vterm_set_size(m_terminal.get(), size.height(), size.width());
    emit resized();
    emit rearranged();
    emit changed();
}

TerminalPosition TerminalEmulator::cursor() const
{
    VTermPos position;
    vterm_state_get_cursorpos(vterm_obtain_state(m_terminal.get()), &position);
    return { screen().topLine() + position.row, position.col };
}

bool TerminalEmulator::sendOutput()
{
    if (m_output.isEmpty())
        return false;
    emit typed(std::exchange(m_output, {}));
    return true;
}

bool TerminalEmulator::pressKey(const QKeyEvent &key)
{
    if (const VTermKey special = specialKeyOf(key); special != VTERM_KEY_NONE)
        vterm_keyboard_key(m_terminal.get(), special, modifiersOf(key.modifiers()));
    else
        m_output += bytesOf(key);
    return sendOutput();
}

void TerminalEmulator::type(const QString &text)
{
    m_output += text.toUtf8();
    sendOutput();
}

void TerminalEmulator::paste(const QString &text)
{
    QString plain = QString(text).replace("\r\n", "\r").replace('\n', '\r');
    plain.removeIf([](QChar character) {
        return character.category() == QChar::Other_Control && character != '\r' && character != '\t';
    });
    if (plain.isEmpty())
        return;
    vterm_keyboard_start_paste(m_terminal.get());
    m_output += plain.toUtf8();
    vterm_keyboard_end_paste(m_terminal.get());
    sendOutput();
}

void TerminalEmulator::moveMouse(QPoint cell, Qt::KeyboardModifiers modifiers)
{
    vterm_mouse_move(m_terminal.get(), cell.y(), cell.x(), modifiersOf(modifiers));
    sendOutput();
}

void TerminalEmulator::setMouseButton(MouseButton button, bool isPressed, Qt::KeyboardModifiers modifiers)
{
    vterm_mouse_button(m_terminal.get(), int(button), isPressed, modifiersOf(modifiers));
    sendOutput();
}

void TerminalEmulator::reportFocus(bool hasFocus)
{
    (hasFocus ? vterm_state_focus_in : vterm_state_focus_out)(vterm_obtain_state(m_terminal.get()));
    sendOutput();
}
