import { atom, useAtomValue } from "jotai";
import { useMemo } from "react";
import { namesApart } from "../../lib/paths";
import { remembered } from "../../lib/remembered";
import { isSessionTab, isWorkTab, type SessionType, type TabRecord } from "./tab-record";

/** In the order of the tab bar. Every change stores a new list. */
export const tabsAtom = atom<readonly TabRecord[]>([]);
export const activeTabIdAtom = atom<string | null>(null);
/** Keys of tabs (`mruKeyOf`), the most recently used first. */
export const tabMruAtom = atom<readonly string[]>([]);

/** Of tabs that show files, by their ids: files of one name are told apart. */
const fileTitlesAtom = atom((get) => {
  const files = get(tabsAtom).flatMap(({ id, type, filePath }) =>
    type === "preview" && filePath ? { id, filePath } : [],
  );
  const names = namesApart(files.map(({ filePath }) => filePath));
  return new Map(files.map(({ id, filePath }) => [id, names.get(filePath)!]));
});
/** As the tab shows it beside the others. */
export function useTabTitle({ id, title }: TabRecord): string {
  return useAtomValue(useMemo(() => atom((get) => get(fileTitlesAtom).get(id) ?? title), [id, title]));
}

export const activeTabAtom = atom((get) => get(tabsAtom).find(({ id }) => id === get(activeTabIdAtom)));

/** The conversation or agent session to which the active tab belongs. */
export const currentSessionIdAtom = atom((get) => {
  const tab = get(activeTabAtom);
  return tab && (isSessionTab(tab) || isWorkTab(tab)) ? tab.sessionId : null;
});

/** Which kind of sessions the sidebar lists, and "new" creates: that of the last tab that showed one. */
export const appModeAtom = remembered<SessionType>("riziro-app-mode", "chat", (mode) => mode === "agent");
