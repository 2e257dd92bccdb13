import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import type { DesktopWindow } from "@riziro/desktop";
import type { OwnedProcess } from "@riziro/desktop/processes";
import type { TunnelAction } from "@riziro/shared/messages";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTunnel, type TunnelPorts } from ".";

const settings = {
  serverAddr: "203.0.113.7",
  serverPort: 7000,
  remotePort: 7001,
  authToken: "t",
  serverVersion: "0.71.0",
  startOnLaunch: false,
  trustedCaFile: "",
};

function openTunnel() {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const folder = mkdtempSync(join(tmpdir(), "riziro-tunnel-"));
  mkdirSync(join(folder, "tunnel"));
  writeFileSync(
    join(folder, "tunnel", "current.json"),
    JSON.stringify({ version: "0.71.0", binary: process.execPath }),
  );
  const running: { stop(): Promise<void> }[] = [];
  const startProcess = vi.fn(async () => {
    const { promise: exited, resolve } = Promise.withResolvers<{ exitCode: number; signal: null }>();
    const stream = { end() {}, on() {} };
    const stop = async () => resolve({ exitCode: 0, signal: null });
    running.push({ stop });
    return { pid: 1, stdin: stream, stdout: stream, stderr: stream, exited, stop } as unknown as OwnedProcess;
  });
  const tunnel = createTunnel({
    folders: { tunnel: join(folder, "tunnel"), tls: join(folder, "tls") },
    secrets: { encryptToken: (text: string) => `x${text}`, decryptToken: (text: string) => text.slice(1) },
    startProcess,
    tellPerson() {},
    changed() {},
    service: {
      port: () => 27_340,
      token: () => undefined,
      deviceId: () => "d",
      revokeCode() {},
      openEnd: async () => ({ port: 1, close() {} }),
    },
  } as unknown as TunnelPorts);
  onTestFinished(async () => {
    await tunnel.stop();
    vi.useRealTimers();
    rmSync(folder, { recursive: true });
  });
  const act = (action: TunnelAction, input?: unknown) => tunnel.act(action, input, {} as DesktopWindow);
  return { folder, tunnel, act, startProcess, running };
}

test("phones know the way from outside also while the tunnel starts anew, and not once the person has ended it", async () => {
  const { tunnel, act, running } = openTunnel();
  await act("start", settings);
  await running[0]!.stop();
  await vi.advanceTimersByTimeAsync(0);
  expect(await act("status")).toMatchObject({ running: false });
  expect(tunnel.endpoint()).toMatchObject({ url: "wss://203.0.113.7:7001/ws", scope: "public" });
  await act("stop");
  expect(tunnel.endpoint()).toBeUndefined();
});

test("who keeps the certificates of their server themselves is connected with their own authority", async () => {
  const { folder, act } = openTunnel();
  const trusted = () => /trustedCaFile = "(.*)"/.exec(readFileSync(join(folder, "tunnel/frpc.toml"), "utf8"))![1];
  await act("start", settings);
  expect(basename(trusted()!)).toBe("ca.crt");
  writeFileSync(join(folder, "tunnel/control/own-ca.crt"), "own");
  await act("start", settings);
  expect(basename(trusted()!)).toBe("own-ca.crt");
});

test("a tunnel that is to come by itself comes back after every change, and not after the person has ended it", async () => {
  const { act, startProcess } = openTunnel();
  const startsInTwoMinutes = async () => {
    const before = startProcess.mock.calls.length;
    await vi.advanceTimersByTimeAsync(120_000);
    return startProcess.mock.calls.length - before;
  };

  await act("save", settings);
  expect(await startsInTwoMinutes()).toBe(0);
  await act("save", { ...settings, startOnLaunch: true });
  expect(await startsInTwoMinutes()).toBe(1);
  await act("regenerate");
  expect(await startsInTwoMinutes()).toBe(1);
  await act("stop");
  expect(await startsInTwoMinutes()).toBe(0);
});
