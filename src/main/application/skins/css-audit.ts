/** What a skin's style sheet may fetch: the pictures that came with it, and nothing else. */
import {
  isFunctionNode,
  isSimpleBlockNode,
  isTokenNode,
  parseListOfComponentValues,
  type ComponentValue,
} from "@csstools/css-parser-algorithms";
import { tokenize, TokenType, type CSSToken } from "@csstools/css-tokenizer";

const OUTSIDE =
  "skin.css 仅允许引用 assets/ 中的本地图片（小写 png/webp/svg/jpg/jpeg）；不允许外链、file:、data: 或其他路径";
const FORBIDDEN_RULES = new Set(["import", "font-face"]);
const ADDRESS_FUNCTIONS = new Set(["url", "src"]);
/** These functions take a picture's address as a plain string, or from a variable that holds one. */
const PICTURE_FUNCTIONS = new Set(["image", "image-set", "-webkit-image-set"]);

/**
 * A refusal carries the first reason found, since the search stops there.
 */
type CssAudit = { ok: true; assetRefs: string[] } | { ok: false; reason: string };

interface AssetPlace {
  /** The argument alone, without its quotes. */
  start: number;
  /**
   * Exclusive, as slice() takes it.
   */
  end: number;
  reference: string;
}

/**
 * Sets a sheet that breaks the rules apart from a failure in the code itself, which auditSkinCss
 * passes on.
 */
class Refusal extends Error {}

/** Some disks cannot tell capital letters from small ones, so names have none. */
export const isAssetReference = (text: string): boolean =>
  /^assets\/[\p{L}\p{M}\p{N}_-][\p{L}\p{M}\p{N}_. -]*\.(png|webp|svg|jpe?g)$/u.test(text) &&
  text === text.toLowerCase() &&
  !text.includes("..");

export function auditSkinCss(css: string): CssAudit {
  try {
    // Each picture is listed once, however often it is used; withAssetAddresses needs every place
    // and so calls findAssets itself.
    return { ok: true, assetRefs: [...new Set(findAssets(css).map(({ reference }) => reference))] };
  } catch (error) {
    if (error instanceof Refusal) return { ok: false, reason: error.message };
    throw error;
  }
}

/** The sheet with an address for each of its pictures. It must have passed the audit. */
export function withAssetAddresses(css: string, addressOf: (reference: string) => string): string {
  // Copies the text between the places unchanged and swaps only the references. This relies on
  // findAssets giving them in the order of the sheet. Quotes, spaces and comments therefore stay
  // as they were.
  let written = "";
  let end = 0;
  for (const place of findAssets(css)) {
    written += css.slice(end, place.start) + addressOf(place.reference);
    end = place.end;
  }
  return written + css.slice(end);
}

/**
 * First checks each token, then walks the parsed tree for addresses. `isPicture` is true directly
 * inside a function such as image-set(), where a plain string is an address; elsewhere a string is
 * just text.
 */
function findAssets(css: string): AssetPlace[] {
  const tokens = tokenize({ css });
  for (const token of tokens) checkToken(token);
  const assets: AssetPlace[] = [];

  function visit(values: readonly ComponentValue[], isPicture: boolean): void {
    for (const value of values) {
      if (isFunctionNode(value)) {
        const name = value.getName().toLowerCase();
        if (ADDRESS_FUNCTIONS.has(name)) {
          // getName() has the escapes resolved, so the name as written goes along for quotedAsset
          // to refuse an escaped one.
          assets.push(quotedAsset(value.value, value.name[1]));
          continue;
        }
        // What such a function would put together while the page is drawn cannot be looked at before.
        if (isPicture && name !== "type") throw new Refusal(OUTSIDE);
        // The flag follows the inner function's own name, so the string within type("image/png")
        // is let through.
        visit(value.value, PICTURE_FUNCTIONS.has(name));
      } else if (isTokenNode(value)) {
        const [type, text, start, last] = value.value;
        // CSS reads a bare url(...) as one token, while a quoted one is a function with a string
        // in it. The token's last position is inclusive, hence the added one.
        if (type === TokenType.URL) assets.push(unquotedAsset(text, start, last + 1));
        if (type === TokenType.String && isPicture) throw new Refusal(OUTSIDE);
      } else if (isSimpleBlockNode(value)) {
        visit(value.value, isPicture);
      }
    }
  }
  visit(parseListOfComponentValues(tokens), false);
  return assets;
}

function checkToken(token: CSSToken): void {
  const [type, text] = token;
  // A string cut off by the end of the sheet still arrives as a String token, and so does one
  // continued over a line by a backslash. Both need the extra tests beside BadString.
  if (type === TokenType.BadString || (type === TokenType.String && (/[\n\r\f]/.test(text) || !isClosed(text)))) {
    throw new Refusal("skin.css 存在未闭合或跨行的字符串（CSS 语法非法）");
  }
  if (type === TokenType.BadURL) throw new Refusal("skin.css 中 url() 参数格式非法");
  if (type === TokenType.AtKeyword) {
    const name = token[4].value.toLowerCase();
    if (FORBIDDEN_RULES.has(name)) {
      throw new Refusal(`skin.css 不允许使用 @${name}（仅允许引用包内 assets/ 的本地图片）`);
    }
  }
}

/**
 * The length matters for a lone quote, which would otherwise count as its own closing one.
 */
const isClosed = (text: string) => text.length > 1 && text.at(-1) === text[0];

function quotedAsset(values: readonly ComponentValue[], name: string): AssetPlace {
  const tokens = values.flatMap((value) => value.tokens());
  const [argument, ...others] = tokens.filter(([type]) => type !== TokenType.Whitespace && type !== TokenType.Comment);
  // Exactly one string may stand there, apart from spaces and comments. This refuses
  // src(var(--x)), whose address is not known until the page is drawn.
  if (argument?.[0] !== TokenType.String || others.length > 0 || name.includes("\\")) {
    throw new Refusal("skin.css 中 url() 参数格式非法");
  }
  const [, text, start, last] = argument;
  // Both positions leave out the quotes. In `url("assets/a.png")` the string token spans 4 to 17,
  // so the reference runs from 5 up to 17.
  return asset(text.slice(1, -1), start + 1, last);
}

function unquotedAsset(text: string, start: number, end: number): AssetPlace {
  // Splits the whole token, name included. `url( assets/a.png )` has an opening of 5 and a closing
  // of 2 characters, so the reference runs from 5 up to 17 of 19.
  const [, opening = "", argument = "", closing = ""] = /^([^(]*\(\s*)(.*?)(\s*\)?)$/s.exec(text) ?? [];
  if (!closing.endsWith(")")) throw new Refusal("skin.css 中 url() 缺少右括号（CSS 语法非法）");
  return asset(argument, start + opening.length, end - closing.length);
}

function asset(reference: string, start: number, end: number): AssetPlace {
  // The pattern of isAssetReference has no backslash either; asking first gives the more exact
  // reason.
  if (reference.includes("\\")) throw new Refusal("skin.css 的 url() 参数不允许使用 CSS 转义");
  if (!isAssetReference(reference)) throw new Refusal(OUTSIDE);
  return { start, end, reference };
}
