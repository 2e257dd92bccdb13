/** How a message names a file, a Skill, a server of tools or another session. */
const prefixes = { file: "@file:", skill: "/skill:", mcp: "#mcp:", session: "&session:" };

export type MentionKind = keyof typeof prefixes;

export interface Mention {
  kind: MentionKind;
  /** A path, the slug of a Skill, the name of a server, or the id of a session. */
  id: string;
}

const kinds = Object.keys(prefixes) as MentionKind[];
const pattern = new RegExp(`(${Object.values(prefixes).join("|")})(?:"([^\\n]{1,1000}?)"(?!\\S)|(\\S+))`, "g");

/** A blank ends a token, so a path with blanks stands in quotation marks: models read that better than escapes. */
export const mentionToken = ({ kind, id }: Mention) => prefixes[kind] + (/\s/.test(id) ? `"${id}"` : id);

/** Whether a text can hold any: most have none, and need not be searched. */
export const mayMention = (text: string) => Object.values(prefixes).some((prefix) => text.includes(prefix));

/** In the order of the text. */
export function mentionsIn(text: string): { mention: Mention; start: number; end: number }[] {
  return [...text.matchAll(pattern)].flatMap(({ 0: token, 1: prefix, 2: quoted, 3: bare, index }) => {
    const mention = { kind: kinds.find((kind) => prefixes[kind] === prefix)!, id: quoted ?? bare! };
    return mentionToken(mention) === token ? { mention, start: index, end: index + token.length } : [];
  });
}

/** What a mention is called where nothing more is known of it. */
export const mentionLabel = ({ kind, id }: Mention) =>
  kind === "session" ? `会话 ${id.slice(0, 8)}` : (id.split(/[\\/]/).findLast(Boolean) ?? id);

/** What is dragged to the composer from a list of files or sessions: their tokens, parted by blanks. */
export const MENTIONS_DRAG_TYPE = "application/x-riziro-mentions";
