/** Previews in windows of their own: one for each file of a session. Nothing of them outlives the window. */
import { basename, resolve } from "node:path";
import { WindowClosedError, type DesktopWindow, type PageMessages, type Rectangle } from "@riziro/desktop";
import { isRecord } from "@riziro/shared";
import type { DetachedPreviewData, DetachedPreviewRequest } from "@riziro/shared/messages";
import { mayAskFor } from "./session-rights";

export interface PreviewWindowsPorts {
  openWindow(options: { query: string; bounds(workAreas: readonly Rectangle[]): Rectangle }): Promise<DesktopWindow>;
  /** Of the display that a window stands on. */
  workAreaAround(window: DesktopWindow, workAreas: readonly Rectangle[]): Rectangle;
  /** The file stays that of the machine on which `source` has found it. */
  shareCore(source: DesktopWindow, window: DesktopWindow): void;
}

/**
 * The window is kept as a promise, so the entry can exist while the window is still opening.
 */
interface OpenPreview {
  data: DetachedPreviewData;
  window: Promise<DesktopWindow>;
}

export function registerPreviewWindows(
  messages: PageMessages,
  { openWindow, workAreaAround, shareCore }: PreviewWindowsPorts,
) {
  // What each preview page may fetch by its id. The second map leads from a file to that id; the
  // two are filled and cleared together.
  const byId = new Map<string, OpenPreview>();
  const idByFile = new Map<string, string>();

  // True only if the window took the focus and is still known afterwards. A window that closed
  // meanwhile gives false, and the caller opens a new one; other errors go on to the caller.
  async function isBroughtForward(id: string): Promise<boolean> {
    try {
      await (await byId.get(id)?.window)?.focus();
      // The wait gave the window time to close, and then its entry is gone.
      return byId.has(id);
    } catch (error) {
      if (error instanceof WindowClosedError) return false;
      throw error;
    }
  }

  async function open(asking: DesktopWindow, request: DetachedPreviewRequest): Promise<string> {
    const { sessionId, dirPath, filePath } = request;
    // Resolving makes "a.md" in "/work" and "/work/a.md" the same file. The zero byte, which no
    // real path holds, keeps session and path apart.
    const file = `${sessionId}\0${resolve(dirPath, filePath)}`;
    const known = idByFile.get(file);
    if (known && (await isBroughtForward(known))) return known;

    const id = crypto.randomUUID();
    function forget(): void {
      byId.delete(id);
      // A newer window may have taken over this file, and its entry must stay.
      if (idByFile.get(file) === id) idByFile.delete(file);
    }
    async function openNew(): Promise<DesktopWindow> {
      const window = await openWindow({
        query: `?${new URLSearchParams({ window: "detached-preview", previewId: id })}`,
        bounds: (workAreas) => placeInMiddle(workAreaAround(asking, workAreas)),
      });
      shareCore(asking, window);
      // The limit is bound to the session of the request, so the page cannot widen it by naming
      // another one.
      messages.limit(window, (name, args) => mayAskFor(sessionId, name, args));
      window.on("closed", forget);
      return window;
    }
    const window = openNew();
    // For a file without an entry nothing is awaited between the lookup and here, so a second
    // request at the same moment finds this one and shares its window.
    byId.set(id, { data: { ...request, id, title: basename(filePath) }, window });
    idByFile.set(file, id);
    // A failed opening leaves no entry behind, so the next request for the file starts afresh.
    await window.catch((error: unknown) => {
      forget();
      throw error;
    });
    return id;
  }

  messages.handle("preview:open-detached", async ({ window }, given) => {
    const request = wholeRequest(given);
    return request && open(window, request);
  });
  messages.handle("preview:get-detached-data", (_, id) => byId.get(id)?.data ?? null);
}

/** Null when it names no file of a session. Only known fields go on. */
function wholeRequest(given: unknown): DetachedPreviewRequest | null {
  if (!isRecord(given)) return null;
  // A missing session, file or folder makes the whole request null, while an unfit optional field
  // is just left out.
  const { sessionId, filePath, dirPath, gitRoot, baseRef, previewOnly, readOnly, basePaths, line } = given;
  if (!isName(sessionId) || !isName(filePath) || !isName(dirPath)) return null;
  return {
    sessionId,
    filePath,
    dirPath,
    ...(isName(gitRoot) && { gitRoot }),
    ...(isName(baseRef) && { baseRef }),
    ...(typeof previewOnly === "boolean" && { previewOnly }),
    ...(typeof readOnly === "boolean" && { readOnly }),
    ...(Array.isArray(basePaths) && { basePaths: basePaths.filter(isName) }),
    ...(typeof line === "number" && { line }),
  };
}

const isName = (value: unknown): value is string => typeof value === "string" && value !== "";

/** In the middle of the display, with the conversation still to be seen around it. */
export function placeInMiddle({ x, y, width: roomWide, height: roomHigh }: Rectangle): Rectangle {
  // A display of 1000 × 800 gives 880 × 688 at 60, 56. The lower bounds win over the room, so on a
  // very small display the window sticks out evenly on both sides.
  const width = Math.max(640, Math.min(1100, Math.floor(roomWide * 0.88)));
  const height = Math.max(480, Math.min(760, Math.floor(roomHigh * 0.86)));
  return { x: x + Math.round((roomWide - width) / 2), y: y + Math.round((roomHigh - height) / 2), width, height };
}
