/*
 * Wraps the Markdown parser so that formulas and some bare addresses come through it whole. Before
 * parsing, such a piece gives way to placeholder signs that carry its index, while bars in code
 * and blanks in file paths become one sign each. After parsing, the tree is walked and the signs
 * turn into formula nodes, links or the written text again. All of it rests on equal length: an
 * offset in the changed source is the same offset in the text, so positions can be worked out from
 * the original.
 */
import { formulasIn, mayHoldBars, type Formula } from "@riziro/shared/formulas";
import type { Data, Literal, Nodes, Parent, PhrasingContent, Root, Text } from "mdast";
import type { Point } from "unist";
import type { Processor } from "unified";
import { addressIn } from "../link-address";

/** A formula in a text. Those that get a line of their own are marked by their class. */
interface InlineMath extends Literal {
  type: "inlineMath";
  data: Data & { isDisplayed: boolean };
}
declare module "mdast" {
  interface PhrasingContentMap {
    inlineMath: InlineMath;
  }
  interface RootContentMap {
    inlineMath: InlineMath;
  }
}

/**
 * Offsets into the text as written, `end` excluded. Whether `tex` is there tells a formula from an
 * address.
 */
type Piece = { start: number; end: number } & (Formula | { address: string });

/** Two signs that nobody writes say which piece it is, and more of them fill its place. */
const held = /([\uE000-\uE0FF])([\uE100-\uE4FF])\uE500*/g;
const anyHeld = /[\uE000-\uE502]/;
/** Stand for a bar in code, and for a blank in the name of a file. */
const [heldBar, heldBlank] = ["\uE501", "\uE502"];
const mostPieces = 0x100 * 0x400;
const signsOf = (place: number) => String.fromCharCode(0xe000 + (place >> 10), 0xe100 + (place & 0x3ff));
const pieceNumber = (sign: string) => ((sign.charCodeAt(0) - 0xe000) << 10) + (sign.charCodeAt(1) - 0xe100);

/**
 * Formulas, and addresses in the middle of a Chinese sentence. The parser knows the former only with dollars, and ends the
 * latter at a blank, so it sees one word of the same length in their place, whatever signs they hold.
 */
export function sentencePieces(this: Processor): void {
  const parse = this.parser!;
  this.parser = (text, file) => {
    // Signs that the text already holds could not be told from placeholders, so it goes to the
    // parser as it is.
    if (anyHeld.test(text)) return parse(text, file);
    const pieces = piecesIn(text).slice(0, mostPieces);
    const coded = withHeldBlanks(text.includes("`") && text.includes("|") ? withHeldBars(text) : text);
    if (pieces.length === 0 && coded === text) return parse(text, file);
    let source = "";
    let position = 0;
    // Needs the pieces in order, without overlap and at least two signs long, or the offsets would
    // shift.
    for (const [place, { start, end }] of pieces.entries()) {
      source += coded.slice(position, start) + signsOf(place).padEnd(end - start, "\uE500");
      position = end;
    }
    const tree = parse(source + coded.slice(position), file) as Root;
    putBack(tree, text, pieces);
    return tree;
  };
}

/**
 * GFM cuts a table row at a bar even within code, so an unescaped one there is hidden behind a
 * single sign.
 */
const withHeldBars = (text: string) =>
  text.replace(/(?<!`)(`+)(?!`)[^\n]*?(?<!`)\1(?!`)/g, (code, _, start: number) =>
    code.includes("|") && mayHoldBars(code, text, start) ? code.replace(/(?<!\\)\|/g, heldBar) : code,
  );

/** "[扫描件](扫描件 2026-11-20.pdf)" */
const withHeldBlanks = (text: string) =>
  text.includes("](")
    ? text.replace(/(?<=\]\()[^\s()<>"']+(?: [^\s()<>"']+)+(?=\))/g, (path) =>
        /\.[a-z\d]{1,8}(?:[#:][^ ]*)?$/i.test(path) ? path.replaceAll(" ", heldBlank) : path,
      )
    : text;

const address =
  /(?<![\w/](?=www))(?:https?:\/\/|www\.)(?:(?!\*\*)[^\s<>`"|，。、；：！？（）【】「」『』《》“”‘’…])+/gi;
/**
 * Only an address followed at once by one of these is held; the others stay with the parser.
 */
const endsSentence = /^(?:[，。、；：！？（）【】「」『』《》“”‘’…]|\*\*)/;

function piecesIn(text: string): Piece[] {
  const formulas = formulasIn(text);
  const addresses: Piece[] = [];
  for (const { 0: found, index: start } of text.matchAll(address)) {
    // In brackets it ends with them.
    if (
      !endsSentence.test(text.slice(start + found.length)) ||
      /[<"']$|\]\(<?$|^ {0,3}\[[^\]]+\]: *$/m.test(text.slice(Math.max(0, start - 200), start))
    )
      continue;
    // Marks at the end belong to the sentence: of "/a)." only "/a" is kept.
    const end = start + found.replace(/[*_~.,:;!?'")\]]+$/, "").length;
    const isInFormula = formulas.some((formula) => formula.start < end && start < formula.end);
    if (end - start > 8 && !isInFormula) addresses.push({ start, end, address: addressIn(text.slice(start, end)) });
  }
  return addresses.length > 0 ? [...formulas, ...addresses].sort((one, other) => one.start - other.start) : formulas;
}

function putBack(tree: Root, text: string, pieces: readonly Piece[]): void {
  const restored = (value: string) =>
    value
      .replaceAll(heldBar, "|")
      .replaceAll(heldBlank, " ")
      .replace(held, (signs) => {
        // A character reference can still yield such signs after the check at the start; without a
        // piece of that number they stay.
        const piece = pieces[pieceNumber(signs)];
        return piece ? text.slice(piece.start, piece.end) : signs;
      });
  const lineStarts = [0];
  for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) lineStarts.push(at + 1);
  // A formula of several lines was one to the parser.
  const hasLines = pieces.some(({ start, end }) => text.slice(start, end).includes("\n"));
  function pointAt(offset: number): Point {
    let [low, high] = [0, lineStarts.length - 1];
    while (low < high) {
      const middle = Math.ceil((low + high) / 2);
      if (lineStarts[middle]! <= offset) low = middle;
      else high = middle - 1;
    }
    return { line: low + 1, column: offset - lineStarts[low]! + 1, offset };
  }
  const between = (start: number, end: number) => ({ position: { start: pointAt(start), end: pointAt(end) } });

  function piecesOf(node: Text, isInLink: boolean): PhrasingContent[] {
    const found: PhrasingContent[] = [];
    let last = 0;
    // `start` counts in the text and `last` in the node's value; the two drift apart where the
    // parser has resolved an escape.
    let start = node.position?.start.offset;
    for (const { 0: signs, index } of node.value.matchAll(held)) {
      const piece = pieces[pieceNumber(signs)];
      if (!piece) continue;
      const value = restored(node.value.slice(last, index));
      if (value) found.push({ type: "text", value, ...(start !== undefined && between(start, piece.start)) });
      const place = between(piece.start, piece.end);
      const written: Text = { type: "text", value: text.slice(piece.start, piece.end), ...place };
      // Links cannot hold links, so within one an address becomes plain text.
      if ("tex" in piece) found.push({ ...formulaNode(piece), ...place });
      else if (isInLink) found.push(written);
      else found.push({ type: "link", url: piece.address, title: null, children: [written], ...place });
      last = index + signs.length;
      start = piece.end;
    }
    const end = node.position?.end.offset;
    const rest = restored(node.value.slice(last));
    if (rest) found.push({ type: "text", value: rest, ...(end !== undefined && between(start!, end)) });
    return found;
  }

  function visit(node: Nodes, isInLink: boolean): void {
    if (hasLines && node.position) {
      const { start, end } = node.position;
      node.position = { start: pointAt(start.offset!), end: pointAt(end.offset!) };
    }
    // Here a piece returns as written, so a formula in code stays source.
    for (const name of ["value", "url", "title", "alt", "label", "identifier", "lang", "meta"] as const) {
      const written = (node as unknown as Record<string, unknown>)[name];
      if (typeof written === "string" && anyHeld.test(written)) Object.assign(node, { [name]: restored(written) });
    }
    if (!("children" in node)) return;
    const parent = node as Parent & Nodes;
    const isLink = isInLink || node.type === "link" || node.type === "linkReference";
    // One text may become several nodes. These are already restored and placed, so they are not
    // visited.
    parent.children = (parent.children as Nodes[]).flatMap((child): Nodes[] => {
      if (child.type === "text" && anyHeld.test(child.value)) return piecesOf(child, isLink);
      visit(child, isLink);
      return [child];
    }) as typeof parent.children;
  }
  visit(tree, false);
}

/** A formula for whatever sets it. */
export function formulaNode({ tex, isDisplayed }: Formula): InlineMath {
  const className = ["language-math", isDisplayed ? "math-display" : "math-inline"];
  return {
    type: "inlineMath",
    value: tex,
    data: { isDisplayed, hName: "code", hProperties: { className }, hChildren: [{ type: "text", value: tex }] },
  };
}
