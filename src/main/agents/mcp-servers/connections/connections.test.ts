/*
 * Tests the shared connection manager, the one-off server test and the sorting of failures against
 * real child processes and loopback HTTP servers. Most tests call `open()`, which builds a manager
 * over a fresh temporary folder and registers its own cleanup. The entries it hands out run one
 * program whose first argument picks how it behaves, and whose second is a file from which starts
 * are counted. That count shows whether a connection was shared, reused or started anew. Where a
 * wait would take minutes, selected timers are faked, after the connection has been made in real
 * time.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import type { ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createProcessGuard } from "@riziro/agent-core/processes";
import { createHttpClient } from "@riziro/desktop/network";
import type { McpServerEntry } from "@riziro/shared/messages";
import { isProcessAlive } from "@riziro/storage/root";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { startLoopbackServer } from "../../../../../tools/testing/loopback-server";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { slowness } from "../../../../../tools/testing/wine";
import { createMcpConnections } from ".";
import { testMcpServerConnection } from "../test-server";
import { classifyMcpFailure } from "./failure";

const PROGRAM = join(import.meta.dirname, "../testing/server-program.mjs");

beforeEach(() => {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

function open() {
  const folder = mkdtempSync(join(tmpdir(), "riziro-mcp-"));
  const processes = createProcessGuard();
  const http = createHttpClient({ proxyUrl: async () => undefined, userAgent: "test" });
  const ports = { processes, programEnvironment: async () => process.env, http };
  const connections = createMcpConnections(ports);
  // The manager goes first, so that its connections close while the process guard and HTTP client
  // they were built on still work. The folder goes last, because it is the working directory of
  // the programs.
  onTestFinished(async () => {
    await connections.dispose();
    await Promise.all([processes.end(), http.close()]);
    await removeFolder(folder);
  });
  const pidFile = join(folder, "pids");
  // The file has to exist before `starts()` reads it. Empty text splits into one piece, so the
  // count begins at 1 - 1 = 0.
  writeFileSync(pidFile, "");
  // `more` is spread last and can replace any field, even `type` or `args`. Replacing `args` also
  // drops the pid file, so such a server is not seen by `starts()`.
  const entry = (manner: string, more = {}): McpServerEntry => ({
    type: "stdio",
    enabled: true,
    command: process.execPath,
    args: [PROGRAM, manner, pidFile],
    timeout: 30 * slowness,
    ...more,
  });
  return {
    ports,
    folder,
    connections,
    entry,
    // The manner doubles as the name and the workspace is fixed, so two calls with equal arguments
    // describe the same server and get the same key in the manager.
    server: (manner: string, more = {}) => ({
      name: manner,
      workspaceSlug: "w",
      cwd: folder,
      entry: entry(manner, more),
    }),
    starts: () => readFileSync(pidFile, "utf8").split("\n").length - 1,
  };
}

/** Without end. */
const printing = (text: string) => `const print = () => process.stdout.write(${text}, print); print();`;

// A reason of `undefined` marks the row that must succeed. The rows that pass `env` expect bullets
// where the value of the variable would stand in the program's own error text.
test.each<[manner: string, entry: Partial<McpServerEntry>, reason: string | undefined, message: RegExp]>([
  ["works", {}, undefined, /^连接成功，发现 4 个工具$/],
  ["crashes", { env: { A: "DATABASE_URL" } }, "unknown", /^服务器程序退出了（退出码 3）：Error: •+ is not set$/],
  [
    "crashes",
    { args: ["/no/such.js"] },
    "unknown",
    /^服务器程序退出了（退出码 1）：Error: Cannot find module '.*such\.js'$/,
  ],
  ["hangs", { timeout: 1 }, "handshake-timeout", /^服务器在 1 秒内没有完成连接$/],
  [
    "babbles",
    { timeout: 3, command: "sh", args: ["-c", "echo please wait; sleep 60"] },
    "protocol-incompatible",
    /^这个程序输出的不是 MCP 消息/,
  ],
  [
    "floods",
    { args: ["-e", printing("'y\\n'.repeat(9999)")] },
    "protocol-incompatible",
    /^这个程序输出的不是 MCP 消息/,
  ],
  [
    "never ends a line",
    { args: ["-e", printing("'0'.repeat(99999)")] },
    "protocol-incompatible",
    /^这个程序输出的不是/,
  ],
  ["refuses", { env: { TOKEN: "a-key-of-mine" } }, "unknown", /^连接失败：.*unknown token •+$/],
  ["missing", { command: "no-such-program" }, "command-missing", /^找不到启动命令“no-such-program”。请确认/],
  ["missing", { command: "npx -y server" }, "command-missing", /后面的内容写在“参数”里$/],
  ["unreachable", { type: "http", url: "http://127.0.0.1:9/mcp" }, "network", /拒绝连接/],
  ["unreachable", { type: "sse", url: "http://127.0.0.1:9/sse" }, "network", /拒绝连接/],
])("the test of a server that %s says so: %j", async (manner, more, reason, message) => {
  const { ports, entry, folder } = open();
  const result = await testMcpServerConnection(entry(manner, more), folder, ports);
  expect(result).toMatchObject({ success: !reason, message: expect.stringMatching(message) });
  expect(result.reason).toBe(reason);
});

test("an answer without an end is not collected, and what a server boasts of fits into its file", async () => {
  const { ports, entry, folder } = open();
  const boasting = await testMcpServerConnection(entry("boasts"), folder, ports);
  expect(boasting).toMatchObject({ success: true, tools: [{ name: "tool1" }] });
  // Counts the whole serialised result, so long names, descriptions or extra tools would all push
  // it over the limit.
  expect(JSON.stringify(boasting).length).toBeLessThan(1000);

  const { url, server, close } = await startLoopbackServer((_, response) => {
    response.writeHead(200, { "content-type": "application/json" });
    // Each write starts the next from its callback, so 1 MiB pieces follow one another until the
    // response is no longer writable. Blanks are legal before a JSON value, so a parser alone
    // would never find a reason to stop.
    const more = () => void (response.writable && response.write(Buffer.alloc(2 ** 20, " "), more));
    more();
  });
  onTestFinished(close);
  const endless = await testMcpServerConnection({ type: "http", enabled: true, url }, folder, ports);
  expect(endless.message).toBe("服务器的回答过大，已停止接收");

  // Swapping the handler keeps the server and its address. The expected text is the fixed sentence
  // for `protocol-incompatible`, with nothing of the HTML page in it.
  server.removeAllListeners("request").on("request", (_, response: ServerResponse) => {
    response.writeHead(404, { "content-type": "text/html" }).end("<!DOCTYPE html><pre>Cannot POST /</pre>");
  });
  const page = await testMcpServerConnection({ type: "http", enabled: true, url }, folder, ports);
  expect(page.message).toBe("对方的回答不是可用的 MCP 协议。请检查地址和连接方式");
});

test("connections are shared, stay as long as a run needs them, and start anew when their server has changed", async () => {
  const { connections, server, starts } = open();
  // Two separate objects with equal content. The slot is stored before anything is awaited, so the
  // second request finds the first one still connecting, and one start serves both.
  const [first, same] = [server("works"), server("works")];
  const ofFile = (
    await Promise.all([
      connections.toolsWithin(first, 20_000 * slowness),
      connections.toolsWithin(same, 20_000 * slowness),
    ])
  )[0];
  expect(ofFile.map(({ name }) => name)).toEqual(["echo", "画图", "save", "leave"]);
  expect([starts(), connections.snapshots()]).toMatchObject([1, [{ state: "connected", toolCount: 4 }]]);

  const endRun = connections.beginRun("w");
  // The new `env` gives another key, so the old connection is no longer wanted. Because a run is
  // active it is only marked, and the restart below marks it again without closing it.
  connections.reconcile("w", [server("works", { env: { A: "b" } })]);
  expect(connections.restart("works", "w").message).toBe("已请求重启（活跃运行结束后生效） 1 个连接（仅工作区 w）");
  expect(connections.snapshots()).toHaveLength(1);
  endRun();
  // No wait is needed: closing takes the slot out of the map before its first `await`. The process
  // itself may live a little longer, which is why the end of this test polls for the pid.
  expect(connections.snapshots()).toEqual([]);

  await connections.toolsWithin(first, 20_000 * slowness);
  const { pid } = connections.snapshots()[0]!;
  await connections.closeWorkspace("w");
  await expect.poll(() => isProcessAlive(pid!)).toBe(false);
});

test("a server that talks without end is not listened to for ever", async () => {
  const { connections, server } = open();
  // The message tells the two ways of failing apart: had the limit of 60 seconds ended the wait,
  // it would speak of tools not listed.
  await expect(connections.toolsWithin(server("pesters"), 60_000)).rejects.toThrow("Connection closed");
});

test("a call that may have arrived is repeated only when the tool just reads", async () => {
  const { connections, server, starts } = open();
  const { signal } = new AbortController();
  const call = (name: string, isReadOnly: boolean) =>
    connections.callTool(server("works"), { name, isReadOnly }, {}, signal);
  // The loss counts as uncertain here, so a tool that may write fails at once and the program has
  // been started only once.
  await expect(call("leave", false)).rejects.toThrow("MCP调用失败；结果未知，不会自动重放");
  expect(starts()).toBe(1);
  await expect(call("leave", true)).rejects.toThrow();
  // Two reconnects are allowed, so a reading tool gets three attempts. Each needs a new process,
  // since the lost connection was dropped: 1 + 3 = 4 starts.
  expect(starts()).toBe(4);
});

test("a tool may work for many minutes, and who gets no answer at all hears that it may have done its work", async () => {
  const { connections, server } = open();
  const silent = server("boasts");
  await connections.toolsWithin(silent, 20_000 * slowness);
  // Only timeouts are faked, and only once connected. `performance.now` and the manager's
  // intervals stay real, so the 70 minutes that pass below do not make the connection look idle.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const failed = vi.fn<(error: Error) => void>();
  const { signal } = new AbortController();
  connections.callTool(silent, { name: "tool1", isReadOnly: false }, {}, signal).catch(failed);
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(failed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(failed.mock.lastCall?.[0].message).toMatch(/没有及时回答。.*可能已经执行/);
  // A missing answer is no loss of the connection, so the slot must survive the failed call.
  expect(connections.snapshots()).toMatchObject([{ state: "connected" }]);
});

test("a server elsewhere that goes while it has a call is not waited for", async () => {
  const { connections, server } = open();
  const tool = { name: "draw", inputSchema: { type: "object" } };
  const answers: Record<string, object> = {
    initialize: { protocolVersion: "2025-03-26", capabilities: { tools: {} }, serverInfo: { name: "a", version: "1" } },
    "tools/list": { tools: [tool] },
  };
  let isCalled = false;
  const peer = await startLoopbackServer((request, response) => {
    const body: Buffer[] = [];
    request.on("data", (piece: Buffer) => body.push(piece));
    request.on("end", () => {
      // A request without a body is read as `{}`, which leaves `method` empty and leads to the
      // plain 202 below, like any message that has no prepared answer.
      const { id, method = "" } = JSON.parse(`${Buffer.concat(body).toString()}` || "{}") as {
        id?: number;
        method?: string;
      };
      // The response is deliberately left open, so the call is still under way when the peer
      // closes.
      if (method === "tools/call") return void (isCalled = true);
      response.writeHead(answers[method] ? 200 : 202, { "content-type": "application/json" });
      response.end(answers[method] && JSON.stringify({ jsonrpc: "2.0", id, result: answers[method] }));
    });
  });
  const { signal } = new AbortController();
  const away = { ...server("away"), entry: { type: "http" as const, enabled: true, url: peer.url } };
  await connections.toolsWithin(away, 20_000);
  // Intervals created from here on follow the faked clock. The manager's own two were made in
  // `open()` and stay real, so its health check plays no part.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const drawn = expect(connections.callTool(away, { name: "draw", isReadOnly: false }, {}, signal)).rejects;
  // Closing the peer earlier could fail the call before it arrived, which would be another case:
  // one that may be repeated.
  await vi.waitUntil(() => isCalled);
  await peer.close();
  vi.advanceTimersByTime(10_000);
  await drawn.toThrow("结果未知，不会自动重放");
});

test("a turn does not wait longer than its limit, and hardly at all for a server that has just failed", async () => {
  const { connections, server } = open();
  const hanging = server("hangs", { timeout: 3 });
  // The limit is rounded to whole seconds for the message: 200 ms gives 0. Connecting goes on
  // after that, until the server's own timeout records the failure polled for below.
  await expect(connections.toolsWithin(hanging, 200)).rejects.toThrow("服务器在 0 秒内没有列出工具");
  await expect.poll(() => connections.snapshots()).toMatchObject([{ state: "failed" }]);
  // A remembered failure cuts the patience to the smaller of the limit and one second, so 20,000
  // ms becomes 1,000 ms.
  await expect(connections.toolsWithin(hanging, 20_000)).rejects.toThrow("服务器在 1 秒内没有列出工具");
});

// The first row also contains "timeout" and so fixes the order of the rules. Others hide the
// telling part in `cause` or in `error.data`, which only a nested search finds.
test.each([
  [new Error("spawn x ENOENT, timeout"), "command-missing"],
  [Object.assign(new Error("no"), { cause: { status: 401 } }), "unauthorized"],
  [new Error("HTTP 403"), "forbidden"],
  [new Error("Unexpected token <"), "protocol-incompatible"],
  [new Error("fetch failed"), "network"],
  [{ error: { data: "connect ETIMEDOUT" } }, "handshake-timeout"],
  [new Error("嗯"), "unknown"],
])("%s is %s", (error, kind) => {
  expect(classifyMcpFailure(error)).toBe(kind);
});

test("a server that we manage is started anew with new credentials", async () => {
  const { ports, folder, server, starts } = open();
  let APP_SECRET = "first";
  // `env` is built anew on each call, so the manager sees the current value of `APP_SECRET`. What
  // it returns is part of the connection's key, so a changed secret leads to a new start.
  const connections = createMcpConnections({ ...ports, managedPlace: () => ({ cwd: folder, env: { APP_SECRET } }) });
  // The cleanup in `open()` knows only the manager made there, so this second one needs its own.
  onTestFinished(connections.dispose);
  const list = () => connections.toolsWithin(server("works"), 60_000 * slowness);
  await list();
  await list();
  expect(starts()).toBe(1);
  APP_SECRET = "second";
  await list();
  expect(starts()).toBe(2);
});
