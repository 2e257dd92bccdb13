/*
 * Offers the toolbar button and the resizable sheet in which the conversation's tree is drawn.
 * Whether it is open lives in a shared atom, which can also name the question to begin at; the
 * button sets none. The tree's code is loaded on first use.
 */
import { useAtom } from "jotai";
import { Network } from "lucide-react";
import { lazy, Suspense, useEffect, useState } from "react";
import { remembered } from "../../../lib/remembered";
import { IconButton } from "../../../ui/icon-button";
import { Sheet } from "../../../ui/sheet";
import { openedTreeAtom } from "./opened-tree";

const ConversationTree = lazy(() => import("./conversation-tree"));

const widthAtom = remembered("riziro-tree-sheet-width", 560);

/** The button for the toolbar, and the sheet with all branches of the conversation that it opens. */
export function TreeSheet({ conversationId }: { conversationId: string }) {
  const [opened, setOpened] = useAtom(openedTreeAtom);
  const [width, setWidth] = useAtom(widthAtom);
  // Kept outside the sheet's content, so folds outlast closing and reopening it.
  const [collapsedIds, setCollapsedIds] = useState<ReadonlySet<string>>(new Set());
  // Does its work on unmount alone, so no tree stays marked as open once this component is gone.
  useEffect(() => () => setOpened(null), [setOpened]);

  function toggleCollapse(userId: string) {
    const next = new Set(collapsedIds);
    // delete answers false when the id was not in the set, and then it is added. The copy gives
    // React a new object to notice.
    if (!next.delete(userId)) next.add(userId);
    setCollapsedIds(next);
  }
  return (
    <>
      <IconButton
        label="对话节点树"
        tooltipSide="bottom"
        aria-haspopup="dialog"
        icon={<Network />}
        onClick={() => setOpened({ conversationId })}
      />
      <Sheet
        isOpen={opened?.conversationId === conversationId}
        onClose={() => setOpened(null)}
        icon={<Network aria-hidden />}
        title="对话节点图"
        description="一个圆形节点 = 一轮完整对话（你 + 助手回复）。悬停节点查看内容，点击切换主视图分支。"
        width={width}
        onWidthChange={setWidth}
      >
        <Suspense>
          <ConversationTree
            conversationId={conversationId}
            wantedId={opened?.messageId}
            collapsedIds={collapsedIds}
            onToggleCollapse={toggleCollapse}
          />
        </Suspense>
      </Sheet>
    </>
  );
}
