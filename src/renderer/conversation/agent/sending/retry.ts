import { isTaskEnd, withPathsMoved, type SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import type { AgentMessage } from "@riziro/shared/waiting-messages";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { notePlace } from "../../../lib/hands";
import { toast } from "../../../lib/toast";
import { markCore, openSession, type Store } from "../../../state";
import { agentStateOf, agentWorkspacesAtom, isProjectFolder, showAgentSession } from "../../../state/agents";
import { goalAtomOf } from "../../../state/goals/goals";
import { retryGoal } from "../goal/goal-command";
import { newMessage, returnToComposer } from "./agent-message";
import { isOwnPrompt, lastCause, promptAgain } from "./own-prompts";
import { submitAgentMessage } from "./send-draft";

export async function retry(store: Store, sessionId: string): Promise<void> {
  const last = lastCause(store.get(agentStateOf(sessionId).messages));
  const goal = store.get(goalAtomOf(sessionId));
  if (goal && last?._goalIteration) return retryGoal(goal);
  // The prompt before a background task's end has been carried out, and must not be a second time.
  const isOwn = last && isOwnPrompt(last);
  const message = isOwn
    ? await again(sessionId, last)
    : newMessage(`${last && isTaskEnd(last) ? `${last.message}。` : ""}请接着处理。`);
  if (message) await submitAgentMessage(store, sessionId, message);
}

/** With the names of its files, which lie where they lay. */
async function again(sessionId: string, prompt: SDKMessage): Promise<AgentMessage | undefined> {
  try {
    return await promptAgain(sessionId, prompt);
  } catch (error) {
    toast.error("没能重试", { description: failureText(error) });
    return undefined;
  }
}

/** What the earlier session was sent is then the copy that the new one has got, and the agent changes only that. */
async function withOwnCopies(
  store: Store,
  prompt: AgentMessage,
  formerId: string,
  { id, workspaceId }: AgentSessionRecord,
): Promise<AgentMessage> {
  const workspace = store.get(agentWorkspacesAtom).find((each) => each.id === workspaceId);
  if (!workspace) return prompt;
  const folderOf = (sessionId: string) =>
    isProjectFolder(workspace)
      ? desktopAPI.getAgentSessionStoragePath(workspace.id, sessionId)
      : desktopAPI.getAgentSessionPath(workspace.id, sessionId);
  const [from, to] = await Promise.all([folderOf(formerId), folderOf(id)]);
  return from && to ? withPathsMoved(prompt, from, to) : prompt;
}

/** The last prompt goes to a fresh session, which is told where the earlier talk lies. */
export async function retryInNewSession(store: Store, sessionId: string): Promise<void> {
  const place = notePlace();
  const last = store.get(agentStateOf(sessionId).messages).findLast(isOwnPrompt);
  if (!last) return void toast.info("这里还没有你发过的消息", { description: "可以直接新建会话，写下要做的事。" });
  const prompt = await again(sessionId, last);
  if (!prompt) return;
  const isSameCore = markCore(store);
  try {
    const session = await desktopAPI.createSuccessorAgentSession(sessionId);
    if (!isSameCore()) return;
    showAgentSession(store, session);
    const { id, title } = session;
    if ((await openSession(store, { type: "agent", sessionId: id, title }, place)) !== "local") return;
    const message = { ...(await withOwnCopies(store, prompt, sessionId, session)), mentionedSessionIds: [sessionId] };
    if (!(await submitAgentMessage(store, id, message))) returnToComposer(store, id, message);
  } catch (error) {
    toast.error("没能新建会话，消息还没有发出", { description: failureText(error) });
  }
}
