/*
 * Runs the background saving of session messages against a real message store in a temporary
 * folder, with status changes collected as strings. Messages go in through `enqueue`, and `flush`
 * hurries waiting writes so that the tests need not sit through retry delays. Disk refusals are
 * provoked by a folder standing where a session's log file belongs.
 */
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { afterEach, beforeEach, expect, test } from "vitest";
import { resolveSessionStorePaths } from "../root";
import { createMessageStore, type MessageStore } from "./message-store";
import { createSessionPersistence, type SessionPersistence } from "./session-persistence";

let root: string;
let messages: MessageStore;
let persistence: SessionPersistence;
let statuses: string[];

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "riziro-saving-"));
  messages = createMessageStore(resolveSessionStorePaths(root));
  statuses = [];
  persistence = createSessionPersistence({ messages, onStatus: (id, status) => statuses.push(`${id} ${status}`) });
});
afterEach(async () => {
  // Closing first ends pending retries, so none of them writes into the folder while it is
  // removed.
  await persistence.close();
  rmSync(root, { recursive: true, force: true });
});

const prompts = (...texts: string[]): SDKMessage[] =>
  texts.map((text) => ({ type: "user", uuid: text, message: { content: text } }));
const uuids = async (id: string) => (await messages.read(id)).map(({ uuid }) => uuid);

test("messages can be read at once, in their order, and are made safe in the background", async () => {
  const receipts = ["1", "2", "3"].map((text) => persistence.enqueue("a", prompts(text)));
  expect(receipts.map((receipt) => receipt.accepted && receipt.watermark)).toEqual([1, 2, 3]);
  expect(await uuids("a")).toEqual(["1", "2", "3"]);
  expect(await persistence.flush(30_000)).toBe(true);
  // One "pending" and one "saved" for three batches: a status is told only when no other batch of
  // the session is waiting.
  expect([await uuids("a"), statuses]).toEqual([
    ["1", "2", "3"],
    ["a pending", "a saved"],
  ]);
});

test("what the disk refuses waits, is told, and is stored as soon as the disk takes it", async () => {
  const inTheWay = join(root, "agent-sessions", "a.jsonl");
  // Appending to a folder fails with an error code, which counts as a refusal to retry; errors
  // without a code fail the batch at once.
  mkdirSync(inTheWay, { recursive: true });
  persistence.enqueue("a", prompts("1"));
  persistence.enqueue("a", prompts("2"));
  persistence.enqueue("b", prompts("3"));
  expect(await persistence.flush(50)).toBe(false);
  await expect.poll(() => statuses).toEqual(expect.arrayContaining(["a failed", "b saved"]));
  expect(await uuids("b")).toEqual(["3"]);
  expect([...persistence.refusals().keys()]).toEqual(["a"]);

  rmSync(inTheWay, { recursive: true });
  // The flush cuts the current retry pause short, and batch "2" follows "1" in the session's
  // queue.
  expect(await persistence.flush(30_000)).toBe(true);
  expect([await uuids("a"), statuses.at(-1)]).toEqual([["1", "2"], "a saved"]);
  expect(persistence.refusals().size).toBe(0);
});

test("a message that can never be stored does not hold up the next one", async () => {
  const bad = persistence.enqueue("a", [{} as SDKMessage]);
  persistence.enqueue("a", prompts("good"));
  expect(bad.accepted && (await bad.completion)).toEqual({
    status: "failed",
    error: "INVALID_PAYLOAD: INVALID_MESSAGE",
  });
  // True although a batch failed: its completion was awaited above and is no longer among those
  // that `flush` looks at.
  expect(await persistence.flush(30_000)).toBe(true);
  expect(await uuids("a")).toEqual(["good"]);
});

test("closing gives up what is still refused and accepts nothing more", async () => {
  mkdirSync(join(root, "agent-sessions", "a.jsonl"), { recursive: true });
  const receipt = persistence.enqueue("a", prompts("1"));
  await persistence.close();
  // `close` wakes the waiting retry, and a refusal after closing is final, so the completion
  // settles instead of hanging.
  expect(receipt.accepted && (await receipt.completion).status).toBe("failed");
  expect(persistence.enqueue("a", prompts("2"))).toMatchObject({ accepted: false });
});
