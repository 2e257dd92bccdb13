/*
 * Brings files from the desktop's dialog into a page, and finds the path behind a file that a page
 * already holds. For a file input it reads the element's attributes over DevTools, turns them into
 * dialog options and sets the chosen paths on the same element. While the dialog is open, a
 * watcher in the page aborts the signal once the input changes or can no longer be reached.
 */
import type { Protocol } from "devtools-protocol";
import type { DevToolsSession } from "../devtools";
import type { FileFilter } from "../runtime";
import type { PageTarget } from "./browser/page-arrivals";

export interface AskedFiles {
  multiple: boolean;
  directories: boolean;
  filters: FileFilter[];
  /** The page needs them no more: it has got files in another way, or is gone. */
  signal: AbortSignal;
}

/** A page asks for files, and the person chooses them in the desktop's own dialog. */
export async function answerFileChooser(
  { backendNodeId, mode }: Protocol.Page.FileChooserOpenedEvent,
  devtools: DevToolsSession,
  chooseFiles: (asked: AskedFiles) => Promise<string[]>,
): Promise<void> {
  // With no input element there is nothing to read or fill, so the dialog is not opened.
  if (backendNodeId === undefined) return;
  // One answer holds the attributes, the other a handle on which a function can be called.
  const [{ node }, { object }] = await Promise.all([
    devtools.send("DOM.describeNode", { backendNodeId }),
    devtools.send("DOM.resolveNode", { backendNodeId }),
  ]);
  const attributes = node.attributes ?? [];
  const valueOf = (name: string) => {
    const place = attributes.findIndex((each, index) => index % 2 === 0 && each === name);
    return place < 0 ? undefined : (attributes[place + 1] ?? "");
  };
  const served = new AbortController();
  // Deliberately not awaited, as it runs beside the dialog. A failure, such as the page going
  // away, aborts the signal just as a change does.
  devtools
    .send("Runtime.callFunctionOn", {
      objectId: object.objectId!,
      functionDeclaration:
        'function () { return new Promise((done) => this.addEventListener("change", () => done(), { once: true })); }',
      awaitPromise: true,
    })
    .catch(() => {})
    .finally(() => served.abort());
  const files = await chooseFiles({
    multiple: mode === "selectMultiple",
    directories: valueOf("webkitdirectory") !== undefined,
    filters: filtersOf(valueOf("accept") ?? ""),
    signal: served.signal,
  });
  // An empty choice leaves the input as it was, and a choice that comes after the abort must not
  // replace what the page has got meanwhile.
  if (files.length && !served.signal.aborted) await devtools.send("DOM.setFileInputFiles", { files, backendNodeId });
}

const endings: Record<string, readonly string[]> = {
  "image/*": ["png", "jpg", "jpeg", "gif", "webp", "svg", "bmp", "avif", "heic"],
  "video/*": ["mp4", "webm", "mov", "mkv", "avi"],
  "audio/*": ["mp3", "wav", "ogg", "m4a", "flac", "aac"],
  "text/*": ["txt", "md", "csv", "html", "xml", "json"],
  "text/plain": ["txt"],
  "text/csv": ["csv"],
  "application/pdf": ["pdf"],
  "application/json": ["json"],
  "application/zip": ["zip"],
  "application/msword": ["doc"],
  "application/vnd.openxmlformats-officedocument.wordprocessingml.document": ["docx"],
  "application/vnd.ms-excel": ["xls"],
  "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet": ["xlsx"],
  "application/vnd.openxmlformats-officedocument.presentationml.presentation": ["pptx"],
};

/** Of a kind that nobody here knows, every file is shown. */
function filtersOf(accept: string): FileFilter[] {
  const kinds = accept.split(",").flatMap((kind) => kind.trim().toLowerCase() || []);
  const known = kinds.map((kind) => {
    if (/^\.[\w.-]+$/.test(kind)) return [kind.slice(1)];
    // A kind outside the table can still give its second half: "image/tiff" gives "tiff".
    // "image/svg+xml" does not fit the pattern because of the plus sign and counts as unknown.
    return endings[kind] ?? (/^(image|video|audio)\/[a-z0-9]+$/.test(kind) ? [kind.split("/")[1]!] : undefined);
  });
  // One unknown kind drops the whole filter, since the others alone would hide files that the page
  // accepts.
  if (known.length === 0 || known.includes(undefined)) return [];
  return [{ name: "可选择的文件", extensions: [...new Set(known.flatMap((endings) => endings ?? []))] }];
}

/** Path of the file that the expression yields in the page. Pages themselves never learn it. */
export async function pathOfPickedFile({ browser, sessionId }: PageTarget, expression: string): Promise<string> {
  const session = browser.pipe.session(sessionId);
  const { result } = await session.send("Runtime.evaluate", { expression });
  // Only objects have a handle; an expression that yields undefined or a plain value ends here.
  if (!result.objectId) throw new Error("找不到这个文件");
  return (await session.send("DOM.getFileInfo", { objectId: result.objectId })).path;
}
