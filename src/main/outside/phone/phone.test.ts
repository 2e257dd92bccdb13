import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { KeychainWaiting } from "@riziro/storage/secrets";
import type { RemoteServiceStatus } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { connect, pair } from "../../../../tools/phone";
import { scan } from "../../../../tools/phone/scan";
import { freePort } from "../../../../tools/testing/loopback-server";
import { createPhone, type PhonePorts } from ".";

let folder: string;
let isLocked: boolean;
let isFull: boolean;
const environment = { RIZIRO_REMOTE_HOST: "", RIZIRO_REMOTE: "" };
let phone: ReturnType<typeof createPhone>;
const handlers = new Map<string, (event: unknown, ...given: unknown[]) => unknown>();
const call = async <Answer = RemoteServiceStatus>(name: string, ...given: unknown[]) =>
  (await handlers.get(name)!({}, ...given)) as Answer;
const at = (name: string) => join(folder, name);

beforeEach(async () => {
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  folder = mkdtempSync(join(tmpdir(), "riziro-phone-"));
  isLocked = isFull = false;
  environment.RIZIRO_REMOTE_HOST = "127.0.0.1";
  environment.RIZIRO_REMOTE = "";
  const settings = { kelvoModePort: await freePort() };
  const nothing = () => () => {};
  phone = createPhone({
    layout: {
      remoteTokenPath: at("token.json"),
      remoteIdentityPath: at("identity.json"),
      remotePublicTlsDir: at("tls"),
      remoteTunnelDir: at("tunnel"),
      remoteTunnelTlsDir: at("tunnel-tls"),
    },
    secrets: {
      encryptToken: (text: string) => `x${text}`,
      decryptToken(text: string) {
        if (isLocked) throw new KeychainWaiting();
        return text.slice(1);
      },
    },
    settings: {
      get: () => settings,
      update(changes: object) {
        if (isFull) throw new Error("磁盘已满");
        Object.assign(settings, changes);
      },
    },
    sessions: { followNews: nothing },
    runs: { follow: nothing },
    chat: { followReplies: nothing },
    tunnel: {},
    listChannels: () => [],
    packageAddress: "",
    environment,
  } as unknown as PhonePorts);
  const handle = (name: string, handler: never) => void handlers.set(name, handler);
  phone.registerHandlers({ handle } as unknown as PageMessages);
});
afterEach(async () => {
  await phone.stop();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

test("after a restart known phones come in before the keychain is unlocked", async () => {
  const { token } = await call("settings:set-kelvo-mode-enabled", true);
  const pairing = await pair(scan((await call<{ dataUrl: string }>("remote:pairing-qr")).dataUrl));
  const byHand = { deviceId: pairing.deviceId, credential: token! };
  await call("settings:set-kelvo-public-endpoint", { host: "127.0.0.1", port: 8443 });
  await phone.stop();

  isLocked = true;
  await phone.start();
  const locked = await call("settings:get-kelvo-mode-status");
  expect(locked.publicProblem).toContain("钥匙串");
  const place = { url: `ws://127.0.0.1:${locked.port}/ws` };
  const known = await connect(pairing, place);
  await expect(connect(byHand, place)).rejects.toThrow("authentication failed");

  isLocked = false;
  await call("remote:pairing-qr");
  const unlocked = await call("settings:get-kelvo-mode-status");
  expect(unlocked).toMatchObject({ token, manualOutside: { host: "127.0.0.1", port: 8443 } });
  expect(unlocked.publicProblem).toBeUndefined();

  // Another token sends away only those who were connected with this one.
  const other = await connect(byHand, place);
  await call("remote:revoke", "by-hand");
  expect(await other.ended()).toBe("4001 unauthorized");
  await expect(connect(byHand, place)).rejects.toThrow("authentication failed");
  await known.command("list_channels");
  known.leave();
});

// Elsewhere only the first of this machine's own addresses is there.
test.skipIf(process.platform === "darwin")("the environment alone lets phones in from the network", async () => {
  await phone.start();
  expect((await call("settings:get-kelvo-mode-status")).running).toBe(false);
  Object.assign(environment, { RIZIRO_REMOTE_HOST: "", RIZIRO_REMOTE: "1" });
  await phone.start();
  const { running, enabled, port } = await call("settings:get-kelvo-mode-status");
  expect({ running, enabled }).toEqual({ running: true, enabled: false });
  expect(await (await fetch(`http://127.0.0.2:${port}/health`)).json()).toEqual({ ok: true });
});

test("what could not be saved does not stay open to the network", async () => {
  isFull = true;
  await expect(call("settings:set-kelvo-mode-enabled", true)).rejects.toThrow("磁盘已满");
  expect(await call("settings:get-kelvo-mode-status")).toMatchObject({ enabled: false, running: false });
});

test("a used code is void for the page that shows it, and there is one also where the desktop has no address at home", async () => {
  // Written like this, it passes for an address that everybody could have.
  environment.RIZIRO_REMOTE_HOST = "0:0:0:0:0:0:0:1";
  const { codeKey } = await call("settings:set-kelvo-mode-enabled", true);
  const { port } = await call("settings:set-kelvo-public-endpoint", { host: "127.0.0.1", port: 8443 });
  const code = scan((await call<{ dataUrl: string }>("remote:pairing-qr")).dataUrl);
  expect(code).toMatchObject({ v: 3, h: `127.0.0.1:${port}`, p: "127.0.0.1:8443" });
  const shown = await call("settings:get-kelvo-mode-status");
  expect(shown.codeKey).not.toBe(codeKey);
  await pair(code, { url: `ws://[::1]:${port}/ws` });
  expect((await call("settings:get-kelvo-mode-status")).codeKey).not.toBe(shown.codeKey);
});
