/** One pattern out of several, each of which can be read. Whether letters are large makes no difference. */
export const anyOf = (...patterns: readonly RegExp[]): RegExp =>
  new RegExp(patterns.map(({ source }) => source).join("|"), "i");
