import type { TodoActivation } from "@riziro/shared/messages";
import type { NotedPlace } from "../../lib/hands";
import { sendWhenReady } from "../agents";
import { showAgentSession } from "../agents/session-list";
import type { Store } from "../core-target/core-target-atoms";
import { buildTodoAgentPrompt } from "../rules/todo-prompt";
import { openSession } from "../sessions/open-session";

/** The session that was made for a todo opens, and its agent begins. */
export async function startTodoSession(
  store: Store,
  { todo, session }: TodoActivation,
  place: NotedPlace,
): Promise<void> {
  showAgentSession(store, session);
  const { id, title, agentRuntime } = session;
  await openSession(store, { type: "agent", sessionId: id, title }, place);
  // The agent gets the built prompt, the person shorter words: empty notes are filtered out, so
  // that no blank lines trail the title.
  sendWhenReady(store, {
    sessionId: id,
    message: buildTodoAgentPrompt(todo.id, agentRuntime, todo),
    shownText: [`处理 Todo「${todo.title}」`, todo.notes].filter(Boolean).join("\n\n"),
  });
}
