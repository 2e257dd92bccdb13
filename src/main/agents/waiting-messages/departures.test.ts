/** Moments that last too short to be met with a real agent. */
import type { AgentSendRequest, AgentSessionRecord, PlacedFile } from "@riziro/shared/messages";
import { beforeEach, expect, test, vi } from "vitest";
import { createDepartures } from "./departures";
import { createLists } from "./lists";
import { createProgress } from "./progress";

const SESSION = "s";
const stored = new Map<string, unknown>();
/**
 * Stands in for whoever runs the session. Only the two calls that the tests delay, refuse or count
 * are mocks.
 */
const host = {
  saveFiles: async () => [],
  attachFile: async () => {},
  getSession: vi.fn(async () => ({}) as AgentSessionRecord),
  send: vi.fn(async (_: AgentSendRequest) => {}),
  join: async () => {},
};
const place = vi.fn(async (): Promise<PlacedFile | undefined> => undefined);
const tellPerson = vi.fn();

beforeEach(() => {
  stored.clear();
  vi.clearAllMocks();
  // Clearing mocks forgets their calls but not their implementations, so a refusal set for good by
  // one test would reach the next.
  host.send.mockImplementation(async () => {});
});

async function begin(...texts: string[]) {
  const lists = createLists(
    {
      read: async (_, key) => stored.get(key) ?? null,
      write: async (_, changes) => changes.forEach(([key, value]) => stored.set(key, value)),
    },
    () => {},
  );
  const progress = createProgress({ isRunning: () => false, changed: () => {} });
  const departures = createDepartures(
    {
      heldFiles: { place, forget: async () => {} },
      hostOf: () => host,
      // Without an owner a session is not busy, so messages go out as new turns through send and
      // not join.
      ownerOf: () => undefined,
      tellPerson,
    },
    { lists, progress },
  );
  // Each text is also the message's id, which is why leavingSince can be asked with it.
  await lists.change(SESSION, () => texts.map((text) => ({ id: text, text, attachments: [] })));
  // Only allows messages to follow. Nothing leaves until a test calls departures.goOn.
  progress.goOn(SESSION);
  return { lists, progress, departures, left: async () => (await lists.read(SESSION)).map(({ text }) => text) };
}
const sent = () => host.send.mock.calls.map(([{ userMessage }]) => userMessage);

test("a stop calls back what is still on its way to the agent", async () => {
  const { progress, departures, left } = await begin("一");
  const reached = Promise.withResolvers<AgentSessionRecord>();
  // Keeps the departure between its finished request and host.send, the last point where a stop
  // can still hold it back.
  host.getSession.mockReturnValueOnce(reached.promise);
  departures.goOn(SESSION);
  await vi.waitUntil(() => host.getSession.mock.calls.length === 1);
  // Progress must stop before the call back: the aborted departure tries the next message again,
  // and would send it if the session still went on.
  progress.stop(SESSION);
  departures.callBack(SESSION, undefined);
  // The abort has already settled the race, so the session that arrives now is ignored.
  reached.resolve({} as AgentSessionRecord);
  await vi.waitUntil(() => departures.leavingSince("一") === undefined);
  expect([sent(), await left(), tellPerson.mock.calls]).toEqual([[], ["一"], []]);
});

test("a message that is stopped while its files are on their way waits again at once", async () => {
  const { lists, progress, departures, left } = await begin();
  const file = { id: "f", filename: "片.mp4", mediaType: "video/mp4", size: 4, localPath: "held:s/f" };
  await lists.change(SESSION, () => [{ id: "一", text: "一", attachments: [file] }]);
  const placing = Promise.withResolvers<PlacedFile>();
  place.mockReturnValueOnce(placing.promise);
  departures.goOn(SESSION);
  await vi.waitUntil(() => place.mock.calls.length === 1);
  progress.stop(SESSION);
  departures.callBack(SESSION, undefined);
  // The file is still being placed here, so this passes only if the departure ends without waiting
  // for it.
  await vi.waitUntil(() => departures.leavingSince("一") === undefined);
  placing.resolve({ filename: "片.mp4", path: "/片.mp4" });
  // That nothing is sent cannot be waited for, so the late file gets 20 ms in which it could cause
  // a sending.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect([sent(), await left(), tellPerson.mock.calls]).toEqual([[], ["一"], []]);
});

test("a message that somebody was quicker than stays the first, and goes then", async () => {
  // Only the first try is refused. The second comes after the 250 ms pause and succeeds.
  host.send.mockRejectedValueOnce(new Error("AGENT_SESSION_BUSY: 上一条消息仍在处理中"));
  const { departures, left } = await begin("一", "二");
  departures.goOn(SESSION);
  await vi.waitUntil(() => host.send.mock.calls.length === 2);
  // Both tries carry the first message, so the second one did not overtake it.
  expect(sent()).toEqual(["一", "一"]);
  // The message leaves the list only after send has resolved, so the count may drop a little
  // later.
  await vi.waitUntil(async () => (await left()).length === 1);
  expect(tellPerson).not.toHaveBeenCalled();
});

test("what the host refuses is told once, stays, and lets the others rest", async () => {
  // Refuses every try, so a repeated sending or a second notice would show up in the calls below.
  host.send.mockRejectedValue(new Error("AGENT_CHANNEL_DISABLED: 渠道已停用"));
  const { progress, departures, left } = await begin("一", "二");
  departures.goOn(SESSION);
  await vi.waitUntil(() => tellPerson.mock.calls.length > 0);
  expect(tellPerson.mock.calls).toEqual([[SESSION, "渠道已停用"]]);
  // The refused message keeps its place before the other, and the session no longer goes on by
  // itself.
  expect([sent(), await left(), progress.goesOn(SESSION)]).toEqual([["一"], ["一", "二"], false]);
});
