/*
 * Starts a real debug channel and speaks to it over HTTP as a script would: port and token come
 * from the file that the channel writes into a temporary folder. The one test walks from the start
 * through accepted and refused requests to the state after closing.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startDebugChannel, type DebugChannel } from "./index";

let configDir: string;
let channel: DebugChannel;

beforeEach(async () => {
  vi.spyOn(console, "info").mockImplementation(() => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
  configDir = await mkdtemp(join(tmpdir(), "riziro-debug-"));
});

afterEach(async () => {
  // The test has already closed the channel when it succeeds; a second close does not throw, and
  // after a failed check this one ends the server.
  channel.close();
  vi.restoreAllMocks();
  await rm(configDir, { recursive: true });
});

test("only a request with the token of this start reaches a route, until the host ends", async () => {
  const tokenPath = join(configDir, "debug-channel.json");
  // An older file with wider rights is there first, so the mode check below shows that writing
  // does not inherit 0o644.
  await writeFile(tokenPath, "{}", { mode: 0o644 });
  const fail = () => {
    throw new Error("缺少 sessionId");
  };
  channel = await startDebugChannel({ configDir, routes: { "POST /send": fail } });

  const { port, token, pid } = JSON.parse(await readFile(tokenPath, "utf8")) as Record<string, unknown>;
  if (process.platform !== "win32") expect((await stat(tokenPath)).mode & 0o777).toBe(0o600);
  expect(token).toMatch(/^[0-9a-f]{48}$/);
  expect(pid).toBe(process.pid);

  async function ask(method: string, path: string, sent = token): Promise<unknown[]> {
    const headers = { "x-riziro-debug-token": String(sent) };
    const response = await fetch(`http://127.0.0.1:${String(port)}${path}`, { method, headers });
    return [response.status, await response.json()];
  }
  // The query is cut off before the lookup, so "/health?now" finds "GET /health".
  expect(await ask("GET", "/health?now")).toEqual([200, { ok: true, pid, packaged: false }]);
  expect(await ask("GET", "/nowhere", "")).toEqual([401, { ok: false, error: "token 无效" }]);
  expect(await ask("GET", "/health", "0".repeat(48))).toEqual([401, { ok: false, error: "token 无效" }]);
  expect(await ask("POST", "/health")).toEqual([404, { ok: false, error: "未知路径" }]);
  expect(await ask("POST", "/send")).toEqual([400, { ok: false, error: "缺少 sessionId" }]);

  channel.close();
  await expect(ask("GET", "/health")).rejects.toThrow();
});
