import { isTaskEnd, promptTextOf } from "@riziro/shared/agent-messages";
import { normalizeAgentRuntime, type AgentSessionRecord } from "@riziro/shared/sessions";
import { toast } from "sonner";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { createAgentSession, type Store } from "../../../state";
import { agentStateOf, showAgentSession } from "../../../state/agents";
import { goalAtomOf } from "../../../state/goals/goals";
import { retryGoal } from "../goal/goal-command";
import { newMessage } from "./agent-message";
import { isOwnPrompt, lastCause } from "./own-prompts";
import { returnToComposer, submitAgentMessage } from "./send-draft";

/** With the names of its files, which lie where they lay. */
function lastPrompt(store: Store, sessionId: string): string | undefined {
  const prompt = store.get(agentStateOf(sessionId).messages).findLast(isOwnPrompt);
  return prompt && promptTextOf(prompt);
}

export async function retry(store: Store, sessionId: string): Promise<void> {
  const last = lastCause(store.get(agentStateOf(sessionId).messages));
  const goal = store.get(goalAtomOf(sessionId));
  if (goal && last?._goalIteration) return retryGoal(goal);
  // The prompt before a background task's end has been carried out, and must not be a second time.
  const isOwn = last && isOwnPrompt(last);
  const prompt = isOwn ? promptTextOf(last) : `${last && isTaskEnd(last) ? `${last.message}。` : ""}请接着处理。`;
  if (prompt) await submitAgentMessage(store, sessionId, newMessage(prompt));
}

/** The last prompt goes to a fresh session, which is told where the earlier talk lies. */
export async function retryInNewSession(store: Store, sessionId: string): Promise<void> {
  const source = store.get(agentStateOf(sessionId).record);
  const prompt = lastPrompt(store, sessionId);
  if (!source) return;
  if (!prompt) return void toast.info("这里还没有你发过的消息", { description: "可以直接新建会话，写下要做的事。" });
  const { workspaceId, channelId, modelId } = source;
  const id = await createAgentSession(store, { workspaceId, channelId, modelId });
  if (!id) return;
  const message = { ...newMessage(prompt), mentionedSessionIds: [sessionId] };
  try {
    showAgentSession(store, await copyChoices(source, id));
    if (await submitAgentMessage(store, id, message)) return;
  } catch (error) {
    toast.error("新会话没能沿用原来的设置，消息还没有发出", { description: failureText(error) });
  }
  returnToComposer(store, id, message);
}

/** Above all the mode: a prompt that was meant to ask first must not run unasked in the new session. */
async function copyChoices(source: AgentSessionRecord, id: string): Promise<AgentSessionRecord> {
  const { updateRuntime, rebindPreset, updatePermissionMode } = desktopAPI.composer.agent;
  let copy = await updateRuntime(id, normalizeAgentRuntime(source.agentRuntime));
  if (source.presetReference) copy = await rebindPreset(id, source.presetReference);
  const { permissionMode } = source;
  return permissionMode && permissionMode !== copy.permissionMode ? updatePermissionMode(id, permissionMode) : copy;
}
