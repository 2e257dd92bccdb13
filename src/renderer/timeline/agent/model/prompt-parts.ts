/*
 * Parts a prompt into quotes, attached files and the person's words. Quotes come out first, the
 * file list is read from what is left, and the context blocks, that list among them, are stripped
 * last.
 */
import { unmarkedPromptText } from "@riziro/shared/transcripts";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { parseQuotedFileBlocks, type ParsedQuote } from "@riziro/shared/quotes";
import { stripContextBlocks } from "@riziro/shared/sessions";
import type { ShownAttachment } from "../../../attachments";

interface UserPromptParts {
  files: ShownAttachment[];
  quotes: ParsedQuote[];
  /** What the person wrote, whole. */
  text: string;
}

const pictureTypes = new Map(
  Object.entries({ png: "png", jpg: "jpeg", jpeg: "jpeg", gif: "gif", webp: "webp", svg: "svg+xml", bmp: "bmp" }),
);

export function parseUserPromptParts(prompt: SDKMessage): UserPromptParts {
  const { quotes, text } = parseQuotedFileBlocks(unmarkedPromptText(prompt));
  const start = text.indexOf("<attached_files>");
  // An opening tag without its closing one lists no files.
  const end = start < 0 ? -1 : text.indexOf("</attached_files>", start);
  const listed = end < 0 ? "" : text.slice(start + "<attached_files>".length, end);
  // The name ends at the first colon with white space behind it, so the one in `C:\` stays in the
  // path. Other lines are skipped.
  const files = [...listed.matchAll(/^-\s+(.+?):\s+(.+)$/gm)].map(([, name = "", path = ""]) => {
    const filename = name.trim();
    const picture = pictureTypes.get(/\.(\w+)$/.exec(filename)?.[1]?.toLowerCase() ?? "");
    return { filename, localPath: path.trim(), mediaType: picture ? `image/${picture}` : "application/octet-stream" };
  });
  return { files, quotes, text: stripContextBlocks(text) };
}
