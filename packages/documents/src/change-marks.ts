/** Signs that no document holds, for where something begins and ends. They become words once neighbours are joined. */
export const changeMarks: Readonly<Record<string, readonly [begins: string, ends: string, words: string]>> = {
  ins: ["\u0001", "\u0002", "新增"],
  moveTo: ["\u0001", "\u0002", "新增"],
  del: ["\u0003", "\u0004", "删除"],
  moveFrom: ["\u0003", "\u0004", "删除"],
  hidden: ["\u0005", "\u0006", "隐藏"],
  struck: ["\u0007", "\u0008", "划掉"],
};

/** Formats say that something is crossed out by naming it, unless they add that it is not. */
export const isSwitchedOn = (value = ""): boolean => !/^(0|false|off|none|noStrike)$/.test(value);

/** Otherwise a text with proposals would look agreed, and 10 that became 15 like 1015. */
export function withChanges(text: string): string {
  let words = text;
  for (const [begins, ends, name] of Object.values(changeMarks)) {
    words = words.replaceAll(ends + begins, "").replaceAll(begins + ends, "");
    words = words.replaceAll(begins, `[${name}：`).replaceAll(ends, "]");
  }
  return words;
}
