/*
 * Plays a message whose fate is unknown against Cores that show it in their log after a given
 * number of looks, or never. The two Cores of each case are the one now selected and the one it
 * was sent to, and only one of them knows the message. The waits are real, 250 ms before each
 * look.
 */
import { expect, test } from "vitest";
import { hasArrived } from "./has-arrived";
import type { CoreClient, CoreTargets } from "./selection";

/** A Core that writes the message into its log before the look with this number. */
function coreThatKnowsItAt(look: number): CoreClient {
  // Counted across calls: with 3, two looks find an empty page and the third finds the message.
  let looks = 0;
  const ask = async () => ({ messages: ++looks >= look ? [{ uuid: "m" }] : [] });
  return { capabilities: [], ask };
}
const never = coreThatKnowsItAt(Infinity);

// The target decides whom to ask. With "studio" still selected it is the present client; with
// "other" it is the one the message was sent to.
test.each([
  ["the Core has taken it and writes it a little later", "studio", coreThatKnowsItAt(3), never],
  ["the person has turned to another Core meanwhile", "other", never, coreThatKnowsItAt(1)],
])("a message has arrived when %s", async (_, targetId, client, before) => {
  const selection = { targetId, generation: 1, owner: "remote-core", coreId: targetId, client } as const;
  const targets = { selection: () => selection } as Partial<CoreTargets> as CoreTargets;
  const to = { targetId: "studio", client: before };
  const sent = { name: "agent:send-message", args: [{ sessionId: "s", uuid: "m" }], to } as const;
  expect(await hasArrived(targets, sent)).toBe(true);
});

test("nobody looks for what is no message", async () => {
  // The targets are an empty object, so a look at the selection would throw: false has to come
  // before that.
  const list = { name: "agent:list-sessions", args: [], to: { targetId: "studio", client: never } } as const;
  expect(await hasArrived({} as CoreTargets, list)).toBe(false);
});
