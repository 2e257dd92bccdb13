/*
 * Carries a chat over into a new agent session in one fixed order: create the session, have the
 * host migrate the messages, show the session, set its draft, open it. Each step needs the session
 * id from the first. Without agent defaults nothing is created at all.
 */
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { notePlace } from "../../../lib/hands";
import { toast } from "../../../lib/toast";
import { askForAgentSession, markCore, openSession, type Store } from "../../../state";
import { agentDefaultsAtom, agentDraftsAtom, agentStateOf, showAgentSession } from "../../../state/agents";
import { draftAtomOf } from "../../composer/draft";

/**
 * Opens a new agent session that knows what was said in the conversation, which stays as it is. Answers whether it came
 * to that; a failure is told, not thrown.
 */
export async function moveToAgent(store: Store, conversationId: string, firstDraft = ""): Promise<boolean> {
  if (!store.get(agentDefaultsAtom)) {
    toast.error("请先在设置中配置 Agent 渠道");
    return false;
  }
  // Both are taken before the first await, so they describe the moment of the call and not the one
  // after the host has answered.
  const [place, isCurrent] = [notePlace(), markCore(store)];
  try {
    const created = await askForAgentSession(store);
    const sessionId = created.id;
    // A failed migration takes the new session away again and then rethrows. If that deletion
    // fails too, it is merely logged, so the user reads the first error.
    const moved = await desktopAPI.migrateChatToAgent(conversationId, sessionId).catch(async (error: unknown) => {
      await desktopAPI
        .deleteAgentSession(sessionId)
        .catch((cause: unknown) => console.warn("[MigrateToAgentButton] 回滚空会话失败:", cause));
      throw error;
    });
    if (!isCurrent()) return false;
    showAgentSession(store, created);
    store.set(draftAtomOf(agentDraftsAtom, sessionId), firstDraft);
    const { title } = store.get(agentStateOf(sessionId).record) ?? created;
    await openSession(store, { type: "agent", sessionId, title }, place);
    toast.success("已切换到 Agent 模式", {
      description: moved?.isCleared ? "清除上下文之前的消息没有带过去" : "对话历史已迁移到新的 Agent 会话",
    });
    return true;
  } catch (error) {
    console.error("[MigrateToAgentButton] 迁移失败:", error);
    toast.error("切换到 Agent 模式失败", { description: failureText(error) });
    return false;
  }
}
