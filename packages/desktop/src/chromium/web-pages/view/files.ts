/*
 * Answers a page's request for files: it reads the attributes of the input element, has the caller
 * ask the person, and sets the chosen paths on that element. `filtersOf` turns the element's
 * accept list into file endings, with `endings` as its table. The element is described and filled
 * through `devtools`, while `page` supplies the address for the title. An empty choice leaves the
 * element as it was.
 */
import type { FileFilter } from "../../../runtime";
import type { DevToolsEvent, DevToolsSession } from "../../../devtools";

export interface AskedFiles {
  title: string;
  multiple: boolean;
  directories: boolean;
  filters: FileFilter[];
}

/** The page asks for files, and the person chooses them in the desktop's own dialog. */
export async function answerFileChooser(
  { payload }: DevToolsEvent & { name: "Page.fileChooserOpened" },
  devtools: DevToolsSession,
  page: DevToolsSession,
  chooseFiles: (asked: AskedFiles) => Promise<string[]>,
): Promise<void> {
  const { backendNodeId, mode } = payload;
  // Without an element nothing could receive the files, so the person isn't asked.
  if (backendNodeId === undefined) return;
  const [{ node }, { entries, currentIndex }] = await Promise.all([
    devtools.send("DOM.describeNode", { backendNodeId }),
    page.send("Page.getNavigationHistory"),
  ]);
  const attributes = node.attributes ?? [];
  // Names and values alternate in one flat list, so only even places are names: in ["title",
  // "accept", "accept", ".pdf"] the match is place 2. Undefined means absent and "" present
  // without a value, which `webkitdirectory` depends on.
  const valueOf = (name: string) => {
    const place = attributes.findIndex((each, index) => index % 2 === 0 && each === name);
    return place < 0 ? undefined : (attributes[place + 1] ?? "");
  };
  const files = await chooseFiles({
    title: `选择要交给 ${URL.parse(entries[currentIndex]?.url ?? "")?.host || "网页"} 的文件`,
    multiple: mode === "selectMultiple",
    directories: valueOf("webkitdirectory") !== undefined,
    filters: filtersOf(valueOf("accept") ?? ""),
  });
  if (files.length) await devtools.send("DOM.setFileInputFiles", { files, backendNodeId });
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
export function filtersOf(accept: string): FileFilter[] {
  const kinds = accept.split(",").flatMap((kind) => kind.trim().toLowerCase() || []);
  // ".tar.gz" gives "tar.gz", "image/tiff" falls back to "tiff", and "font/woff" gives undefined.
  const known = kinds.map((kind) => {
    if (/^\.[\w.-]+$/.test(kind)) return [kind.slice(1)];
    return endings[kind] ?? (/^(image|video|audio)\/[a-z0-9]+$/.test(kind) ? [kind.split("/")[1]!] : undefined);
  });
  // A single unknown kind drops the whole filter, since its files would otherwise be hidden.
  if (known.length === 0 || known.includes(undefined)) return [];
  return [{ name: "可选择的文件", extensions: [...new Set(known.flatMap((endings) => endings ?? []))] }];
}
