/**
 * In its older formats Word writes a word with its pronunciation above it as a formula that lays one over the other:
 * `EQ … \o\ad(\s\up 9(běi jīng),北京)`. The group is the word.
 */
export const PHONETIC_GUIDE =
  /EQ [^\p{Cc}(]{0,300}\\o(?:\\a[cdlr])? ?\(\\s\\(?:up|do) ?\d+\(\P{Cc}{0,500}?\)[,;](\P{Cc}{1,500})\)/u;
