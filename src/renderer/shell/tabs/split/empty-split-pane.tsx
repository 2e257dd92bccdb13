/*
 * Fills the side of a pair that has no tab. It offers a menu of tabs, of which the chosen one is
 * dropped into the empty side, and a button that dissolves the pair. Without candidates the menu
 * still opens, and tells the person to open a session first.
 */
import { useAtomValue, useStore } from "jotai";
import { Columns2 } from "lucide-react";
import {
  dissolveSplitGroup,
  dropIntoSplit,
  splitGroupsAtom,
  tabsAtom,
  tabsForEmptySide,
  type SplitGroup,
} from "../../../state";
import { Button } from "../../../ui/button";
import { EmptyState } from "../../../ui/empty-state";
import { Menu, MenuItem } from "../../../ui/menu";
import { TabKindIcon } from "../tab-kinds";

/** The side of a pair whose tab has gone, with what else could stand there. */
export function EmptySplitPane({ group }: { group: SplitGroup }) {
  const store = useStore();
  const tabs = useAtomValue(tabsAtom);
  const candidates = tabsForEmptySide(useAtomValue(splitGroupsAtom), tabs, group.focusedTabId);
  // Looking at the left side is enough, because a pane draws this only when it has no tab itself:
  // with a tab on the left, the empty side must be the right one.
  const side = group.leftTabId ? "right" : "left";
  return (
    <div className="grid h-full place-items-center">
      <EmptyState
        icon={<Columns2 />}
        title="这一栏还空着"
        description="把一个会话标签拖到这里，或从下面选一个"
        action={
          <div className="flex flex-col items-center gap-2">
            <Menu trigger={<Button>选择会话</Button>}>
              {candidates.map((tab) => (
                <MenuItem
                  key={tab.id}
                  icon={<TabKindIcon tab={tab} />}
                  onSelect={() => dropIntoSplit(store, tab.id, side)}
                >
                  {tab.title}
                </MenuItem>
              ))}
              {candidates.length === 0 && (
                <p className="px-2 py-1 text-muted-foreground">没有其他已打开的会话，先从左侧栏打开一个</p>
              )}
            </Menu>
            <Button kind="quiet" onClick={() => dissolveSplitGroup(store, group)}>
              解散分栏
            </Button>
          </div>
        }
      />
    </div>
  );
}
