/** An agent's Markdown as cards can draw it. */
import { splitText } from "../../speaking";

/** A card takes 30 KB, and a Chinese sign is three of them. */
export const MOST_IN_CARD = 8000;

/** What stands in code is left alone. A picture from elsewhere would make the platform refuse the card. */
export const forCard = (text: string): string =>
  text.replace(
    /```[\s\S]*?(?:```|$)|`[^`\n]+`|!\[([^\]\n]*)\]\(([^)\n]*)\)|<(?=\/?at\b)/g,
    (found, label?: string, address?: string) => {
      if (address !== undefined) return `[${label}](${address})`;
      // Only the host mentions people.
      return found === "<" ? "&lt;" : found;
    },
  );

/** Cards that stay as they are know no headings. */
export const forMessageCard = (text: string): string =>
  forCard(text).replace(/```[\s\S]*?```|^#{1,6} +(.+?) *#*$/gm, (found, title?: string) =>
    title === undefined ? found : `**${title}**`,
  );

const MOST_BYTES = 26_000;
/** As it travels: JSON within JSON, where a quotation mark or a line's end takes up to four bytes. */
export const fitsCard = (content: unknown) => Buffer.byteLength(JSON.stringify(JSON.stringify(content))) <= MOST_BYTES;

/** A block of code that is cut goes on as one. */
export function splitMarkdown(text: string, most = MOST_IN_CARD): string[] {
  const pieces = cutMarkdown(text, most);
  return pieces.every(fitsCard) ? pieces : splitMarkdown(text, Math.floor(most / 2));
}

function cutMarkdown(text: string, most: number): string[] {
  let open = "";
  return splitText(text, most).map((piece) => {
    const whole = open ? `${open}\n${piece}` : piece;
    open = "";
    for (const [line] of whole.matchAll(/^ {0,3}```.*$/gm)) open = open ? "" : line;
    return open ? `${whole.replace(/\n$/, "")}\n\`\`\`` : whole;
  });
}
