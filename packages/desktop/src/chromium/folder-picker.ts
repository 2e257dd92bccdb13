/**
 * The browser's own way to a folder, for a system that has no other. A page gets only a handle without a path, but the
 * browser notes the path among its preferences, to begin there next time.
 */
import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import { UnavailableError, type DesktopWindow, type Dialogs } from "../runtime";
import type { DevToolsPipe } from "./browser/devtools-pipe";
import { openHiddenPage } from "./browser/hidden-page";
import type { PageTarget } from "./browser/page-arrivals";

const PREFERENCES = "chrome://prefs-internals/";
const LOOKS = 100;

export function withBrowserFolderPicker(dialogs: Dialogs, targetOf: (window: DesktopWindow) => PageTarget): Dialogs {
  return {
    ...dialogs,
    openFiles: (options) =>
      dialogs.openFiles(options).catch((error: unknown) => {
        if (!(error instanceof UnavailableError) || !options.directories || !options.window) throw error;
        return pickFolder(targetOf(options.window), error);
      }),
  };
}

async function pickFolder({ browser, sessionId }: PageTarget, failure: Error): Promise<string[]> {
  // A name of its own, so that an earlier choice is never taken for this one.
  const id = randomUUID().replaceAll("-", "");
  const { result } = await browser.pipe.session(sessionId).send("Runtime.evaluate", {
    expression: `showDirectoryPicker({ id: "${id}" }).then(() => "chosen", (error) => error.name)`,
    userGesture: true,
    awaitPromise: true,
  });
  if (result.value === "AbortError") return [];
  const path = result.value === "chosen" ? await notedPath(browser.pipe, id) : undefined;
  if (!path) throw failure;
  return [path];
}

async function notedPath(pipe: DevToolsPipe, id: string): Promise<string | undefined> {
  const page = await openHiddenPage(pipe, PREFERENCES);
  try {
    const noted = new RegExp(`${id}":\\s*\\{[^]*?"path":\\s*("(?:[^"\\\\]|\\\\.)*")`);
    for (let look = 0; look < LOOKS; look++, await pause(50)) {
      const text = await page.session
        .send("Runtime.evaluate", { expression: "document.body?.textContent" })
        .catch(() => {});
      const path = noted.exec(String(text?.result.value))?.[1];
      if (path) return JSON.parse(path) as string;
    }
    return undefined;
  } finally {
    page.close();
  }
}
