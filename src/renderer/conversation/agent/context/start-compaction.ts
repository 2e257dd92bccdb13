import { COMPACT_COMMAND } from "@riziro/shared/waiting-messages";
import { toast } from "../../../lib/toast";
import type { Store } from "../../../state";
import { agentStateOf } from "../../../state/agents";
import { newMessage } from "../sending/agent-message";
import { refusalText, sendTurn } from "../sending/send-turn";

/** The session is busy from the moment that it is asked for, so a second click does nothing. */
export async function startContextCompaction(store: Store, sessionId: string): Promise<void> {
  if (store.get(agentStateOf(sessionId).isBusy)) return;
  try {
    await sendTurn(store, sessionId, newMessage(COMPACT_COMMAND));
  } catch (error) {
    console.error("[AgentView] /compact 发送失败:", error);
    toast.error("上下文压缩未启动", { description: refusalText(error, "请稍后重试，或先停止当前运行再压缩。") });
  }
}
