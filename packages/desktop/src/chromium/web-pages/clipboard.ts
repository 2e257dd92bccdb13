/*
 * Carries clipboard content between a browser and the host by way of one unseen page. What pages
 * copy comes out when the script in that page calls a binding with JSON; what the host writes goes
 * in as a call of the script's global fill. Both directions share one opening of the page, set off
 * by whichever of open and write is called first.
 */
import type { ViewClipboard } from "@riziro/shared/web-view";
import { createListeners } from "../../listeners";
import type { Release } from "../../runtime";
import type { DevToolsSession } from "../../devtools";
import type { Browser } from "../browser/browser-process";

export interface BrowserClipboard {
  /** A page has copied something. */
  onCopied(listener: (content: ViewClipboard) => void): Release;
  write(content: ViewClipboard): Promise<void>;
  /** Begins to listen. */
  open(): void;
}

const binding = "tellCopied";

/**
 * On Linux a browser out of sight has a clipboard of its own, where pages find nothing of the person's until they paste.
 * A page of the browser itself, which nobody sees, reads and fills it.
 */
export function createBrowserClipboard({ pipe }: Browser, openPage: () => Promise<DevToolsSession>): BrowserClipboard {
  const copied = createListeners<[ViewClipboard]>();
  // Kept as a promise, so calls that come while the page is still loading wait for the same page
  // instead of opening another.
  let opened: Promise<DevToolsSession> | undefined;

  async function begin(): Promise<DevToolsSession> {
    const page = await openPage();
    pipe.onEvent(({ name, payload }) => {
      if (name === "Runtime.bindingCalled" && payload.name === binding) {
        copied.call(JSON.parse(payload.payload) as ViewClipboard);
      }
    });
    await page.send("Page.enable");
    // Made before the navigation is sent, so that the load event cannot slip by unheard.
    const isLoaded = new Promise<void>((resolve) => {
      const end = pipe.onEvent(({ name }) => {
        if (name !== "Page.loadEventFired") return;
        end();
        resolve();
      });
    });
    await page.send("Page.navigate", { url: "chrome://version/" });
    await isLoaded;
    // The binding has to exist before the script runs, since the script looks at the clipboard at
    // once and may call it.
    await page.send("Runtime.addBinding", { name: binding });
    await page.send("Runtime.evaluate", { expression: script });
    return page;
  }

  return {
    onCopied: copied.add,
    // A failed opening is swallowed here and forgotten, so that a later call begins anew.
    open: () => void (opened ??= begin()).catch(() => (opened = undefined)),
    async write(content) {
      const page = await (opened ??= begin());
      const expression = `fill(${JSON.stringify(content)})`;
      await page.send("Runtime.evaluate", { expression, awaitPromise: true, userGesture: true });
    },
  };
}

/**
 * The outer braces keep all names but fill out of the global scope. While isOurs is set, and for
 * 200 ms after a write, look ignores changes, or the host's own content would come back as a copy.
 * Pictures travel as bare base64: of "data:image/png;base64,AAAA" only "AAAA" is sent.
 */
const script = `{
  const kinds = { text: "text/plain", html: "text/html" };
  let isOurs = false;
  globalThis.fill = async ({ picture, ...texts }) => {
    const parts = {};
    for (const [name, kind] of Object.entries(kinds)) if (texts[name]) parts[kind] = new Blob([texts[name]], { type: kind });
    if (picture) {
      const bytes = Uint8Array.from(atob(picture), (letter) => letter.charCodeAt(0));
      parts["image/png"] = new Blob([bytes], { type: "image/png" });
    }
    isOurs = true;
    if (Object.keys(parts).length) await navigator.clipboard.write([new ClipboardItem(parts)]);
    else await navigator.clipboard.writeText("");
    setTimeout(() => (isOurs = false), 200);
  };
  const look = async () => {
    if (isOurs) return;
    const content = {};
    for (const item of await navigator.clipboard.read()) {
      for (const [name, kind] of Object.entries(kinds)) {
        if (item.types.includes(kind)) content[name] = await (await item.getType(kind)).text();
      }
      if (item.types.includes("image/png")) {
        const reader = new FileReader();
        reader.readAsDataURL(await item.getType("image/png"));
        await new Promise((resolve) => (reader.onload = resolve));
        content.picture = reader.result.split(",")[1];
      }
    }
    if (Object.keys(content).length) ${binding}(JSON.stringify(content));
  };
  navigator.clipboard.addEventListener("clipboardchange", look);
  look(); // what was copied while this page was opening
}`;
