const signs = {
  sup: { from: "0123456789+-−=()ni", to: "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾ⁿⁱ", mark: "^" },
  sub: { from: "0123456789+-−=()", to: "₀₁₂₃₄₅₆₇₈₉₊₋₋₌₍₎", mark: "_" },
};

export type Raise = keyof typeof signs;

/** 10 and a small 8 above it is 10⁸ in plain text, not 108. */
export function raisedText(text: string, raise: Raise): string {
  const [, before = "", words = "", after = ""] = /^(\s*)(.*?)(\s*)$/s.exec(text)!;
  // References to sources and the marks of makers mean the same in a line.
  if (!words || /^(\[[^\]]*\]|［[^］]*］|[®™©*†‡§°′″①-⑳]+)$/.test(words)) return text;
  const { from, to, mark } = signs[raise];
  const places = Array.from(words, (sign) => from.indexOf(sign));
  const small = places.includes(-1) ? `${mark}(${words})` : places.map((place) => to[place]).join("");
  return before + small + after;
}

/** As Word and Excel name it. */
export const raiseNamed = (name: string | undefined): Raise | undefined =>
  name === "superscript" ? "sup" : name === "subscript" ? "sub" : undefined;

/** As OpenDocument says it: "super 58%", "-33% 58%". */
export function raisedAt(position = ""): Raise | undefined {
  const [, raise] = /^(super|sub|-?\d+%)/.exec(position) ?? [];
  return !raise || raise.startsWith("0") ? undefined : /^(sub|-)/.test(raise) ? "sub" : "sup";
}

/** Begin and end of what is raised or lowered, until its neighbours are known. */
export const raiseMarks: Readonly<Record<Raise, readonly [begins: string, ends: string]>> = {
  sup: ["\u000e", "\u000f"],
  sub: ["\u0010", "\u0011"],
};

/** Programs cut words into runs anywhere, so 10 and 15 as exponents may be two each. */
export function withRaisedText(text: string): string {
  let written = text;
  for (const [raise, [begins, ends]] of Object.entries(raiseMarks)) {
    written = written
      .replaceAll(ends + begins, "")
      .replace(new RegExp(`${begins}([^${begins}${ends}]*)${ends}`, "g"), (_, words: string) =>
        raisedText(words, raise as Raise),
      );
  }
  return written;
}
