/*
 * Shows letters as HTML: single ones, mailboxes with many, and those of Outlook. Each way in reads
 * its own format into the same Letter, and markupOf alone turns that into a page, with a table of
 * sender, receiver and time above the body. Much of the work is finding the right encoding, since
 * older letters often don't name theirs. Pictures within a letter travel as data addresses and
 * replace the cid: references in its body.
 */
import { decodePlainText } from "@riziro/shared/text-encoding";
import { block, escaped, pictureAddress, textMarkup } from "./markup";

/**
 * The common form of both libraries' results. An attachment has an address only if it can be shown
 * as a picture; contentId is the name the body calls it by, without angle brackets.
 */
interface Letter {
  subject?: string;
  from?: string;
  to?: string;
  date?: string;
  html?: string;
  text?: string;
  attachments: readonly { name: string; size: number; contentId?: string; address?: string }[];
}

const MAX_LETTERS = 50;

export async function readLetter(bytes: Uint8Array) {
  const { default: PostalMime } = await import("postal-mime");
  return PostalMime.parse(withEncoding(Buffer.from(bytes)));
}

export async function letterMarkup(bytes: Uint8Array): Promise<string> {
  const { subject, from, to, date, html, text, attachments } = await readLetter(bytes);
  const name = (person?: { name?: string; address?: string }) =>
    [person?.name, person?.address && `<${person.address}>`].filter(Boolean).join(" ");
  return markupOf({
    subject,
    from: name(from),
    to: to?.map(name).join("、"),
    date,
    html,
    text,
    attachments: attachments.map(({ filename, content, contentId, mimeType }) => {
      // The size is taken from the decoded content, not from its longer encoded form in the
      // letter.
      const buffer = Buffer.from(content as ArrayBuffer);
      return {
        name: filename ?? "未命名",
        size: buffer.length,
        contentId: contentId?.replace(/^<|>$/g, ""),
        ...(mimeType.startsWith("image/") && { address: `data:${mimeType};base64,${buffer.toString("base64")}` }),
      };
    }),
  });
}

/** Older programs write Chinese just so: in the header, and also in the letter without a word about its encoding. */
function withEncoding(letter: Buffer): Buffer {
  // One character per byte, so a position found in this string is also the right place to cut the
  // buffer.
  const source = letter.toString("latin1");
  const isSilent = !/charset\s*=/i.test(source);
  // A letter that names a charset somewhere has only its header decoded anew, up to the first
  // empty line; a silent one is decoded whole.
  const end = isSilent ? source.length : source.search(/\r?\n\r?\n/);
  // Nothing but ASCII, or no end of the header: the letter is passed on untouched.
  if (end < 0 || !/[\x80-\xff]/.test(source.slice(0, end))) return letter;
  let beginning = decodePlainText(letter.subarray(0, end));
  if (isSilent) {
    if (!/^content-type:/im.test(beginning)) beginning = `Content-Type: text/plain\r\n${beginning}`;
    // What was decoded is written back as UTF-8, so each text part must now say so: "Content-Type:
    // text/html" becomes "Content-Type: text/html; charset=utf-8". Without it the parser would
    // have to guess again.
    beginning = beginning.replace(/^content-type:\s*text\/\w+/gim, "$&; charset=utf-8");
  }
  // The rest keeps its bytes, as its own charset still describes them.
  return Buffer.concat([Buffer.from(beginning), letter.subarray(end)]);
}

/** Several letters in one file, each after a line that begins with "From ". */
export async function mailboxMarkup(bytes: Uint8Array): Promise<string> {
  // Split as latin1 and turned back the same way, each letter keeps its exact bytes, whatever its
  // encoding. The empty piece before the first "From " line is filtered out.
  const letters = Buffer.from(bytes)
    .toString("latin1")
    .split(/^From .*\r?\n/m)
    .filter((letter) => letter.trim());
  // Cut off before anything is parsed, so a huge mailbox costs no more than its first letters.
  // Promise.all keeps their order.
  const shown = letters.slice(0, MAX_LETTERS).map((letter) => letterMarkup(Buffer.from(letter, "latin1")));
  const notice =
    letters.length > MAX_LETTERS
      ? block("office-preview-notice", `仅显示前 ${MAX_LETTERS} 封，共 ${letters.length} 封`)
      : "";
  return notice + (await Promise.all(shown)).join("<hr>");
}

/** Older letters are written in the encoding of their writer's Windows, which goes by a number. */
const encodings: Readonly<Record<number, string>> = {
  932: "shift_jis",
  949: "euc-kr",
  950: "big5",
  1252: "win1252",
  65001: "utf8",
};

export async function outlookMarkup(bytes: Uint8Array): Promise<string> {
  const { default: library } = await import("@kenjiuno/msgreader");
  // Node.js and the program's own bundle wrap the class once more than the tests' loader and the types do.
  const MsgReader = (library as { default?: typeof library }).default ?? library;
  const file = Uint8Array.from(bytes).buffer;
  // This first reading serves only to learn the encoding's number.
  const { messageCodepage, internetCodepage } = new MsgReader(file).getFileData();
  // A reader remembers what it has read, so another one reads with the right encoding.
  const reader = new MsgReader(file);
  // 950, for instance, reads as big5. Numbers missing from the table, and letters without one, are
  // read as gb18030.
  reader.parserConfig = { ansiEncoding: encodings[messageCodepage ?? internetCodepage ?? 0] ?? "gb18030" };
  const letter = reader.getFileData();
  if (letter.error) throw new Error("这个邮件文件已损坏，无法显示");
  return markupOf({
    subject: letter.subject,
    from: [letter.senderName, letter.senderSmtpAddress ?? letter.senderEmail].filter(Boolean).join(" "),
    to: letter.recipients?.map(({ name, smtpAddress, email }) => name ?? smtpAddress ?? email).join("、"),
    date: letter.messageDeliveryTime ?? letter.clientSubmitTime,
    html: letter.bodyHtml ?? (letter.html && decodePlainText(letter.html)),
    text: letter.body,
    attachments: (letter.attachments ?? []).map((attachment) => ({
      name: attachment.fileName ?? attachment.name ?? "未命名",
      size: attachment.contentLength ?? 0,
      contentId: attachment.pidContentId,
      ...(attachment.pidContentId && { address: pictureOf(reader, attachment) }),
    })),
  });
}

/**
 * Fetches the content from the same reader that listed the attachment. Asked only for attachments
 * with a content id, the ones a body can refer to.
 */
function pictureOf(
  reader: { getAttachment(one: never): { content: Uint8Array } },
  attachment: object,
): string | undefined {
  return pictureAddress(reader.getAttachment(attachment as never).content);
}

function markupOf({ subject, from, to, date, html, text, attachments }: Letter): string {
  const when = date && new Date(date);
  // Rows without a value are left out. A date that can't be parsed is shown as it was written, and
  // attachments are listed by name only if they have no address.
  const lines = [
    ["发件人", from],
    ["收件人", to],
    ["时间", when && !Number.isNaN(when.getTime()) ? when.toLocaleString("zh-CN") : date],
    [
      "附件",
      attachments
        .filter(({ address }) => !address)
        .map(({ name }) => name)
        .join("、"),
    ],
  ].flatMap(([name, value]) => (value ? [`<tr><th>${name}</th><td>${escaped(value)}</td></tr>`] : []));
  // The body may percent-encode the id, while the attachment has it plain. A reference without a
  // matching picture stays as it is; without any html the plain text is set in paragraphs below.
  const body = html?.replace(/cid:([^"'\s)>]+)/gi, (whole, id: string) => {
    return attachments.find(({ contentId }) => contentId === decodeURIComponent(id))?.address ?? whole;
  });
  return `<article><h2>${escaped(subject || "（无主题）")}</h2><table class="letter-head">${lines.join("")}</table>${
    body ?? textMarkup(text ?? "")
  }</article>`;
}
