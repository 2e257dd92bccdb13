/*
 * Draws the strip above an exploration branch and carries a reference to that branch back into the
 * draft of the session it came from. The header passes the parent id and the source message id on
 * to the button, which watches the parent's record and whether the branch has a conclusion of its
 * own yet. That answer comes from the branch's messages, while an effect fetches earlier history
 * until the source message is among them. A click sends nothing: it changes the parent's draft and
 * offers to open that session.
 */
import { mentionToken } from "@riziro/shared/quotes";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { atom, useAtomValue, useStore } from "jotai";
import { Compass, CornerUpLeft } from "lucide-react";
import { useEffect, useMemo } from "react";
import { notePlace } from "../../../lib/hands";
import { toast } from "../../../lib/toast";
import { openSession } from "../../../state";
import { agentDraftsAtom, agentStateOf, loadEarlier } from "../../../state/agents";
import { Button } from "../../../ui/button";
import { Tooltip } from "../../../ui/tooltip";
import { draftAtomOf } from "../../composer/draft";
import { BRANCH_TITLE, lastAssistantConclusion, SOURCE_LABEL } from "./exploration";

/** Above the messages of an exploration branch: where it comes from, and the way back. */
export function ExplorationBranchHeader({ session }: { session: AgentSessionRecord }) {
  const { id, title, explorationParentSessionId, explorationSourceMessageId, explorationSourceLabel } = session;
  // Both ids are needed: without the parent there is no draft to write to, and without the source
  // message no telling which replies are new in the branch.
  if (!explorationParentSessionId || !explorationSourceMessageId) return null;
  return (
    <header
      aria-label={BRANCH_TITLE}
      className="flex h-10 shrink-0 items-center gap-2 border-b border-line pr-2 pl-4 text-control"
    >
      <Compass aria-hidden className="size-4 shrink-0 text-primary" />
      <span className="one-line max-w-1/2 shrink-0 font-medium">{title || BRANCH_TITLE}</span>
      <span className="one-line min-w-0 flex-1 text-muted-foreground">· {explorationSourceLabel || SOURCE_LABEL}</span>
      <BringBackButton
        parentSessionId={explorationParentSessionId}
        branchSessionId={id}
        sourceMessageId={explorationSourceMessageId}
      />
    </header>
  );
}

interface BringBackProps {
  parentSessionId: string;
  branchSessionId: string;
  sourceMessageId: string;
}

function BringBackButton({ parentSessionId, branchSessionId, sourceMessageId }: BringBackProps) {
  const store = useStore();
  const parent = useAtomValue(agentStateOf(parentSessionId).record);
  const hasConclusion = useHasConclusion(branchSessionId, sourceMessageId);
  // This return stands below the hooks, so their order stays the same when the parent's record
  // goes away.
  if (!parent) return <span className="shrink-0 pr-2 text-caption text-muted-foreground">主线会话已删除</span>;

  function bringBack(): void {
    // The button is only dimmed, not disabled, so that a click too early still gets this
    // explanation.
    if (!hasConclusion) return void toast.info("探索分支还没有可带回的 Agent 结论");
    const draft = draftAtomOf(agentDraftsAtom, parentSessionId);
    const written = store.get(draft).trim();
    const reference = mentionToken({ kind: "session", id: branchSessionId });
    // The same branch gives the same reference, so a second click finds it in the draft and adds
    // nothing.
    if (written.includes(reference)) return void toast.info("该探索分支已经在主线草稿中");
    // A draft "abc" becomes "abc", a blank line and the reference; a blank draft becomes the
    // reference alone.
    store.set(draft, written ? `${written}\n\n${reference}` : reference);
    const goThere = () =>
      void openSession(store, { type: "agent", sessionId: parentSessionId, title: parent!.title }, notePlace());
    toast.success("已添加探索引用", {
      description: "分支 Tab 保持打开；主会话发送后 Agent 会读取该标记。",
      action: { label: "前往主线", onClick: goThere },
    });
  }

  return (
    <Tooltip
      text={hasConclusion ? "将探索后新增内容作为会话引用添加到主线草稿" : "完成一轮新的探索回复后即可带回"}
      side="bottom"
    >
      <span className={`shrink-0 ${hasConclusion ? "" : "opacity-50"}`}>
        <Button size="small" aria-label="把探索结论带回主线" icon={<CornerUpLeft />} onClick={bringBack}>
          带回主线
        </Button>
      </span>
    </Tooltip>
  );
}

/** Reads back through the branch's history until the message from which it set out is at hand. */
function useHasConclusion(sessionId: string, sourceMessageId: string): boolean {
  const store = useStore();
  const { messages, history } = agentStateOf(sessionId);
  // The atom is memoised because a new one on each render would mean a new subscription. It yields
  // a boolean, so further messages cause no render here until the answer flips.
  const hasConclusion = useMemo(
    () => atom((get) => lastAssistantConclusion(get(messages), sourceMessageId) !== ""),
    [messages, sourceMessageId],
  );
  const held = useAtomValue(history);
  useEffect(() => {
    // When a load changes `held`, the effect runs again and asks for the next stretch. It ends
    // once the source message is found or no earlier history is left.
    if (!held?.hasMore || held.messages.some(({ uuid }) => uuid === sourceMessageId)) return;
    loadEarlier(store, sessionId).catch((error: unknown) => console.warn("[探索分支] 读取更早的消息失败:", error));
  }, [store, sessionId, sourceMessageId, held]);
  return useAtomValue(hasConclusion);
}
