/** A phone reaches the desktop over the person's own server. The tunnel program is one of ours here. */
import { execFileSync } from "node:child_process";
import type { TunnelAction, TunnelStatus } from "@riziro/shared/messages";
import { afterEach, expect, test, vi } from "vitest";
import { connect, fromElsewhere, pair } from "../../../tools/phone";
import { scan } from "../../../tools/phone/scan";
import { freePort } from "../../../tools/testing/loopback-server";
import { startTunnelReleases } from "../../../tools/tunnel-service";
import { startAgentHost, until, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

// Takes the tunnel through its whole life on a real host: set up, install, start, a phone that
// pairs, a moved port and the end. A second test offers a forged download. Both get their act
// function from start, which fills the shared releases and host, and afterEach ends these two
// after each test.
provideHome({ RIZIRO_REMOTE_HOST: "127.0.0.1" });

const version = "0.71.0";
const remotePort = await freePort();
const settings = {
  serverAddr: "127.0.0.1",
  serverPort: 7000,
  remotePort,
  authToken: "a'b\"$(c)",
  serverVersion: version,
  startOnLaunch: false,
  trustedCaFile: "",
};
let releases: Awaited<ReturnType<typeof startTunnelReleases>>;
let host: AgentHost;
afterEach(async () => {
  await host.end();
  await releases.close();
});

async function start(isForged = false) {
  releases = await startTunnelReleases(version, { isForged });
  // This replaces the addresses from provideHome, and has to happen before the host starts.
  vi.stubEnv("RIZIRO_ADDRESSES", releases.addresses);
  host = await startAgentHost("pi");
  return (action: TunnelAction, input?: unknown) =>
    host.page.call("remote:frp", action, input) as Promise<TunnelStatus>;
}

test.skipIf(process.platform !== "linux")("a phone scans, and comes through the tunnel", async () => {
  const act = await start();
  // Starting is refused twice, first while mobile mode is off and then while no client is
  // installed.
  await expect(act("start")).rejects.toThrow("请先开启移动模式");
  await host.page.call("settings:set-kelvo-mode-port", await freePort());
  await host.page.call("settings:set-kelvo-mode-enabled", true);
  expect(await act("check")).toMatchObject({ recommendedVersion: version });
  await act("generate", settings);
  await expect(act("start")).rejects.toThrow("请安装与 frps 相同的客户端版本");
  expect(await act("install", version)).toMatchObject({ installedVersion: version, readiness: "tunnel_ready" });
  expect(JSON.stringify(await act("status"))).not.toContain("$(c)");

  const command = String(await act("deployment-instructions-text"));
  // What the terminal runs, and what that shell reads.
  const [, ...script] = command.trimEnd().split("\n").slice(0, -1);
  // With -n the shell only parses and runs nothing. A syntax error makes execFileSync throw.
  for (const input of [command, script.join("\n")]) execFileSync("sh", ["-n"], { input });
  expect(command).toContain(String.raw`auth.token = "a'b\"$(c)"`);

  const { pid } = await act("start");
  // A failed check becomes undefined, so until asks again while the tunnel is still coming up.
  expect(await until(() => act("test").catch(() => undefined))).toContain("均通过");
  const code = scan((await host.page.call("remote:pairing-qr")).dataUrl);
  // The code names the remote port, not the one that the host listens on, so the phone has to come
  // through the tunnel.
  expect(code).toMatchObject({ v: 3, p: `127.0.0.1:${remotePort}` });
  const phone = await connect(await pair(code, fromElsewhere(code)), fromElsewhere(code));
  await phone.command("list_sessions");
  phone.leave();

  // The tunnel comes back with a service that has moved, and goes with it.
  const { codeKey } = await host.page.call("settings:set-kelvo-mode-port", await freePort());
  const moved = await act("status");
  expect(moved).toMatchObject({ running: true });
  expect(moved.pid).not.toBe(pid);
  const next = scan((await host.page.call("remote:pairing-qr")).dataUrl);
  await until(() => act("test").catch(() => undefined));
  expect((await host.page.call("settings:get-kelvo-mode-status")).codeKey).toBe(codeKey);
  // Twenty failed pairings must not lock out the right code, which pairs right after them.
  for (let times = 0; times < 20; times++) {
    await expect(pair({ ...next, c: "0".repeat(64) }, fromElsewhere(next))).rejects.toThrow("authentication failed");
  }
  await pair(next, fromElsewhere(next));

  await host.page.call("settings:set-kelvo-mode-enabled", false);
  expect(await act("status")).toMatchObject({ running: false, pid: null });
  // Signal 0 only asks whether the process exists. The pid is the one from before, as the status
  // no longer has any.
  expect(() => process.kill(moved.pid!, 0)).toThrow("ESRCH");
});

test.skipIf(process.platform !== "linux")("a program that is not the official one is never run", async () => {
  const act = await start(true);
  await act("save", settings);
  await expect(act("install", version)).rejects.toThrow("下载内容与官方 SHA256 不一致");
  // The refused download must not count as installed either.
  expect(await act("status")).toMatchObject({ installedVersion: null });
});
