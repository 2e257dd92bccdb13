import { atom } from "jotai";
import { flushSync } from "react-dom";
import { toast } from "../../lib/toast";
import { onCatalogChanged } from "../catalog-changes";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { followHost } from "../../lib/follow-host";
import { createLatestValueQueue } from "../../lib/latest-value-queue";
import type { Store } from "../core-target/core-target-atoms";

/** The user's notes as Markdown. A view writes here what the user types; it is saved by itself. */
export const scratchPadContentAtom = atom("");

/** Until then nobody may write there: notes that could not be read are not empty ones. */
export const scratchPadLoadedAtom = atom(false);
/** Why they could not be read. */
export const scratchPadFailureAtom = atom<string | null>(null);
/** True while changes cannot be saved. They are tried again, and stay on the screen. */
export const scratchPadSaveFailedAtom = atom(false);
/** Raise it to read the notes anew. */
export const scratchPadRefreshTriggerAtom = atom(0);

const pauseMs = 500;
const retryMs = 5_000;
const longText = 1_000_000;
const longestWaitMs = 5_000;

/** Loads the notes, saves what the user changes, and shows what other windows have written. */
export function keepScratchPad(store: Store): () => void {
  /** What the host has of this window's text; it needs that to leave alone what other windows wrote. */
  let base = "";
  let hasMissedChange = false;
  /** The unsaved text for which a close was refused: who closes again gives it up. */
  let warnedOf: string | undefined;
  let reload = () => {};
  let timer: number | undefined;
  let savedAt = 0;

  const queue = createLatestValueQueue(async (text: string) => {
    const before = base;
    base = text;
    if (await desktopAPI.saveScratchPad(text, before)) return;
    base = before;
    throw new Error("not saved");
  });

  async function save(): Promise<void> {
    timer = undefined;
    savedAt = Date.now();
    try {
      await queue.flush();
      store.set(scratchPadSaveFailedAtom, false);
      if (hasMissedChange) reload();
    } catch (error) {
      console.error("[ScratchPad] 保存失败", error);
      store.set(scratchPadSaveFailedAtom, true);
      timer ??= window.setTimeout(() => void save(), retryMs);
    }
  }
  function changed(): void {
    const text = store.get(scratchPadContentAtom);
    if (!store.get(scratchPadLoadedAtom) || (text === base && !queue.hasPending())) return;
    queue.replace(text);
    // Notes with pictures are long: saved while somebody types, they would hold up the keys.
    if (text.length > longText && Date.now() - savedAt < longestWaitMs) {
      clearTimeout(timer);
      timer = undefined;
    }
    timer ??= window.setTimeout(() => void save(), pauseMs);
  }
  function closing(event: Event): void {
    const text = store.get(scratchPadContentAtom);
    if (!queue.hasPending() || desktopAPI.saveScratchPadSync(text, base)) return;
    console.error("[ScratchPad] 保存失败");
    if (text === warnedOf) return;
    warnedOf = text;
    event.preventDefault();
    toast.error("草稿纸没能保存，窗口没有关闭", {
      description: "磁盘可能已满。请腾出空间，或先把内容复制到别处。再次关闭将放弃这些修改。",
      duration: Infinity,
      closeButton: true,
    });
  }

  const releases = [
    followHost<string>({
      name: "ScratchPad",
      load: desktopAPI.loadScratchPad,
      subscribe(_, reloadText) {
        reload = reloadText;
        const ends = [onCatalogChanged("scratch-pad", reload), store.sub(scratchPadRefreshTriggerAtom, reload)];
        return () => ends.forEach((end) => end());
      },
      take(text) {
        // What the user is typing comes first; the host puts both together.
        hasMissedChange = queue.hasPending();
        if (hasMissedChange) return;
        base = text;
        // An editor must show it before the next key: that would else write over what others have written.
        flushSync(() => store.set(scratchPadContentAtom, text));
        store.set(scratchPadLoadedAtom, true);
        store.set(scratchPadFailureAtom, null);
      },
      failed(error) {
        console.error("[ScratchPad] 初始化失败:", error);
        store.set(scratchPadFailureAtom, failureText(error));
      },
    }),
    store.sub(scratchPadContentAtom, changed),
  ];
  window.addEventListener("riziro:closing", closing);
  return () => {
    releases.forEach((release) => release());
    window.removeEventListener("riziro:closing", closing);
    clearTimeout(timer);
    if (queue.hasPending()) void save();
  };
}
