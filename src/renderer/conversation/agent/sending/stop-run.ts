import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { toast } from "../../../lib/toast";
import { markCore, type Store } from "../../../state";
import { agentStateOf, childrenAtomOf, isAtWork, markStopping, settleRun } from "../../../state/agents";
import { returnFollowers } from "./send-draft";
import { callBack } from "./send-turn";

const stopsInFlight = new Set<string>();

/** Ends the run that is shown. Its requests stay on the screen until the host says that it has ended. */
export async function stopAgentRun(store: Store, sessionId: string): Promise<void> {
  // What had not left yet is all that was to be stopped.
  if (callBack(sessionId) || stopsInFlight.has(sessionId)) return;
  // The host knows nothing of it, and would take it for written after the stop.
  returnFollowers(store, sessionId);
  const { stream, isBusy } = agentStateOf(sessionId);
  const { running, runId, startedAt } = store.get(stream);
  const isSameCore = markCore(store);
  const helpers = store.get(childrenAtomOf(sessionId)).filter((child) => isAtWork(child) && child.parentSessionId);
  stopsInFlight.add(sessionId);
  markStopping(store, sessionId);
  try {
    const outcome = await desktopAPI.stopAgent(sessionId, running ? runId : undefined);
    if (helpers.length > 0) toast.info(`已同时停止 ${helpers.length} 个子会话`);
    if (!isSameCore() || !store.get(isBusy) || store.get(stream).startedAt !== startedAt) return;
    settleRun(store, sessionId);
    // One without an id had not begun, and the queue has its message again.
    if (outcome === "already_finished" && runId) toast.info("目标轮已结束或不再是当前运行");
  } catch (error) {
    if (!isSameCore()) return;
    console.error("[AgentView] 停止 Agent 未完成:", error);
    toast.error("停止 Agent 尚未确认", { description: failureText(error) });
  } finally {
    stopsInFlight.delete(sessionId);
  }
}
