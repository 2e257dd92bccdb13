import { goalAttentionNotice, type AgentGoal } from "@riziro/shared/goals";
import { draftInWords } from "@riziro/shared/quotes";
import { notePlace } from "../../lib/hands";
import { toast } from "../../lib/toast";
import { agentStateOf, refreshHistory } from "../agents";
import { readByLooking } from "../agents/unread";
import type { Store } from "../core-target/core-target-atoms";
import { openSession } from "../sessions/open-session";
import { seenSessionIdAtom } from "../tabs/work-surfaces";
import { isMainWindowAtom } from "../window/window-atoms";
import { followGoals } from "./goals";

/** Also shows what the host writes into a conversation when its goal begins or comes to a standstill. */
export function followGoalNews(store: Store): () => void {
  return followGoals(store, (goal, before) => {
    const { sessionId, id, status } = goal;
    const isKnown = before?.id === id;
    // The command that has set it up stands in front of its first turn.
    const isAtWork = isKnown && before.iteration > 0 && (status === "active" || status === "stopping");
    if (!isAtWork && store.get(agentStateOf(sessionId).history)) void refreshHistory(store, sessionId);
    if (!isKnown || before.status === status) return;
    if (store.get(seenSessionIdAtom) === sessionId) readByLooking(store);
    else if (store.get(isMainWindowAtom)) tellOfGoal(store, goal);
  });
}

const tones = { completed: "success", failed: "error" } as const;

/** In its own session the conversation says it, and the goal's bar. The host tells who looks at no window of ours. */
function tellOfGoal(store: Store, goal: AgentGoal): void {
  const { sessionId, status } = goal;
  const notice = goalAttentionNotice(goal);
  if (!notice) return;
  const title = store.get(agentStateOf(sessionId).record)?.title ?? "";
  const tell = toast[status in tones ? tones[status as keyof typeof tones] : "warning"];
  tell(status === "blocked" ? "Goal 受阻，补充信息后可恢复" : notice.title, {
    description:
      status === "budget_limited"
        ? "请在 Goal 卡片中增加预算后恢复；预算耗尽不代表目标已完成。"
        : draftInWords(notice.body),
    action: { label: "查看", onClick: () => void openSession(store, { type: "agent", sessionId, title }, notePlace()) },
  });
}
