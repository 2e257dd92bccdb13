/** Formulas of office programs in the form in which models and notes write them: `\frac{a}{b}`. */
import type { Attributes } from "./archive";

/**
 * A node of the tree that the reader builds. `parts` keeps the children in document order, on
 * which the MathML writers rely; `text` gathers the characters that stand directly in the element.
 */
interface Part {
  name: string;
  attributes: Attributes;
  parts: Part[];
  text: string;
}

/** Builds one formula out of its elements. `close` answers it as soon as it is whole. */
export function createFormulaReader() {
  // The path from the formula's root down to the element being read. Empty means that no formula
  // is open, so `text` and `close` may be called only while `isOpen()` holds.
  const open: Part[] = [];
  return {
    isOpen: () => open.length > 0,
    open(name: string, attributes: Attributes): void {
      const part = { name, attributes, parts: [], text: "" };
      // The parent gets the part before the part is filled, so `close` has only to pop it: it
      // stays in the tree by its parent.
      open.at(-1)?.parts.push(part);
      open.push(part);
    },
    text: (text: string) => void (open.at(-1)!.text += text),
    close(): string | undefined {
      const part = open.pop()!;
      // Nothing is written until the root closes, since an element may need its properties and all
      // its children first. An empty formula gives "", inner elements give undefined.
      return open.length > 0 ? undefined : written(part).trim();
    },
  };
}

/**
 * Compared with the whole text of a run or an `mi`: "sin" becomes `\sin`, while "sinx" stays as it
 * is.
 */
const functionNames = new Set(
  "sin cos tan cot sec csc arcsin arccos arctan sinh cosh tanh log ln lg exp lim max min sup inf det gcd arg Pr".split(
    " ",
  ),
);
const bigSigns: Readonly<Record<string, string>> = {
  "∑": "\\sum",
  "∏": "\\prod",
  "∫": "\\int",
  "∬": "\\iint",
  "∭": "\\iiint",
  "∮": "\\oint",
  "⋃": "\\bigcup",
  "⋂": "\\bigcap",
};
/**
 * `\^{}` and `\~{}` are keys because `words` has already escaped the sign of an `mo` when `mover`
 * looks it up.
 */
const accents: Readonly<Record<string, string>> = {
  "\u0302": "hat",
  "\u0303": "tilde",
  "\u0304": "bar",
  "\u0305": "overline",
  "\u0307": "dot",
  "\u0308": "ddot",
  "\u20d7": "vec",
  "¯": "bar",
  "\\^{}": "hat",
  "\\~{}": "tilde",
  "→": "vec",
};
const brackets: Readonly<Record<string, string>> = {
  "{": "\\{",
  "}": "\\}",
  "⟨": "\\langle",
  "⟩": "\\rangle",
  "‖": "\\|",
};

const child = (part: Part, name: string) => part.parts.find((one) => one.name === name);

/** A property, such as the sign of a bracket. Undefined when the formula does not say it. */
function property(part: Part, name: string): string | undefined {
  // For `d` it looks in `dPr`, or in the element itself if there is none. A property without a
  // value gives "", which callers tell from a missing one: an empty `begChr` means no bracket, a
  // missing one means "(".
  const found = child(child(part, `${part.name}Pr`) ?? part, name);
  return found && (found.attributes["m:val"] ?? "");
}
/**
 * Naming the property without a value switches it on; leaving it out counts as "0".
 */
const isOn = (part: Part, name: string) => /^(|1|on|true)$/.test(property(part, name) ?? "0");

function inside(part: Part, name: string): string {
  const found = child(part, name);
  return found ? all(found).trim() : "";
}
/**
 * Goes through `joined`, so `\alpha` followed by `x` becomes `\alpha x` and not another command.
 */
const all = (part: Part) => part.parts.map(written).reduce(joined, "");
const group = (part: Part, name: string) => `{${inside(part, name)}}`;

/** A command ends where another sign than a letter stands. */
const joined = (before: string, next: string) =>
  before + (/\\[a-z]+$/i.test(before) && /^[a-z]/i.test(next) ? " " : "") + next;

function words(text: string): string {
  return text
    .replace(/[\\{}$%&#_^~]/g, (sign) =>
      sign === "\\" ? "\\backslash " : sign === "~" || sign === "^" ? `\\${sign}{}` : `\\${sign}`,
    )
    .replace(/[\p{Script=Han}，。；：、（）]+/gu, "\\text{$&}");
}

/** With a fence around it where one belongs there, as in (a+b)². */
function fenced(part: Part): string {
  const between = property(part, "sepChr") ?? "|";
  const [begins, ends] = [property(part, "begChr") ?? "(", property(part, "endChr") ?? ")"];
  const content = part.parts
    .filter(({ name }) => name === "e")
    .map((one) => all(one).trim())
    .join(between);
  // Judged by the written content, so a fraction deep inside also makes the brackets grow.
  const isTall = /\\(frac|sum|int|prod|begin|sqrt)/.test(content);
  const sign = (bracket: string) => brackets[bracket] ?? bracket;
  if (!isTall) return joined(joined(sign(begins), content), sign(ends));
  // `\left` and `\right` need a sign each, and a point stands for none: a brace before equations
  // with nothing after them gives `\left\{ … \right.`.
  return `\\left${sign(begins) || "."} ${content}\\right${sign(ends) || "."}`;
}

const rowsOf = (part: Part, rows: readonly Part[], cells: (row: Part) => string[], kind: string) =>
  `\\begin{${kind}}${rows.map((row) => cells(row).join(" & ")).join(" \\\\ ")}\\end{${kind}}`;

/**
 * Keyed by the element names of Office Math. An element without an entry is written as its
 * children, one after the other.
 */
const writers: Readonly<Record<string, (part: Part) => string>> = {
  t: ({ text }) => words(text),
  f(part) {
    const kind = property(part, "type");
    // One half is `1/2` when linear and `\binom{1}{2}` without a bar; other kinds become
    // `\frac{1}{2}`.
    if (kind === "lin") return `${inside(part, "num")}/${inside(part, "den")}`;
    return `${kind === "noBar" ? "\\binom" : "\\frac"}${group(part, "num")}${group(part, "den")}`;
  },
  sSup: (part) => `${based(part)}^${group(part, "sup")}`,
  sSub: (part) => `${based(part)}_${group(part, "sub")}`,
  sSubSup: (part) => `${based(part)}_${group(part, "sub")}^${group(part, "sup")}`,
  // The empty group carries the indices, which would otherwise hang on whatever comes before.
  sPre: (part) => `{}_${group(part, "sub")}^${group(part, "sup")}${inside(part, "e")}`,
  rad(part) {
    const degree = isOn(part, "degHide") ? "" : inside(part, "deg");
    return `\\sqrt${degree ? `[${degree}]` : ""}${group(part, "e")}`;
  },
  nary(part) {
    const sign = property(part, "chr") ?? "∫";
    const [from, to] = [inside(part, "sub"), inside(part, "sup")];
    // Limits that are empty are left out: a sum with only i=1 below gives `\sum_{i=1}`, without an
    // empty `^{}`.
    const limits = (from && `_{${from}}`) + (to && `^{${to}}`);
    return `${bigSigns[sign] ?? sign}${limits} ${inside(part, "e")}`;
  },
  d: fenced,
  func(part) {
    const name = inside(part, "fName");
    // `\sin x` needs its space, but before a bracket or another command it goes: `\sin(x)`.
    return `${joined(name, " ")}${inside(part, "e")}`.replace(/ (?=[({\\])/, "");
  },
  fName: all,
  limLow: (part) => `${based(part)}_${group(part, "lim")}`,
  limUpp: (part) => `${based(part)}^${group(part, "lim")}`,
  acc: (part) => `\\${accents[property(part, "chr") ?? "\u0302"] ?? "hat"}${group(part, "e")}`,
  bar: (part) => `\\${property(part, "pos") === "top" ? "overline" : "underline"}${group(part, "e")}`,
  m: (part) =>
    rowsOf(
      part,
      part.parts.filter(({ name }) => name === "mr"),
      (row) => row.parts.map((cell) => all(cell).trim()),
      "matrix",
    ),
  eqArr: (part) =>
    rowsOf(
      part,
      part.parts.filter(({ name }) => name === "e"),
      (row) => [all(row).trim()],
      "aligned",
    ),
};

/** OpenDocument has MathML, whose elements know their parts by their places. */
const placed: Readonly<Record<string, (...parts: string[]) => string>> = {
  // These get their children already written, in document order, so the order of the parameters is
  // that of MathML.
  mfrac: (above, below) => `\\frac{${above}}{${below}}`,
  msup: (base, above) => `${whole(base!)}^{${above}}`,
  msub: (base, below) => `${whole(base!)}_{${below}}`,
  msubsup: (base, below, above) => `${whole(base!)}_{${below}}^{${above}}`,
  munder: (base, below) => `${whole(base!)}_{${below}}`,
  mover: (base, above) => (accents[above!] ? `\\${accents[above!]}{${base}}` : `${whole(base!)}^{${above}}`),
  munderover: (base, below, above) => `${whole(base!)}_{${below}}^{${above}}`,
  mroot: (base, degree) => `\\sqrt[${degree}]{${base}}`,
  msqrt: (...parts) => `\\sqrt{${parts.reduce(joined, "")}}`,
  mtr: (...cells) => cells.join(" & "),
  mtable: (...rows) => `\\begin{matrix}${rows.join(" \\\\ ")}\\end{matrix}`,
  mi: (name) => (functionNames.has(name!) ? `\\${name}` : name!),
  mo: (sign) => bigSigns[sign!] ?? brackets[sign!] ?? sign!,
  // An annotation tells the same formula again in another notation and would double it.
  annotation: () => "",
};

/** What stands below or above belongs to all of a longer base. */
function based(part: Part): string {
  return whole(inside(part, "e"));
}
function whole(base: string): string {
  // One sign, a number, a command with at most one group, or something in brackets needs no
  // braces. So `12` stays, `ab` becomes `{ab}`, and `\frac{1}{2}` with its two groups becomes
  // `{\frac{1}{2}}`.
  const isOne = base.length <= 1 || /^(\\[a-z]+(\{[^{}]*\})?|\d+|[([|].*[)\]|]|[a-z])$/i.test(base);
  return isOne ? base : `{${base}}`;
}

/** Properties and what somebody has struck out are no part of the formula. */
function written(part: Part): string {
  // `property` still finds these, as it reads the tree and not what is written.
  if (/Pr$|^(del|moveFrom)$/.test(part.name)) return "";
  if (part.name === "r") {
    const text = all(part);
    return functionNames.has(text) ? `\\${text}` : text;
  }
  const inPlaces = placed[part.name];
  // Text of its own makes an element a leaf with that single part. Indentation between children is
  // only white space and does not count.
  if (inPlaces) return inPlaces(...(part.text.trim() ? [words(part.text.trim())] : part.parts.map(written)));
  // With `??` an empty answer of a writer stands, and the children are not read a second time.
  return writers[part.name]?.(part) ?? (part.name === "mn" || part.name === "mtext" ? words(part.text) : all(part));
}
