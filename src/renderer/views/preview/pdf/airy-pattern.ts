/**
 * What finds a text on a page. Pages set some air between Chinese characters and others, which reads as a blank that
 * nobody has written, and break their lines anywhere.
 */
export function airyPattern(query: string): string {
  const signs = Array.from(query.trim());
  const isHan = (sign = "") => /[\p{sc=Han}\u3000-\u303f\uff00-\uffef]/u.test(sign);
  return signs
    .map((sign, index) => {
      if (/\s/.test(sign)) return "\\s*";
      const after = signs[index + 1];
      const mayBreak = after !== undefined && (isHan(sign) || isHan(after));
      return sign.replace(/[.*+?^${}()|[\]\\/]/, "\\$&") + (mayBreak ? "\\s*" : "");
    })
    .join("");
}
