/*
 * Loads the branch tree of a conversation from the host and lets the user switch the main view to
 * another branch or delete a turn. The outer component owns loading, failure and retry; the inner
 * one turns the snapshot into turns, the turns into a layout, and hands that to the canvas.
 * Switching and deleting come back from the canvas as callbacks and are held off while a reply is
 * being generated. A change of the conversation's branch atom reloads the snapshot, which runs
 * through the same steps again.
 */
import type { BranchTreeSnapshot } from "@riziro/shared/messages";
import { useAtomValue, useStore } from "jotai";
import { CircleAlert, Network } from "lucide-react";
import { useCallback, useEffect, useMemo, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { useHostData } from "../../../lib/use-host-data";
import { requestFollowAtom } from "../../../timeline";
import { DeleteMessageDialog } from "../../../timeline/chat/message/delete-dialog";
import { Button } from "../../../ui/button";
import { EmptyState } from "../../../ui/empty-state";
import { StatusNotice } from "../../../ui/status-notice";
import { deleteMessage, showBranch } from "../message-actions";
import { stopReply } from "../sending/send-message";
import { chatStateOf } from "../state/chat-state";
import { TreeCanvas } from "./tree-canvas";
import { layoutConversationTree } from "./tree-layout";
import { useRoom } from "../../canvas/use-room";
import { buildConversationTurns, pathToTurn, type ConversationTurn } from "./turns";

/**
 * Shared by the toast for a refused action and the status line in the footer.
 */
const WAIT_FOR_REPLY = "正在生成回复，结束后才能切换或删除";

interface ConversationTreeProps {
  conversationId: string;
  /**
   * The question to begin at; without it the canvas picks its own start.
   */
  wantedId?: string;
  collapsedIds: ReadonlySet<string>;
  onToggleCollapse(userId: string): void;
}

/** Reads the tree when it appears, and again whenever the main view has got other messages. */
export default function ConversationTree(props: ConversationTreeProps) {
  const { conversationId } = props;
  const store = useStore();
  // Keeps its identity until the conversation changes, so that useHostData is not handed a new
  // loader at each render.
  const load = useCallback(() => desktopAPI.getBranchTree(conversationId), [conversationId]);
  const { value: tree, failure, isLoading, reload } = useHostData("对话节点图", load);
  // The effect returns what store.sub gives back, so the subscription ends on unmount or when the
  // conversation changes.
  useEffect(() => store.sub(chatStateOf(conversationId).branch, reload), [store, conversationId, reload]);

  // Checked before the tree, so a failed reload replaces a tree that was already on the screen.
  if (failure !== null) {
    const retry = (
      <Button isBusy={isLoading} onClick={reload}>
        重试
      </Button>
    );
    return <EmptyState icon={<CircleAlert />} title="加载失败" description={failure} action={retry} />;
  }
  return tree ? <LoadedTree {...props} tree={tree} /> : <StatusNotice isLoading message="加载中…" />;
}

function LoadedTree({ tree, collapsedIds, ...props }: ConversationTreeProps & { tree: BranchTreeSnapshot }) {
  const { conversationId } = props;
  const store = useStore();
  const isReplying = useAtomValue(chatStateOf(conversationId).isReplying);
  const turns = useMemo(() => buildConversationTurns(tree), [tree]);
  // Folding a turn changes collapsedIds alone, so the layout is computed anew while the turns are
  // kept.
  const layout = useMemo(() => layoutConversationTree(turns, collapsedIds), [turns, collapsedIds]);
  // The id of the question whose deletion awaits confirmation; undefined keeps the dialog closed.
  const [deletingId, setDeletingId] = useState<string>();
  // The canvas is not mounted until room holds a size, since it needs one to place its view.
  const { room, measure } = useRoom();
  const switching = useAction("没能切换分支", async (turn: ConversationTurn) => {
    const path = pathToTurn(tree, turn);
    // Awaited first: if it fails, neither the request to follow nor the success toast is reached.
    await showBranch(store, conversationId, path);
    store.set(requestFollowAtom, conversationId);
    toast.success(`主视图已切换 (${path.length} 条消息)`, { id: "tree" });
  });
  /** The host would stop the reply for it. That is for the user to decide. */
  const unlessReplying = (change: () => void) => (isReplying ? toast.info(WAIT_FOR_REPLY, { id: "tree" }) : change());

  // Stands after the hooks, which must run in each render, and upholds the canvas's demand for at
  // least one turn.
  if (layout.nodes.length === 0) return <EmptyState icon={<Network />} title="还没有对话轮次" />;
  return (
    <>
      <div ref={measure} aria-busy={switching.isBusy} className="relative min-h-0 flex-1 bg-card">
        {room && (
          <TreeCanvas
            {...props}
            tree={tree}
            layout={layout}
            room={room}
            onSwitch={(turn) => unlessReplying(() => switching.run(turn))}
            onDelete={(userId) => unlessReplying(() => setDeletingId(userId))}
          />
        )}
      </div>
      <footer className="flex min-h-11 shrink-0 items-center justify-between gap-3 border-t border-border px-5 py-2 text-caption text-muted-foreground">
        {isReplying ? (
          <>
            <span role="status">{WAIT_FOR_REPLY}</span>
            <Button size="small" onClick={() => stopReply(store, conversationId)}>
              停止回复
            </Button>
          </>
        ) : (
          "拖动平移，Ctrl + 滚轮缩放；方向键选择，Enter 切换，空格折叠，Delete 删除"
        )}
      </footer>
      {deletingId !== undefined && (
        <DeleteMessageDialog
          conversationId={conversationId}
          messageId={deletingId}
          onConfirm={() => deleteMessage(store, conversationId, deletingId)}
          onClose={() => setDeletingId(undefined)}
        />
      )}
    </>
  );
}
