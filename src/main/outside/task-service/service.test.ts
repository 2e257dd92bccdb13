import { existsSync, mkdtempSync, readFileSync } from "node:fs";
import { request } from "node:http";
import { connect, createServer, type AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTaskService } from ".";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { createSmallDisk } from "../../../../tools/torture/small-disk";

type Ports = Parameters<typeof createTaskService>[0];

/** The whole service with its page, over turns that never end. */
async function startService(parent = tmpdir()) {
  const folder = mkdtempSync(join(parent, "riziro-tasks-"));
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // Port 0 lets the system choose a free port, which this server then holds. The service is told
  // to use the same one, so its first start is bound to fail.
  const taken = createServer().listen(0, "127.0.0.1");
  await new Promise((resolve) => taken.once("listening", resolve));
  const { port } = taken.address() as AddressInfo;
  vi.stubEnv("RIZIRO_AGENT_FABRIC_PORT", String(port));
  const model = { id: "m", enabled: true };
  const service = createTaskService({
    agentId: "riziro",
    version: "1",
    paths: { config: join(folder, "agent-fabric.json"), folder },
    settings: () => ({ agentRuntime: "pi", agentChannelId: "c" }),
    findChannel: () => ({ name: "c", enabled: true, provider: "anthropic", models: [model] }),
    sessions: { createSession: () => ({ id: "s" }) } as unknown as Ports["sessions"],
    runs: {
      findRunByTrigger: () => undefined,
      follow: () => () => {},
      stop: async () => {},
      // The promise never settles, so the first task stays running for the whole test.
      runUnattended: () => new Promise<never>(() => {}),
    },
    children: { childrenEnded: async () => {}, stopChildren: () => {} },
  });
  const desktop = createMemoryDesktop();
  service.registerHandlers(desktop.messages);
  const { page } = await desktop.windows.open({ address: "app:///" });
  // The service is stopped before its folder goes, because stopping may still write there.
  onTestFinished(async () => {
    await service.stop();
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
    await removeFolder(folder);
  });

  // Called while the port is still held; its answer is what the first test looks at.
  const failed = await page.call("task-service:set-enabled", true);
  // The port is free only once close has called back, and the second start needs it.
  await new Promise((resolve) => taken.close(resolve));
  const { address } = await page.call("task-service:set-enabled", true);
  const { token } = await page.call("task-service:pair-client", "脚本");
  const submit = async (taskId: string, more: object = {}) => {
    const payload = { taskId, objective: "数", workspaceId: "w", policy: { workspaceMode: "read-shared" }, ...more };
    // The names come last, so a test can replace the objective or the whole policy through more,
    // but not these two. A policy given there has to state its own workspaceMode, as the default
    // one is not merged with it.
    const named = { ...payload, targetAgentId: "riziro", orchestratorAgentId: "脚本" };
    const response = await fetch(`http://${address}/v1/tasks`, {
      method: "POST",
      headers: { authorization: `Bearer ${token}` },
      body: JSON.stringify({ protocolVersion: "1.0", requestId: taskId, payload: named }),
    });
    return { status: response.status, ...((await response.json()) as { error?: { code: string; message: string } }) };
  };
  const read = async (taskId: string, readerToken = token) => {
    const headers = { authorization: `Bearer ${readerToken}` };
    return (await fetch(`http://${address}/v1/tasks/${taskId}`, { headers })).status;
  };
  return { folder, port, address: address!, token, failed, submit, read, page };
}

test("it says that its port is taken, and opens when that is free again", async () => {
  const { port, address, failed } = await startService();
  // The service stays enabled although it has no address: the wish and the outcome are reported
  // apart.
  expect(failed).toMatchObject({ isEnabled: true, address: undefined, failure: `端口 ${port} 已被其他程序占用` });
  expect(address).toBe(`127.0.0.1:${port}`);
});

test("no page reaches it, and no other name of this machine", async () => {
  const { port, token } = await startService();
  // Node's own request sends the headers as they are given, Host included, which fetch does not
  // promise. The body is drained with resume so that the connection is let go.
  const statusWith = (headers: Record<string, string>) =>
    new Promise((resolve) => {
      const asked = {
        host: "127.0.0.1",
        port,
        path: "/v1/agents",
        headers: { authorization: `Bearer ${token}`, ...headers },
      };
      request(asked, (response) => resolve(response.resume().statusCode)).end();
    });
  // The empty entry is the control: its 200 shows that each of the others is refused for its one
  // changed header. The last entry overrides the token with nothing.
  const tried: Record<string, string>[] = [
    {},
    { host: "evil.example" },
    { origin: "null" },
    { "sec-fetch-site": "cross-site" },
    { authorization: "" },
  ];
  expect(await Promise.all(tried.map(statusWith))).toEqual([200, 403, 403, 403, 403]);
});

test("a program that is let in under the name of a former one gets nothing of its tasks", async () => {
  const { submit, read, page, folder } = await startService();
  const queued = { policy: { workspaceMode: "read-shared", retryClass: "safe_to_retry" } };
  await submit("running", queued);
  await submit("waiting", queued);
  expect(await read("waiting")).toBe(200);

  // Nobody cancels tasks while the service is off, and at its next start those that wait would begin.
  await page.call("task-service:set-enabled", false);
  await page.call("task-service:revoke-client", "脚本");
  // Same name, but a new pairing with a new token. The read helper needs it passed in, since it
  // uses the first token otherwise.
  const { token = "" } = await page.call("task-service:pair-client", "脚本");
  await page.call("task-service:set-enabled", true);
  // The answer is 404, as for a task that does not exist, so the new program does not learn that
  // the ids are in use.
  expect([await read("running", token), await read("waiting", token)]).toEqual([404, 404]);
  // Changes of a task reach the disk some time after they happen in memory, so the file has to be
  // polled.
  await vi.waitUntil(() => readFileSync(join(folder, "tasks/waiting.json"), "utf8").includes('"cancelled"'));
});

test("what waits to change files does not begin when that right was taken back while the service was off", async () => {
  const { submit, page, folder } = await startService();
  // Without this right the writing tasks below would be turned away at once with
  // CAPABILITY_DENIED.
  await page.call("task-service:let-client-write", "脚本", true);
  await submit("running", { policy: { writeIntent: { paths: ["a"] } } });
  await submit("reads", { policy: { workspaceMode: "read-shared", retryClass: "safe_to_retry" } });
  expect(
    (await submit("writes", { policy: { writeIntent: { paths: ["b"] }, retryClass: "safe_to_retry" } })).status,
  ).toBe(201);

  await page.call("task-service:set-enabled", false);
  await page.call("task-service:let-client-write", "脚本", false);
  await page.call("task-service:set-enabled", true);
  const stored = (taskId: string) => readFileSync(join(folder, `tasks/${taskId}.json`), "utf8");
  // Once "reads" runs, the restart has got round to the waiting tasks, and "writes" can be checked
  // without another wait.
  await vi.waitUntil(() => stored("reads").includes('"running"'));
  expect(stored("writes")).toContain('"cancelled"');
});

test.each([
  ["is shut out", "task-service:revoke-client", "CALLER_NOT_PAIRED"],
  ["may no longer write", "task-service:let-client-write", "CAPABILITY_DENIED"],
] as const)("a program that %s while its request is on its way gets no task", async (_, channel, code) => {
  const { port, token, page, folder } = await startService();
  await page.call("task-service:let-client-write", "脚本", true);
  const policy = { writeIntent: { paths: ["a"] } };
  const payload = { taskId: "late", objective: "改", workspaceId: "w", policy, targetAgentId: "riziro" };
  const body = JSON.stringify({
    protocolVersion: "1.0",
    requestId: "late",
    payload: { ...payload, orchestratorAgentId: "脚本" },
  });
  const headers = { authorization: `Bearer ${token}` };
  // The body goes out in two pieces, with the change of rights between them, which fetch with a
  // finished string could not do.
  const sent = request({ host: "127.0.0.1", port, method: "POST", path: "/v1/tasks", headers });
  const answer = new Promise<string>((resolve) =>
    sent.once("response", (response) => void response.toArray().then((parts) => resolve(parts.join("")))),
  );
  sent.write(body.slice(0, 20));
  // Gives the headers and the first piece time to arrive, so that the request has begun while the
  // client still has its rights.
  await new Promise((resolve) => setTimeout(resolve, 100));
  // The false matters only to let-client-write; revoke-client needs just the name.
  await page.call(channel, "脚本", false);
  sent.end(body.slice(20));
  expect(await answer).toContain(code);
  expect(existsSync(join(folder, "tasks/late.json"))).toBe(false);
});

test("a body that never ends is cut off with a word, and thousands of requests are answered", async () => {
  const { port, token, submit } = await startService();
  const socket = connect(port, "127.0.0.1");
  let heard = "";
  socket.on("data", (data) => (heard += data));
  // The service cuts the connection while data is still being sent, and a socket error without a
  // listener would bring the test run down.
  socket.on("error", () => {});
  const isClosed = new Promise((resolve) => socket.once("close", resolve));
  const head = [
    "POST /v1/tasks HTTP/1.1",
    "Host: localhost",
    `Authorization: Bearer ${token}`,
    "Transfer-Encoding: chunked",
  ];
  socket.write(`${head.join("\r\n")}\r\n\r\n`);
  // 10000 is hexadecimal for 65,536 bytes. Sixteen chunks make exactly the 1,048,576 bytes of the
  // limit, and the seventeenth exceeds it.
  const chunk = `10000\r\n${" ".repeat(65_536)}\r\n`;
  // Stops adding while about a megabyte is unsent, so the test does not fill its own memory if the
  // service reads slowly.
  const pour = setInterval(() => socket.writable && socket.writableLength < 1_000_000 && socket.write(chunk), 1);
  await isClosed;
  clearInterval(pour);
  expect(heard).toContain("请求体超过 1048576 字节上限");

  const statuses: number[] = [];
  // Twenty rounds of 100 make 2,000 requests with different ids. Just 100 are expected to be
  // accepted, and the other 1,900 get 503 instead of hanging.
  for (let round = 0; round < 20; round++) {
    const answers = Array.from({ length: 100 }, (_, index) => submit(`t-${round}-${index}`));
    statuses.push(...(await Promise.all(answers)).map(({ status }) => status));
  }
  expect(Map.groupBy(statuses, (status) => status).get(201)).toHaveLength(100);
  expect(new Set(statuses)).toEqual(new Set([201, 503]));
});

test("a client that leaves its streams open keeps nobody else out", async () => {
  const { address, token, submit } = await startService();
  await submit("long");
  // fetch resolves as soon as the headers are there, so the stream stays open until leave aborts
  // it.
  const follow = async () => {
    const leaving = new AbortController();
    const { status } = await fetch(`http://${address}/v1/tasks/long/events`, {
      headers: { authorization: `Bearer ${token}` },
      signal: leaving.signal,
    });
    return { status, leave: () => leaving.abort() };
  };
  // One more than the 100 that are let in. After sorting, 200 right before 503 at the end means
  // that exactly one was refused.
  const streams = await Promise.all(Array.from({ length: 101 }, follow));
  expect(
    streams
      .map(({ status }) => status)
      .sort()
      .slice(-2),
  ).toEqual([200, 503]);
  expect((await submit("other")).status).toBe(201);
  streams.forEach(({ leave }) => leave());
  await vi.waitUntil(async () => (await follow()).status === 200);
});

test("a task that the disk does not take is refused, and what becomes of others is stored later", async ({ skip }) => {
  const disk = createSmallDisk();
  // Registered before startService adds its own cleanup. Vitest runs these in reverse order, so
  // the service stops before its disk disappears.
  onTestFinished(disk.remove);
  skip(!disk.isMounted, "a limit for the size of files would hit the test runner too");
  const { submit, address, token, folder } = await startService(disk.folder);
  await submit("first");
  const stored = () => readFileSync(join(folder, "tasks/first.json"), "utf8");
  await vi.waitUntil(() => stored().includes('"running"'));
  disk.fill(process.pid, 0);
  // Each character takes three bytes in UTF-8, so this task needs about 30,000 bytes.
  const objective = "长".repeat(10_000);
  expect(await submit("second", { objective })).toMatchObject({
    status: 500,
    error: { message: "任务没能保存：磁盘空间不足" },
  });
  const headers = { authorization: `Bearer ${token}` };
  await fetch(`http://${address}/v1/tasks/first/cancel`, { method: "POST", headers });
  disk.makeRoom(process.pid);
  // The same id is accepted now because a failed add gives it back. Storing this task also starts
  // the pending writes again, so the cancelled state of "first" need not wait for the retry timer.
  expect((await submit("second", { objective })).status).toBe(201);
  await vi.waitUntil(() => stored().includes('"cancelled"'));
});
