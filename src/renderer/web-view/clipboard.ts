import type { ViewClipboard, ViewCommand } from "@riziro/shared/web-view";
import { base64Of, bytesOfBase64 } from "../lib/base64";
import type { Send } from "./connection";
import { toViewKey } from "./view-key";

/** Keys that paste are left to the browser of the window, which then gives what the system's clipboard holds. */
export function isPasteKey({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): boolean {
  if (altKey) return false;
  return ctrlKey || metaKey ? key.toLowerCase() === "v" : shiftKey && key === "Insert";
}

const isCopyKey = ({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent) =>
  ctrlKey || metaKey ? ["c", "x", "insert"].includes(key.toLowerCase()) : shiftKey && key === "Delete";

/** So long what was copied in the page may be on its way to the system's clipboard. */
const underwayMs = 2_000;

const kinds = { text: "text/plain", html: "text/html" } as const;
const pictureKind = "image/png";

export function followClipboard(view: HTMLElement, { signal, send }: { signal: AbortSignal; send: Send }): void {
  let pressed: KeyboardEvent | undefined;
  let copiedAt = -Infinity;

  async function paste(key: KeyboardEvent, data: DataTransfer): Promise<void> {
    // The page has it, and the system may still hold what was there before.
    if (key.timeStamp - copiedAt < underwayMs) return send(toViewKey("pressed", key));
    const [text, html] = [data.getData(kinds.text), data.getData(kinds.html)];
    const picture = [...data.files].find(({ type }) => type === pictureKind);
    const content = { ...(text && { text }), ...(html && { html }) };
    send({ kind: "clipboard", content: picture ? { ...content, picture: await base64Of(picture) } : content });
    send(toViewKey("pressed", key));
  }

  view.addEventListener(
    "keydown",
    (event) => {
      pressed = isPasteKey(event) ? event : undefined;
      if (isCopyKey(event)) copiedAt = event.timeStamp;
    },
    { signal },
  );
  view.addEventListener(
    "paste",
    (event) => {
      if (!pressed || !event.clipboardData) return;
      event.preventDefault();
      event.stopPropagation();
      void paste(pressed, event.clipboardData);
    },
    { signal },
  );
}

/** A menu pastes without a key. */
export async function pasteByCommand(command: ViewCommand, send: Send): Promise<void> {
  const content: { -readonly [Part in keyof ViewClipboard]: ViewClipboard[Part] } = {};
  for (const item of await navigator.clipboard.read()) {
    for (const part of ["text", "html"] as const) {
      if (item.types.includes(kinds[part])) content[part] = await (await item.getType(kinds[part])).text();
    }
    if (item.types.includes(pictureKind)) content.picture = await base64Of(await item.getType(pictureKind));
  }
  send({ kind: "clipboard", content });
  send({ kind: "command", name: command });
}

/** What the person has copied in the page, they find everywhere. */
export async function keepCopied({ text, html, picture }: ViewClipboard): Promise<void> {
  const parts: Record<string, Blob> = {};
  if (text !== undefined) parts[kinds.text] = new Blob([text], { type: kinds.text });
  if (html !== undefined) parts[kinds.html] = new Blob([html], { type: kinds.html });
  if (picture !== undefined) {
    parts[pictureKind] = new Blob([bytesOfBase64(picture)], { type: pictureKind });
  }
  if (Object.keys(parts).length) await navigator.clipboard.write([new ClipboardItem(parts)]);
}
