/** Control characters, and marks that turn the reading direction: those can make a program look like a picture. */
export const withoutHiddenMarks = (text: string): string =>
  text.replace(/[\p{Cc}\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/gu, "");
