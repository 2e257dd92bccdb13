/*
 * Checks which existing draft askForAgentSession reports to the host as already written in. One
 * store with a single draft "s" goes through three states in turn, each adding another reason to
 * leave that draft alone.
 */
import type { DraftChange } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";
import { agentSessionsAtom } from "../agents/session-list";
import { agentStateOf } from "../agents/session-state";
import { agentWorkspacesAtom } from "../agents/workspaces";
import { askForAgentSession } from "./create-session";

const host = vi.hoisted(() => ({
  readDrafts: vi.fn(async (): Promise<DraftChange[]> => []),
  ensureProjectDraftAgentSession: vi.fn(async (...[, , , writtenId]: (string | undefined)[]) => writtenId),
}));
vi.mock("../../lib/desktop-api", () => ({ desktopAPI: host }));

// The queued message is there for the second call only, so the third "s" rests on the running
// stream alone.
test("a session whose first message is on its way, or waits, is not the place for another", async () => {
  const store = createStore();
  store.set(agentWorkspacesAtom, [{ id: "w" } as never]);
  store.set(agentSessionsAtom, [{ id: "s", draft: true, workspaceId: "w" } as AgentSessionRecord]);
  const written = () => askForAgentSession(store, { workspaceId: "w" }, true);
  expect(await written()).toBeUndefined();
  host.readDrafts.mockResolvedValueOnce([["s", { messages: [{}] }]]);
  expect(await written()).toBe("s");
  store.set(agentStateOf("s").stream, { running: true });
  expect(await written()).toBe("s");
});
