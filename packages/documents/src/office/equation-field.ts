/**
 * Before it had formulas Word wrote them as fields, and Chinese exam papers still do: `EQ \f(1,2)` is a half. They have no
 * result that could be read in their place.
 */
import { PHONETIC_GUIDE } from "../phonetic-guide";

const command = /\\([a-z]+) ?([\d.]*)/iy;

/** What is read of a field without a result: the word under its pronunciation, or a formula. */
export function fieldText(instruction: string): string | undefined {
  const word = PHONETIC_GUIDE.exec(instruction)?.[1];
  const formula = word === undefined ? equationText(instruction) : undefined;
  return word ?? (formula && `$${formula}$`);
}

/** As models and notes write it. Undefined for another field. */
function equationText(instruction: string): string | undefined {
  const [, source] = /^\s*eq\s+(.+)$/is.exec(instruction) ?? [];
  return source === undefined ? undefined : readAll(source.trim());
}

function readAll(source: string): string {
  let text = "";
  let place = 0;
  while (place < source.length) {
    command.lastIndex = place;
    const switches: string[] = [];
    for (let found = command.exec(source); found; found = command.exec(source)) {
      switches.push(found[1]!.toLowerCase());
      place = command.lastIndex;
      // `\lc\{`: the bracket itself is escaped.
      const sign = /^(lc|rc|bc)$/.test(switches.at(-1)!) && /\\(.)/y;
      if (sign) {
        sign.lastIndex = place;
        switches.push(sign.exec(source)?.[1] ?? "");
        place = sign.lastIndex || place;
      }
      command.lastIndex = place;
    }
    if (switches.length > 0 && source[place] === "(") {
      const end = closing(source, place);
      text += written(switches, parts(source.slice(place + 1, end)));
      place = end + 1;
    } else if (switches.length === 0) text += source[place++] === "\\" ? (source[place++] ?? "") : source[place - 1];
  }
  return text;
}

function closing(source: string, from: number): number {
  let depth = 0;
  for (let place = from; place < source.length; place++) {
    if (source[place] === "\\") place++;
    else if (source[place] === "(") depth++;
    else if (source[place] === ")" && --depth === 0) return place;
  }
  return source.length;
}

/** Between commas, or semicolons where the decimal point is a comma. */
function parts(source: string): string[] {
  const found = [""];
  for (let place = 0; place < source.length; place++) {
    const sign = source[place]!;
    if (sign === "(") {
      const end = closing(source, place);
      found[found.length - 1] += source.slice(place, end + 1);
      place = end;
    } else if (sign === "\\") found[found.length - 1] += sign + (source[++place] ?? "");
    else if (/[,;]/.test(sign)) found.push("");
    else found[found.length - 1] += sign;
  }
  return found.map(readAll);
}

function written([kind, ...options]: readonly string[], given: readonly string[]): string {
  const [first = "", second = "", third = ""] = given;
  switch (kind) {
    case "f":
      return `\\frac{${first}}{${second}}`;
    case "r":
      return given.length > 1 ? `\\sqrt[${first}]{${second}}` : `\\sqrt{${first}}`;
    case "s":
      return `${options.includes("do") ? "_" : "^"}{${first}}`;
    case "i":
      return `\\${options.includes("su") ? "sum" : options.includes("pr") ? "prod" : "int"}_{${first}}^{${second}} ${third}`;
    case "x":
      return options.includes("to") ? `\\overline{${first}}` : first;
    case "b": {
      const [left, right] = ["lc", "rc"].map((side) => options[options.indexOf(side) + 1]);
      const isOwn = options.some((option) => /^[lr]c$/.test(option));
      const sign = (bracket = "") => (/[{}]/.test(bracket) ? `\\${bracket}` : bracket);
      return `${isOwn && options.includes("lc") ? sign(left) : isOwn ? "" : "("}${given.join(",")}${isOwn && options.includes("rc") ? sign(right) : isOwn ? "" : ")"}`;
    }
    case "a":
      return given.join(" \\\\ ");
    // One over the other: what is on top says what the lower one is called.
    case "o":
      return given.at(-1) ?? "";
    default:
      return given.join(",");
  }
}
