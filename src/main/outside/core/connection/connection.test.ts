/*
 * Tests a connection to a Core against a fake HTTP client and socket. `startCore` makes the fake,
 * which answers identity requests and socket commands by itself but leaves every other request
 * pending in `asked` until a test settles it. `connect` makes the connection with mocked ports. A
 * test opens the connection by `core.way` first, since that sets `core.line`, through which it
 * then plays the Core's events, tool requests and losses.
 */
import type { HttpAnswer, HttpClient, HttpRequest, SocketRequest } from "@riziro/desktop/network";
import {
  CORE_PROTOCOL_VERSION,
  LENDS_DESKTOP,
  type CoreEvent,
  type FrameToCore,
  type HostResponse,
} from "@riziro/shared/core";
import { expect, onTestFinished, test, vi } from "vitest";
import { createCoreConnection, type CoreWay } from "./index";

/** A way to a Core that says only what the test has it say. */
function startCore({ capabilities = [] as string[], isPaired = false } = {}) {
  const frames: FrameToCore[] = [];
  const asked: PromiseWithResolvers<HttpAnswer>[] = [];
  const bodies: { operationId?: string }[] = [];
  const core = { frames, asked, bodies, breaksAt: "", line: undefined as SocketRequest | undefined };
  const identity = { protocolVersion: CORE_PROTOCOL_VERSION, version: "1.0.0", coreId: "studio", capabilities };
  const http = {
    async send({ url, signal, body }: HttpRequest) {
      if (url.endsWith("/identity")) return answerOf(identity);
      if (body) bodies.push(JSON.parse(String(body)) as { operationId?: string });
      const answer = Promise.withResolvers<HttpAnswer>();
      // An aborted request rejects with the controller's reason, which is how reopening or closing
      // the connection reaches whoever still waits.
      signal?.addEventListener("abort", () => answer.reject(signal.reason));
      asked.push(answer);
      return answer.promise;
    },
    async openSocket(line: SocketRequest) {
      core.line = line;
      return {
        send(text: string) {
          const frame = JSON.parse(text) as FrameToCore;
          frames.push(frame);
          // The line is lost inside `send`, before any result, so the waiting command is rejected
          // by the loss and not by its 30-second timer.
          if (frame.type === core.breaksAt) return line.lost(true);
          if (!("commandId" in frame)) return;
          const result = { kind: "command_result", requestId: frame.commandId, ok: true, data: {} };
          // The result comes after `send` has returned. Its empty data asks for no snapshot and
          // brings no chat, so `open` succeeds without `restore` or `restoreChat`.
          queueMicrotask(() => line.hear(JSON.stringify(result)));
        },
        close() {},
      };
    },
  } as unknown as HttpClient;
  const way: CoreWay = { http, baseUrl: "https://core", token: "t0ken", isPaired };
  return Object.assign(core, { way });
}
const answerOf = (value: unknown) =>
  ({
    status: 200,
    readText: async () => ({ text: JSON.stringify(value), isComplete: true }),
  }) as Partial<HttpAnswer> as HttpAnswer;

function connect() {
  const lost = vi.fn();
  const hear = vi.fn<(event: CoreEvent) => void>();
  const serve = vi.fn(async () => ({ ok: true }) as HostResponse);
  return {
    lost,
    hear,
    serve,
    connection: createCoreConnection("studio", {
      hear,
      restore() {},
      restoreChat() {},
      lost,
      createHost: () => serve,
    }),
  };
}
const message = { route: "sendMessage", id: "s" } as const;

test.each(["resume_agent_events", "register_desktop_host"])(
  "a line that breaks at %s is not open",
  async (breaksAt) => {
    const core = startCore();
    const { connection, lost } = connect();
    core.breaksAt = breaksAt;
    await expect(connection.open(core.way)).rejects.toThrow();
    // Until the connection is ready, a loss is told to the opener alone, as a rejection. A failed
    // registration is only logged by the host, so `open` has to notice by itself that the line is
    // gone.
    expect([connection.isOpen, lost.mock.calls.length]).toEqual([false, 0]);

    core.breaksAt = "";
    await connection.open(core.way);
    core.line!.lost(true);
    expect([connection.isOpen, lost.mock.calls.length]).toEqual([false, 1]);
  },
);

test("what is on its way is answered after the person has left, and given up when another way has opened", async () => {
  const core = startCore();
  const { connection } = connect();
  await connection.open(core.way);
  const dead = connection.ask(message);
  // A message binds its session over the socket first. Without this wait the second `open` might
  // swap the requests before the message has gone out, and it would travel by the new way.
  await vi.waitFor(() => expect(core.asked).toHaveLength(1));
  await Promise.all([expect(dead).rejects.toThrow("连接中断过"), connection.open(core.way)]);

  const [late, never] = [connection.ask(message), connection.ask(message)];
  // The dead request keeps index 0, so `late` is 1 and `never` is 2.
  await vi.waitFor(() => expect(core.asked).toHaveLength(3));
  connection.hangUp();
  core.asked[1]!.resolve(answerOf("there"));
  expect(await late).toBe("there");
  connection.close();
  await expect(never).rejects.toThrow("已关闭");
});

test("what is created again after its answer was lost keeps its name", async () => {
  const core = startCore();
  const { connection } = connect();
  await connection.open(core.way);
  const create = async (answer?: HttpAnswer) => {
    const call = { route: "operation", id: "planning", body: { operation: "createTodo" }, isDoneOnce: true } as const;
    const asked = connection.ask(call);
    await vi.waitFor(() => expect(core.asked.length).toBeGreaterThan(0));
    // Taking the request out empties the list, so the wait above sees only the request of the next
    // call.
    const { resolve, reject } = core.asked.pop()!;
    if (answer) resolve(answer);
    else reject(new Error("the line broke"));
    await asked.catch(() => {});
  };
  await create();
  await create(answerOf({}));
  await create(answerOf({}));
  // A plain error leaves open whether the Core did it, so the name is kept for the same body. The
  // second call uses that name and is answered, which forgets it, and the third gets a new one.
  const [first, second, third] = core.bodies.map(({ operationId }) => operationId);
  expect([second === first, third === first]).toEqual([true, false]);

  // A night without the Core is no reason to forget, but a day with it is: then the person means another one.
  onTestFinished(() => void vi.useRealTimers());
  // Only `Date` is faked, so real timers still drive the waiting. The second call starts from the
  // faked time, which makes 24 hours in all.
  const sleep = () => vi.useFakeTimers({ now: Date.now() + 12 * 3_600_000, toFake: ["Date"] });
  await create();
  sleep();
  // Opening restarts one of two watches, and the shorter time counts: 12 hours since the loss but
  // almost none since opening is below the 10-minute limit. After the second sleep both show 12
  // hours, so the name is new.
  await connection.open(core.way);
  await create();
  sleep();
  await create(answerOf({}));
  const [lost, again, another] = core.bodies.slice(3).map(({ operationId }) => operationId);
  expect([again === lost, another === lost]).toEqual([true, false]);
});

test("a stop does not overtake the message that it is meant for", async () => {
  const core = startCore();
  const { connection } = connect();
  await connection.open(core.way);
  const sent = connection.ask(message);
  const stopped = connection.ask({ route: "operation", id: "sessions", behindMessageTo: "s" });
  // Only the message has gone out: the stop waits for its answer, though for 5 seconds at most.
  await vi.waitFor(() => expect(core.asked).toHaveLength(1));
  core.asked[0]!.resolve(answerOf("taken"));
  expect(await sent).toBe("taken");
  await vi.waitFor(() => expect(core.asked).toHaveLength(2));
  core.asked[1]!.resolve(answerOf({ result: "stopped" }));
  expect(await stopped).toBe("stopped");
});

test.each([
  ["its owner", {}, true],
  ["a guest", { isPaired: true }, false],
  ["a guest whose Core knows how to ask", { isPaired: true, capabilities: [LENDS_DESKTOP] }, true],
])("a Core may use the desktop of %s: %o, %s", async (_, options, isLent) => {
  const core = startCore(options);
  const { connection, serve } = connect();
  await connection.open(core.way);
  expect(core.frames.some(({ type }) => type === "register_desktop_host")).toBe(isLent);
  core.line!.hear(JSON.stringify({ kind: "host_request", request: { requestId: "r" } }));
  // The Core gets an answer either way; a guest without the capability is refused by the
  // connection itself.
  await vi.waitFor(() => expect(core.frames.at(-1)).toMatchObject({ response: { ok: isLent } }));
  expect(serve).toHaveBeenCalledTimes(isLent ? 1 : 0);
  // Another desktop may write in between.
  for (const _ of [1, 2]) void connection.ask(message).catch(() => {});
  // Each message binds its session before its request goes out, so with two requests here both
  // binds, if any, are already in `frames`.
  await vi.waitFor(() => expect(core.asked).toHaveLength(2));
  expect(core.frames.filter(({ type }) => type === "bind_desktop_host")).toHaveLength(isLent ? 2 : 0);
});

test("another way waits for the tool that is at work here", async () => {
  const core = startCore();
  const { connection, serve } = connect();
  await connection.open(core.way);
  const tool = Promise.withResolvers<HostResponse>();
  serve.mockReturnValue(tool.promise);
  core.line!.hear(JSON.stringify({ kind: "host_request", request: { requestId: "r" } }));
  const opening = connection.open(core.way);
  // Gives the new way time to get its socket and reach the wait for the running tool. The old line
  // stays open meanwhile, and no second resume is sent.
  await new Promise((resolve) => setTimeout(resolve, 20));
  const resumed = () => core.frames.filter(({ type }) => type === "resume_agent_events").length;
  expect([connection.isOpen, resumed()]).toEqual([true, 1]);
  tool.resolve({ ok: true } as HostResponse);
  await opening;
  expect(resumed()).toBe(2);
});

test("news say themselves what they are about, also when the Core has said so only beside them", async () => {
  const core = startCore();
  const { connection, hear } = connect();
  await connection.open(core.way);
  // The session is added only to payloads whose kind begins with `session_`.
  const deletion = { kind: "session_projection", operation: "delete" };
  const tell = (event: object) => core.line!.hear(JSON.stringify(event));
  tell({ kind: "agent_event", eventId: "a:1", sessionId: "s", payload: deletion });
  tell({ kind: "chat_event", eventId: "a:2", conversationId: "c", channel: "chat:stream:chunk", payload: {} });
  expect(hear.mock.calls.map(([event]) => "payload" in event && event.payload)).toEqual([
    { ...deletion, sessionId: "s" },
    { conversationId: "c" },
  ]);
});
