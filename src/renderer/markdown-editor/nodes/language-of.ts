/** The word behind a fence that names the language; the rest is for other programs. */
export const languageOf = (info: string) => /^\S*/.exec(info)![0];
