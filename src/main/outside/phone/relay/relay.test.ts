import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { createHttpClient } from "@riziro/desktop/network";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocketServer, type WebSocket } from "ws";
import { createRelay } from ".";
import { createEventFeed } from "../events";
import type { Ticket } from "./connection";

async function start(ticket: () => Promise<Ticket | undefined>) {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // Port 0 lets the system choose a free one, which can be read only after `listening`.
  const server = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  await once(server, "listening");
  const lines: { socket: WebSocket; origin: string | undefined; frames: Record<string, unknown>[]; end?: string }[] =
    [];
  server.on("connection", (socket, { headers }) => {
    const line: (typeof lines)[number] = { socket, origin: headers.origin, frames: [] };
    lines.push(line);
    socket.on("message", (data) => void line.frames.push(JSON.parse(String(data)) as Record<string, unknown>));
    socket.on("close", (code, reason) => (line.end = `${code} ${reason.toString()}`));
  });
  const http = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro/test" });
  const events = createEventFeed();
  const relay = createRelay({
    url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}/remote/ws`,
    headers: { origin: "https://riziro.test" },
    openSocket: http.openSocket,
    ticket,
    events,
    running: () => ["at-work"],
    // The answer to a `read_file` command holds 100,000 characters of three bytes each. These
    // 300,000 bytes exceed the 262,144 that a frame may have.
    commands: async (sent, __, heading) => {
      const content = JSON.stringify(sent).includes("read_file") ? "长".repeat(100_000) : "";
      return JSON.stringify({ kind: "command_result", ...heading, ok: true, content });
    },
  });
  // The relay stops first: if the server closed while it was still started, it would schedule
  // another connection.
  onTestFinished(async () => {
    relay.stop();
    events.clear();
    server.close();
    await http.close();
    vi.restoreAllMocks();
  });
  return { relay, events, lines };
}

test("a phone hears and commands through the relay, and the line follows its ticket", async () => {
  let issued = 0;
  // The first ticket expires at once, so the time left less the 15-second margin is negative and
  // is raised to the minimum of one second. The second leaves about 45 seconds, so no renewal
  // falls due soon after. `ticket` has to stand before `expiresAt`, because it raises the count
  // that the latter reads.
  const { relay, events, lines } = await start(async () => ({
    ticket: `t${++issued}`,
    expiresAt: Date.now() + (issued === 1 ? 0 : 60_000),
  }));
  relay.start();
  // The second start has to change nothing; otherwise a parallel line would spoil the count at the
  // end.
  relay.start();
  await vi.waitUntil(() => lines[0]?.frames.length === 2);
  const [first] = lines;
  expect(first!.origin).toBe("https://riziro.test");
  expect(first!.frames).toMatchObject([{ kind: "relay_auth", ticket: "t1" }, { kind: "hello" }]);

  events.take("s", { kind: "riziro_event", event: { type: "title_updated", title: "新" } });
  // Too large for a frame, so it must leave no trace among those counted below.
  relay.tell({ kind: "chat_event", text: "长".repeat(100_000) });
  first!.socket.send("no frame");
  first!.socket.send(JSON.stringify({ type: "restore_agent_streams", _cmdId: "1", sessionIds: ["at-work", "idle"] }));
  first!.socket.send(JSON.stringify({ type: "list_sessions", _cmdId: "2" }));
  first!.socket.send(JSON.stringify({ type: "read_file_as_data_url", _cmdId: "3" }));
  // Six are `relay_auth`, `hello`, the event, the restored streams and two command results. The
  // oversized news and the text that is no JSON add none.
  await vi.waitUntil(() => first!.frames.length === 6);
  expect(first!.frames.slice(2)).toMatchObject([
    { kind: "agent_event", sessionId: "s" },
    { kind: "agent_streams_restored", requestId: "1", requiresSnapshot: true, sessions: [{ sessionId: "at-work" }] },
    { kind: "command_result", commandId: "2", ok: true },
    { kind: "command_result", commandId: "3", ok: false },
  ]);

  await vi.waitUntil(() => lines[1]?.frames[0]?.ticket === "t2");
  expect(first!.end).toBe("4001 refreshing relay ticket");
  relay.stop();
  await vi.waitUntil(() => lines[1]!.end !== undefined);
  expect(lines).toHaveLength(2);
});

// `stop` marks the pending attempt as over, so when the ticket comes at last, `connect` returns
// before it opens a socket.
test("without an account nobody asks the relay, and a stop leaves no line behind", async () => {
  const asked = Promise.withResolvers<Ticket | undefined>();
  const { relay, lines } = await start(() => asked.promise);
  relay.start();
  relay.stop();
  asked.resolve({ ticket: "late", expiresAt: Date.now() + 60_000 });
  // Leaves time for a connection opened by mistake to reach the server.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(lines).toEqual([]);
});
