/** The style of a visualization brings all that it shows. Names are compared as a browser reads them, escapes and all. */
import { parseListOfComponentValues } from "@csstools/css-parser-algorithms";
import { tokenize, TokenType, type CSSToken } from "@csstools/css-tokenizer";
import { refuse } from "./fields";

const OUTSIDE_SYNTAX = "可视化 CSS 包含不支持的外部资源语法";
/**
 * Refused whatever their arguments are, since an address can stand in some of them as a plain
 * string, as in image-set("a.png" 1x).
 */
const FETCHING = new Set([
  "image-set",
  "-webkit-image-set",
  "image",
  "src",
  "paint",
  "element",
  "-moz-element",
  "expression",
]);

/** A reference that needs no network. */
export const isInlineResource = (value: string): boolean => /^\s*(#|data:)/i.test(value);

export function checkVisualizationCss(css: string): void {
  let isBroken = false;
  const onParseError = () => (isBroken = true);
  // Without comments, what follows url( is found even if a comment stood between. Comment marks
  // within a string belong to its token and stay.
  const tokens = tokenize({ css }, { onParseError }).filter(([type]) => type !== TokenType.Comment);
  for (const [index, token] of tokens.entries()) {
    const name = tokenName(token);
    if (token[0] === TokenType.AtKeyword && name === "import") {
      refuse(/^@import$/i.test(token[1]) ? OUTSIDE_SYNTAX : "可视化不允许外部 CSS");
    }
    if (token[0] === TokenType.Function && FETCHING.has(name)) refuse(OUTSIDE_SYNTAX);
    if (name === "-moz-binding" && following(tokens, index)?.[0] === TokenType.Colon) refuse(OUTSIDE_SYNTAX);
    // A quoted address is a token of its own after the function url, while an unquoted one forms a
    // single token with it. Both ways must be looked at.
    const address =
      token[0] === TokenType.Function && name === "url" ? quotedText(following(tokens, index)) : addressIn(token);
    if (address !== undefined && !isInlineResource(address)) refuse("可视化 CSS 包含外部资源");
  }
  // The tokenizer reports only broken tokens. Blocks left open, as in "a { color: red", come to
  // light here, through the same callback.
  parseListOfComponentValues(tokens, { onParseError });
  if (isBroken) refuse("可视化 CSS 无效");
}

const following = (tokens: readonly CSSToken[], index: number) =>
  tokens.slice(index + 1, index + 3).find(([type]) => type !== TokenType.Whitespace);

/**
 * The value in the token's detail has its escapes resolved, unlike the raw text in token[1], so an
 * escaped name cannot slip past the comparisons.
 */
const tokenName = (token: CSSToken): string => {
  const [type, , , , detail] = token;
  const isNamed = type === TokenType.AtKeyword || type === TokenType.Function || type === TokenType.Ident;
  return isNamed ? (detail as { value: string }).value.toLowerCase() : "";
};

const addressIn = (token: CSSToken) => (token[0] === TokenType.URL ? token[4].value : undefined);

/** What is no string cannot be looked at before the browser has put it together. */
const quotedText = (token: CSSToken | undefined) => (token?.[0] === TokenType.String ? token[4].value : "");
