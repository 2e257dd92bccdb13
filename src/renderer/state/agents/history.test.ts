/*
 * Checks, against a mocked desktop API, how a partly resolved message is handled: `hydrateMessage`
 * stores the text that was found and names the paths that were not, while `wholeTextsOf` rejects
 * for the same message.
 */
import type { SDKMessage } from "@riziro/shared/messages";
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";
import { hydrateMessage, wholeTextsOf } from "./history";
import { agentStateOf } from "./session-state";

/**
 * Both mocked calls give this same revision, since `askCoreFor` throws when the two differ.
 */
const revision = "a".repeat(64);
vi.mock("../../lib/desktop-api", () => ({
  desktopAPI: {
    getAgentSessionSDKMessages: async () => ({ revision }),
    resolveAgentSessionMessagePayload: async () => ({
      revision,
      message: { type: "assistant", uuid: "m", message: { content: [{ type: "text", text: "读到的" }] } },
      issues: ["one", "two"].map((path) => ({ path, code: "BLOB_MISSING" })),
    }),
  },
}));

test("what a Core cannot find of a long message is missing, and what it has found is shown", async () => {
  const store = createStore();
  const sessionId = "core:far:s";
  // `_riziroBlobs` must not be empty, or `wholeTextsOf` would return the message unread; the uuid
  // is what `hydrateMessage` replaces by.
  const stored = {
    type: "assistant",
    uuid: "m",
    message: { content: [] },
    _riziroBlobs: [{}],
  } as unknown as SDKMessage;
  const { arrived } = agentStateOf(sessionId);
  store.set(arrived, [stored]);
  await hydrateMessage(store, sessionId, stored);
  expect(store.get(arrived)).toMatchObject([
    { message: { content: [{ text: "读到的" }] }, _unresolvedBlobs: ["one", "two"] },
  ]);
  await expect(wholeTextsOf(sessionId, stored)).rejects.toThrow("原文不可用");
});
