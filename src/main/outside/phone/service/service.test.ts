import { once } from "node:events";
import { connect as openSocket, type Socket } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { connect } from "../../../../../tools/phone";
import { freePort } from "../../../../../tools/testing/loopback-server";
import { createEventFeed } from "../events";
import { startService, type Service } from ".";
import type { Visits } from "./visit";

const deviceId = "desktop-1";
const record = vi.fn<Visits["record"]>();
const events = createEventFeed();
let service: Service;
let place: { url: string };

beforeEach(async () => {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const endpoints = [{ url: "ws://127.0.0.1:1/ws", scope: "lan" as const }];
  service = await startService("127.0.0.1", await freePort(), {
    deviceId: () => deviceId,
    profile: () => ({ schemaVersion: 1, deviceId, deviceName: "书房", endpoints, updatedAt: 1 }),
    events,
    record,
    pair: () => ({ bindingId: "b", credential: "secret" }),
    identify: (credential) => (credential === "secret" ? "b" : undefined),
    commands: async (_, __, heading) => JSON.stringify({ kind: "command_result", ...heading, ok: true }),
  });
  place = { url: `ws://127.0.0.1:${service.port}/ws` };
});
afterEach(async () => {
  await service.stop();
  events.clear();
  vi.restoreAllMocks();
  record.mockReset();
});

const enter = () => connect({ deviceId, credential: "secret" }, place);
const title = (number: number) => ({
  kind: "riziro_event" as const,
  event: { type: "title_updated" as const, title: String(number) },
});

test("a line that breaks twenty times loses and doubles no event", async () => {
  const phone = await enter();
  let told = 0;
  const run = setInterval(() => events.take("s", title(++told)), 2);
  for (let times = 0; times < 20; times++) {
    await pause(10);
    await phone.breakLine();
  }
  clearInterval(run);
  await vi.waitUntil(() => phone.events.length === told);
  expect(phone.events.map(({ payload }) => Number(payload.event!.title))).toEqual(
    Array.from({ length: told }, (_, index) => index + 1),
  );
  expect(phone.snapshots()).toBe(0);

  // Counted anew, and what came in between cannot be known.
  events.clear();
  await phone.breakLine();
  expect(phone.snapshots()).toBe(1);
  phone.leave();
});

test("strangers who come without end get nothing, and keep nobody out", async () => {
  const strangers = new Set<Socket>();
  const flood = setInterval(() => {
    for (let count = 0; count < 20; count++) {
      const stranger = openSocket(service.port, "127.0.0.1");
      strangers.add(stranger.on("error", () => {}).on("close", () => strangers.delete(stranger)));
    }
  }, 20);
  await pause(300);
  // On a mobile network each word takes its time.
  const slow = new WebSocket(place.url, "riziro-remote.v1");
  await once(slow, "open");
  await pause(500);
  slow.send(JSON.stringify({ type: "authenticate", deviceId, credential: "secret" }));
  const [welcome] = (await once(slow, "message")) as [Buffer];
  expect(welcome.toString()).toContain('"hello"');
  slow.send(JSON.stringify({ type: "list_sessions" }));
  await once(slow, "message");
  slow.terminate();
  clearInterval(flood);
  for (const stranger of strangers) stranger.destroy();
});

test("whoever guesses on and on does not fill the log", async () => {
  const guesses = Array.from({ length: 100 }, () => connect({ deviceId, credential: "guess" }, place));
  for (const guess of await Promise.allSettled(guesses)) expect(guess.status).toBe("rejected");
  expect(vi.mocked(console.info).mock.calls.length).toBeLessThan(10);
});

test.each([
  { sent: JSON.stringify({ type: "authenticate", deviceId, credential: "guess" }), end: "authentication failed" },
  {
    sent: JSON.stringify({ type: "authenticate", deviceId: "another", credential: "secret" }),
    end: "authentication failed",
  },
  { sent: JSON.stringify({ type: "list_sessions", deviceId }), end: "authentication failed" },
  { sent: "x".repeat(8193), end: "authentication failed" },
  { protocol: "another", sent: "", end: "unauthorized" },
])("a first frame that proves nothing ends the line: $sent", async ({ protocol = "riziro-remote.v1", sent, end }) => {
  const socket = new WebSocket(`${place.url}?token=x`, protocol === "another" ? [] : protocol);
  const closed = new Promise((resolve) => socket.once("close", (code, reason) => resolve(`${code} ${reason}`)));
  socket.once("open", () => socket.send(sent));
  expect(await closed).toBe(`4001 ${end}`);
  const kinds = record.mock.calls.map(([kind]) => kind);
  expect(kinds.includes("identity_rejected")).toBe(sent.includes("another") || false);
});
