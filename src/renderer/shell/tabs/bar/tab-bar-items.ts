import { atom } from "jotai";
import { mainSurfaceTabsAtom, shownSplitGroupsAtom, sidesOf, type SplitGroup, type TabRecord } from "../../../state";

/** What stands in the tab bar: a tab, or the tabs of a pair as one. */
export interface TabBarItem {
  readonly id: string;
  readonly tabIds: readonly string[];
  readonly group?: SplitGroup;
}

/** A pair stands where its first tab does. */
export function buildTabBarItems(tabs: readonly TabRecord[], groups: readonly SplitGroup[]): TabBarItem[] {
  return tabs.flatMap(({ id }) => {
    const group = groups.find((each) => sidesOf(each).includes(id));
    if (!group) return [{ id, tabIds: [id] }];
    const tabIds = tabs.filter((tab) => sidesOf(group).includes(tab.id)).map((tab) => tab.id);
    return tabIds[0] === id ? [{ id, tabIds, group }] : [];
  });
}

export const tabBarItemsAtom = atom((get) => buildTabBarItems(get(mainSurfaceTabsAtom), get(shownSplitGroupsAtom)));
