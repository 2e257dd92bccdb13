/*
 * Plays a Core that refuses the common request for everything waiting, so that `pendingRequests`
 * has to ask session by session. Its answers name just `permissions`, which shows that missing
 * lists become empty ones. Any other failure must come through unchanged.
 */
import { expect, test } from "vitest";
import { pendingRequests } from "./pending-requests";
import type { CoreClient } from "../selection";

const nothing = { permissions: [], askUsers: [], exitPlans: [], goalProposals: [] };

test("an older Core is asked in each session what waits for the person", async () => {
  const ask: CoreClient["ask"] = async (asked) => {
    if ("type" in asked) throw new Error("unsupported command: pending_requests");
    const { operation, args } = asked.body as { operation: string; args: string[] };
    return operation === "agent:list-sessions" ? [{ id: "a" }, { id: "b" }] : { permissions: [`of ${args[0]}`] };
  };
  expect(await pendingRequests(ask)).toEqual({ ...nothing, permissions: ["of a", "of b"] });
  await expect(pendingRequests(() => Promise.reject(new Error("断开了")))).rejects.toThrow("断开了");
});
