/*
 * Opens live sockets to real WebSocket servers on loopback and checks how a line carries data,
 * proves that it is alive, ends, or fails to open. `openLine` sets up both ends of one line under
 * a faked interval clock, and `passMinutes` then drives the beats by hand. Tests that depend on
 * real time or on a failed opening build their own server and client.
 */
import { once } from "node:events";
import { createServer, type AddressInfo } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocketServer, type WebSocket } from "ws";
import { createHttpClient } from ".";

async function openLine({ autoPong }: { autoPong: boolean }) {
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1", autoPong });
  await once(server, "listening");
  // Must come before the socket opens, since the beat's interval is created then. Only intervals
  // are faked, so timeouts and the network go on in real time.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const client = createHttpClient({
    // Fails the opening if a proxy is asked for, which must not happen for this machine.
    proxyUrl: () => Promise.reject(new Error("asked for a proxy")),
    userAgent: "Riziro",
  });
  onTestFinished(async () => {
    vi.useRealTimers();
    // Closing the server does not end the lines that are already open.
    for (const one of server.clients) one.terminate();
    server.close();
    await client.close();
  });
  const heard: unknown[] = [];
  // Listens before the client connects, or the event could be missed.
  const connected = once(server, "connection");
  const line = await client.openSocket({
    url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}`,
    hear: (data) => heard.push(data),
    lost: (isBroken) => heard.push(isBroken ? "broken" : "ended"),
  });
  const [peer] = (await connected) as [WebSocket];
  return { line, peer, heard };
}

/** Each beat with time for the answer. */
async function passMinutes(count: number, peer: WebSocket): Promise<void> {
  // Three beats of 20 seconds make a minute.
  for (let beat = 0; beat < count * 3; beat++) {
    // Waits for "close" as well, because the beat that gives a line up sends no ping.
    const pinged = Promise.race([once(peer, "ping"), once(peer, "close")]);
    vi.advanceTimersByTime(20_000);
    await pinged;
    // This timeout is real and gives the pong time to come back before the next beat counts the
    // line as silent.
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}

test("text and bytes go both ways, and a line that answers stays open", async () => {
  const { line, peer, heard } = await openLine({ autoPong: true });
  const said = once(peer, "message");
  line.send("a");
  expect(String((await said)[0])).toBe("a");
  // Six beats, where a silent line would be given up at the third.
  await passMinutes(2, peer);
  peer.send("b");
  peer.send(Buffer.from([1, 2]));
  await expect.poll(() => heard).toEqual(["b", new Uint8Array([1, 2])]);
  const closed = once(peer, "close");
  line.close();
  await closed;
  // Closing it oneself adds no "ended": `lost` stays quiet after `close`.
  expect(heard).toHaveLength(2);
});

test("a line on which nobody answers any more is given up, and the other side is told", async () => {
  const { peer, heard } = await openLine({ autoPong: false });
  const closed = once(peer, "close");
  // Just enough: the first two beats ping and raise the count to 2, and the third finds it there
  // and gives up.
  await passMinutes(1, peer);
  await closed;
  expect(heard).toEqual(["broken"]);
});

test("who stood still itself does not take the other side for dead", async () => {
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  await once(server, "listening");
  const client = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro" });
  const lost = vi.fn();
  const connected = once(server, "connection");
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const line = await client.openSocket({ url, beatMs: 50, hear() {}, lost });
  const [peer] = (await connected) as [WebSocket];
  // Blocks the whole thread for 300 ms, the length of six beats. The server lives in the same
  // process, so no pong could be sent or heard meanwhile; counting by the clock would declare the
  // line dead.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 300);
  await Promise.race([once(peer, "ping"), once(peer, "close")]);
  expect(lost).not.toHaveBeenCalled();
  line.close();
  await client.close();
  server.close();
});

// `close` shakes hands first, so the end counts as clean; `terminate` just drops the connection.
test.each([
  ["ended", (peer: WebSocket) => peer.close()],
  ["broken", (peer: WebSocket) => peer.terminate()],
])("who is left learns how: %s", async (how, leave) => {
  const { peer, heard } = await openLine({ autoPong: true });
  leave(peer);
  await expect.poll(() => heard).toEqual([how]);
});

test("who is refused learns by which status", async () => {
  const server = new WebSocketServer({
    port: 0,
    host: "127.0.0.1",
    // Any other key is refused with 401 before the line opens, and that status must reach the
    // caller.
    verifyClient: ({ req }, answer) => answer(req.headers["x-key"] === "right", 401),
  });
  await once(server, "listening");
  const client = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro" });
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const open = (key: string) => client.openSocket({ url, headers: { "x-key": key }, hear() {}, lost() {} });
  await expect(open("wrong")).rejects.toMatchObject({ status: 401 });
  (await open("right")).close();
  await client.close();
  server.close();
});

test("an address where nobody listens any more is named", async () => {
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  await once(server, "listening");
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Opening and closing a server yields a port on which nobody listens now.
  await new Promise((resolve) => server.close(resolve));
  const client = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro" });
  await expect(client.openSocket({ url: `ws://${host}`, hear() {}, lost() {} })).rejects.toThrow(`${host} 拒绝连接`);
  await client.close();
});

test("who never answers is waited for as long as asked, however short the beat is", async () => {
  // Accepts the connection but never answers the request to open a WebSocket.
  const server = createServer((line) => line.on("error", () => {})).listen(0, "127.0.0.1");
  await once(server, "listening");
  const client = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro" });
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const lost = vi.fn();
  // Twenty beats would fit into the 200 ms, but beating starts only once the line is open. `lost`
  // stays silent too, as the rejection already tells the caller.
  const opening = client.openSocket({ url, beatMs: 10, answerTimeoutMs: 200, hear() {}, lost });
  await expect(opening).rejects.toThrow("长时间没有回答");
  expect(lost).not.toHaveBeenCalled();
  await client.close();
  server.close();
});
