"""The word marks. Their letters are strokes of our own, so that they need no font."""

# A letter's width, and its path. The baseline is y = 0, small letters reach up to -44 and capitals to -64.
BOWL = "M0-22a22 22 0 0 1 44 0a22 22 0 0 1-44 0"
LETTERS = {
    "K": (42, "M0-64V0M0-32 40-62M0-32 24-21 42 0"),
    "L": (30, "M0-64V0H34"),
    "a": (44, BOWL + "M44-44V0"),
    "e": (40, "M1-22H44a22 22 0 1 0-6 15"),
    "i": (0, "M0-44V0M0-63v-.5"),
    "m": (62, "M0-44V0M0-28.5a15.5 15.5 0 0 1 31 0V0M31-28.5a15.5 15.5 0 0 1 31 0V0"),
    "n": (36, "M0-44V0M0-26a18 18 0 0 1 36 0V0"),
    "o": (44, BOWL),
    "r": (16, "M0-44V0M0-24a20 20 0 0 1 22-20"),
    "t": (23, "M7-60V-14a14 14 0 0 0 16 14M-3-44H22"),
    "u": (36, "M0-44V-18a18 18 0 0 0 36 0M36-44V0"),
}
GAP, MARGIN = 19, 14
INK, ACCENT = "#c9ced9", "#5b9cf5"


def word_mark(word, spots, width, height):
    """`spots` gives some letters dots of light: x, y and radius."""
    x = 0
    letters = ""
    for letter in word:
        letter_width, path = LETTERS[letter]
        dots = "".join(f'<circle cx="{u}" cy="{v}" r="{radius}" fill="{ACCENT}" stroke="none"/>'
                       for u, v, radius in spots.get(letter, []))
        letters += f'<g transform="translate({x} 0)"><path d="{path}"/>{dots}</g>\n'
        x += letter_width + GAP
    scale = (width - 2 * MARGIN) / (x - GAP)
    return (f'<svg xmlns="http://www.w3.org/2000/svg" width="{width}" height="{height}" viewBox="0 0 {width} {height}">'
            f'\n<g transform="translate({MARGIN} {height / 2 + 32 * scale:.1f}) scale({scale:.4f})" fill="none" '
            f'stroke="{INK}" stroke-width="7" stroke-linecap="round" stroke-linejoin="round">\n{letters}</g>\n</svg>\n')


def lumora():
    """The o is a lens."""
    return word_mark("Lumora", {"o": [(22, -22, 9)]}, 456, 113)


def kinetra():
    """The K wears markers, as in the program's icon."""
    markers = [(x, y, 7.5) for x, y in [(0, -64), (0, -32), (0, 0), (40, -62), (42, 0)]]
    return word_mark("Kinetra", {"K": markers}, 392, 93)
