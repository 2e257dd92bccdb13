import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startDetached } from "../../processes";
import { createSystemServices } from "../../system";
import { dialogProgram } from "../../system/linux/dialogs";
import { hasDisplay } from "../../system/linux/programs";
import { browserFlags } from "./browser-flags";
import { findBrowser } from "./find-browser.mjs";

const UNSHOWN = -1;

interface WayOut {
  /** Of the button. */
  label: string;
  /** The same offer in words, for where there are no buttons. */
  byHand: string;
}

/**
 * Says on the screen why there will be no window: who started from a launcher has no terminal. Linux need not have a
 * program for boxes; then a browser of its own shows the words, and outlives this process. Resolves with true when the
 * person has chosen the way out.
 */
export async function showFailedStart(title: string, text: string, wayOut?: WayOut): Promise<boolean> {
  if (process.platform === "linux" && !hasDisplay()) return false;
  const { dialogs } = createSystemServices({ startCommand: [] });
  // A box of our own would need the very installation that has just failed.
  if (process.platform !== "linux" || dialogProgram()()) {
    const buttons = wayOut && [wayOut.label, "关闭"];
    const answer = await dialogs.showMessage({ kind: "error", title, text, buttons, unshownButton: UNSHOWN });
    // On Windows what failed may be the very library that shows boxes.
    if (answer !== UNSHOWN) return answer === 0 && wayOut !== undefined;
  }

  const browser = findBrowser();
  if ("problem" in browser) return false;
  const profileDirectory = temporaryProfile();
  const flags = browserFlags({ profileDirectory, proxyAddress: "127.0.0.1:1", isHeadless: false });
  const page = `--app=data:text/html;charset=utf-8,${encodeURIComponent(pageWith(title, wayOut ? `${text}\n\n${wayOut.byHand}` : text))}`;
  const words = [...flags, "--window-size=560,260", page];
  const showAndTidy = 'profile=$1; shift; "$@"; rm -rf "$profile"';
  if (process.platform === "win32") await startDetached(browser.path, words);
  else await startDetached("sh", ["-c", showAndTidy, "riziro", profileDirectory, browser.path, ...words]);
  return false;
}

/** In memory where that is possible: a full disk may be just what there is to say. */
function temporaryProfile(): string {
  try {
    return mkdtempSync("/dev/shm/riziro-notice-");
  } catch {
    return mkdtempSync(join(tmpdir(), "riziro-notice-"));
  }
}

function pageWith(title: string, text: string): string {
  const escaped = (words: string) => words.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  return `<!doctype html><html lang="zh-CN" translate="no" style="color-scheme: light dark"><title>${escaped(title)}</title>
<meta name="google" content="notranslate">
<body style="margin: 24px; font: 14px/1.7 system-ui"><h1 style="font-size: 16px">${escaped(title)}</h1>
<p style="white-space: pre-wrap; overflow-wrap: anywhere">${escaped(text)}`;
}
