import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import { desktopAPI } from "../../../lib/desktop-api";
import type { Store } from "../../../state";
import { agentStateOf, showAgentSession } from "../../../state/agents";
import { bindingAtomOf } from "../binding";

/** With what the session's next turn runs. Throws when none can. */
export function usableBinding(store: Store, sessionId: string) {
  const { status, runtime, channelId, modelId } = store.get(bindingAtomOf(sessionId));
  if (!status) throw new Error("正在加载渠道，请稍后重试");
  if (status === "channels_unreadable") throw new Error("模型渠道的配置无法读取，原因见设置");
  if (status !== "ok" || !channelId || !modelId) throw new Error("该会话绑定的模型不可用，请重新选择模型");
  return { runtime, channelId, modelId };
}

/**
 * For turns that the host begins by itself: it takes model and engine from their session, which may have been made before
 * there was a model.
 */
export async function bindModel(store: Store, sessionId: string): Promise<void> {
  const { runtime, channelId, modelId } = usableBinding(store, sessionId);
  const { updateRuntime, updateModel } = desktopAPI.composer.agent;
  const session = store.get(agentStateOf(sessionId).record);
  if (normalizeAgentRuntime(session?.agentRuntime) !== runtime) {
    showAgentSession(store, await updateRuntime(sessionId, runtime));
  }
  if (session?.channelId !== channelId || session.modelId !== modelId) {
    showAgentSession(store, await updateModel(sessionId, channelId, modelId));
  }
}
