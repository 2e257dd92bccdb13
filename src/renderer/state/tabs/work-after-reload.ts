import { atom } from "jotai";
import type { Store } from "../core-target/core-target-atoms";
import {
  filePreviewStatesAtom,
  lastPreviewsAtom,
  withoutRequest,
  type FilePreviewState,
} from "../previews/preview-state";
import type { SplitGroup } from "./split-groups";
import { activeTabIdAtom, tabMruAtom, tabsAtom } from "./tab-atoms";
import { isSessionTab, isWorkTab, ownerOf, type TabRecord } from "./tab-record";
import { splitGroupsAtom } from "./work-surfaces";

/**
 * What a reload, or a look at another Core, must not take from its window: the files and terminals, the pairs, and what
 * is in front.
 */
interface OpenWork {
  readonly tabs: readonly TabRecord[];
  readonly activeTabId: string | null;
  readonly mru: readonly string[];
  readonly splitGroups: readonly SplitGroup[];
  readonly previews: readonly (readonly [string, FilePreviewState])[];
  readonly lastPreviews: readonly (readonly [string, FilePreviewState])[];
}

const openWorkAtom = atom((get) => ({
  tabs: get(tabsAtom),
  activeTabId: get(activeTabIdAtom),
  mru: get(tabMruAtom),
  splitGroups: get(splitGroupsAtom),
  previews: [...get(filePreviewStatesAtom)],
  lastPreviews: [...get(lastPreviewsAtom)],
}));

/** The window's own: it outlasts a reload, and no restart, which begins with the conversations alone. */
const keyOf = (core: string) => `riziro-open-work:${core}`;

/** So long a change may wait for others. A reload waits for none. */
const restMs = 200;

/** Keeps the work that is open as it changes, until the returned function is called. */
export function keepOpenWork(store: Store, core: string): () => void {
  let timer: number | undefined;
  function keep(): void {
    clearTimeout(timer);
    timer = undefined;
    sessionStorage.setItem(keyOf(core), JSON.stringify(store.get(openWorkAtom)));
  }
  const keepWhatWaits = () => void (timer !== undefined && keep());
  keep();
  const unsubscribe = store.sub(openWorkAtom, () => void (timer ??= window.setTimeout(keep, restMs)));
  window.addEventListener("pagehide", keepWhatWaits);
  return () => {
    keepWhatWaits();
    unsubscribe();
    window.removeEventListener("pagehide", keepWhatWaits);
  };
}

/** Puts back what was open, around the conversations that are there again. Null when this window had no work there yet. */
export function restoreOpenWork(store: Store, core: string): Pick<OpenWork, "activeTabId"> | null {
  const kept = JSON.parse(sessionStorage.getItem(keyOf(core)) ?? "null") as OpenWork | null;
  if (!kept) return null;
  store.set(tabsAtom, (tabs) => withKeptWork(tabs, kept.tabs));
  const ids = new Set(store.get(tabsAtom).map(({ id }) => id));
  store.set(tabMruAtom, kept.mru);
  store.set(
    splitGroupsAtom,
    kept.splitGroups.filter(({ leftTabId, rightTabId }) => ids.has(leftTabId) && ids.has(rightTabId)),
  );
  store.set(filePreviewStatesAtom, new Map(kept.previews.map(([id, preview]) => [id, withoutRequest(preview)])));
  store.set(lastPreviewsAtom, new Map(kept.lastPreviews.map(([id, preview]) => [id, withoutRequest(preview)])));
  return kept;
}

function withKeptWork(tabs: readonly TabRecord[], kept: readonly TabRecord[]): readonly TabRecord[] {
  const staysOpen = (tab: TabRecord) => (isWorkTab(tab) ? ownerOf(tabs, tab) !== undefined : !isSessionTab(tab));
  const again = kept.flatMap((tab) => tabs.find(({ id }) => id === tab.id) ?? (staysOpen(tab) ? tab : []));
  return [...again, ...tabs.filter((tab) => !again.includes(tab))];
}
