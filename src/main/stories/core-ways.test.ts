/*
 * Takes one desktop through pairing with a Core, restarts, a move to another port, a withdrawn
 * right and a damaged target file, then has an agent of a desktop wait while its window works with
 * another Core. In the first story the desktops are started one after another on the same folder
 * and keychain, so each finds what the one before has stored, and every step needs the state left
 * by the step before. What must be closed goes into a shared stack, which is emptied from the top
 * once both tests are over.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createCertificate, createKey } from "@riziro/desktop/certificates";
import { createMemoryDesktop, type MemoryDesktop } from "@riziro/desktop/memory";
import { layoutOf } from "@riziro/storage/root";
import { writeInvitationLink, type CoreInvitation } from "@riziro/shared/core";
import type { RemoteCoreTarget } from "@riziro/shared/core-target";
import { afterAll, expect, test } from "vitest";
import { startCore, type Core, type CoreOptions } from "../../../tools/core";
import { askedCommand } from "../../../tools/testing/asked-command";
import { trialGround } from "../../../tools/testing/trial-ground";
import { createHost } from "../app";
import { startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

const home = provideHome();
const rootOfDesktop = mkdtempSync(join(home, "desktop-"));
const key = createKey();
/**
 * Both starts of the Core take this same key and certificate, so the one that comes back on
 * another port can still prove that it is the Core paired before.
 */
const identity = { key, cert: createCertificate({ commonName: "Core", days: 1, key, addresses: ["127.0.0.1"] }) };
const options: CoreOptions = { root: mkdtempSync(join(home, "core-")), token: "t0ken", coreId: "safe", identity };
/** The keychain stays through all starts. */
const { secureStorage } = createMemoryDesktop();
/**
 * Closers run last in, first out, so a desktop ends before the Core it speaks with. A test that
 * ends a desktop itself must pop its entry, which works only while that entry is on top.
 */
const ends: (() => Promise<void>)[] = [];

async function startDesktop(): Promise<MemoryDesktop> {
  const desktop = { ...createMemoryDesktop(), secureStorage };
  await createHost({ ground: trialGround(rootOfDesktop), desktop }).start();
  ends.push(() => end(desktop));
  return desktop;
}
async function end(desktop: MemoryDesktop): Promise<void> {
  // The listener is set before quitting, so an end that comes at once is not missed.
  const ended = new Promise<void>((resolve) => desktop.application.onEnded(resolve));
  desktop.application.quit();
  await ended;
}
const pageOf = (desktop: MemoryDesktop) => desktop.windows.all()[0]!.page;
/**
 * The way the start went belongs to the list and not to a target, so it is laid over the fields of
 * the chosen target. The local entry passes through the same cast, hence only its id is checked
 * below.
 */
async function currentOf(desktop: MemoryDesktop) {
  const { targets, currentId, startup } = await pageOf(desktop).call("core-target:list");
  return { ...(targets.find(({ id }) => id === currentId) as RemoteCoreTarget), startup };
}

afterAll(async () => {
  for (const close of ends.reverse()) await close();
});

test("an invitation leads to a Core, which is found again at the next start and wherever it has gone", async () => {
  let core: Core = await startCore(options);
  // The closer reads the variable when it runs, so after the move it closes the second Core.
  ends.push(() => core.close());
  const invite = () => writeInvitationLink(core.sharing.run("createInvitation", [600]) as CoreInvitation);
  const first = await startDesktop();
  const link = invite();
  // The link stands in the middle of a sentence with a full stop behind it, so pairing has to find
  // it in the text. The bare link fails afterwards because this call has used it up.
  await pageOf(first).call("core-connection:pair-and-select", `来连我的电脑：${link}。`);
  expect(await currentOf(first)).toMatchObject({
    coreId: "safe",
    status: "connected",
    endpoints: [{ label: "局域网" }],
  });
  await expect(pageOf(first).call("core-connection:pair-and-select", link)).rejects.toThrow("Core 邀请已失效或被使用");
  await end(first);
  ends.pop();

  const second = await startDesktop();
  await until(async () => (await currentOf(second)).status === "connected");

  // The owner moves it to another port, and says so in a new invitation.
  await core.close();
  // At the second attempt one has already failed, so there is an error to show.
  await until(async () => (await currentOf(second)).reconnectAttempt === 2);
  expect((await currentOf(second)).lastError).toBeTruthy();
  core = await startCore(options);
  await pageOf(second).call("core-connection:pair-and-select", invite());
  await until(async () => (await currentOf(second)).status === "connected");
  const { id, endpoints, baseUrl, selectedEndpointId } = await currentOf(second);
  expect(endpoints.map((each) => each.baseUrl)).toContain(core.url);
  expect(baseUrl).toBe(core.url);
  await expect(pageOf(second).call("core-target:remove-endpoint", id, selectedEndpointId)).rejects.toThrow("请先换用");
  await expect(pageOf(second).call("core-target:remove", id)).rejects.toThrow("请先切回本机");

  // The Core's owner takes the right away: that heals only with a new invitation.
  const { bindings } = core.sharing.run("state", []) as { bindings: { id: string }[] };
  // Revoking comes before the lines are broken, so that the attempt to connect again meets the
  // refusal.
  for (const binding of bindings) core.sharing.run("revoke", [binding.id]);
  core.breakLines();
  await until(async () => (await currentOf(second)).status === "error");
  const refused = await currentOf(second);
  expect(refused).toMatchObject({ lastError: "Core 设备授权已被拒绝，请重新配对" });
  expect(refused.reconnecting).toBeUndefined();

  // The next start does not wait for it.
  await end(second);
  ends.pop();
  const third = await startDesktop();
  await until(async () => (await currentOf(third)).lastError);
  expect(await currentOf(third)).toMatchObject({ startup: "offline" });
  await end(third);
  ends.pop();
  // Written while no desktop runs. It is valid JSON without the list of devices, so the next start
  // falls back to the local target and says so in one dialog.
  writeFileSync(layoutOf(rootOfDesktop).coreTargetsPath, '{"targets":{}}');
  const fourth = await startDesktop();
  expect(await currentOf(fourth)).toMatchObject({ id: "local" });
  const told = () => fourth.dialogs.asked("showMessage").map(({ text }) => text);
  await until(() => told().length > 0);
  expect(told()).toEqual([expect.stringContaining("远程内核配置缺少设备列表")]);
});

test("who works with a Core hears that an agent of this desktop waits for them, and a click leads to it", async () => {
  const host = await startAgentHost("pi", { parent: home });
  const far = await startCore({ root: mkdtempSync(join(home, "far-")), token: "t0ken", coreId: "far" });
  ends.push(far.close, host.end);
  const { desktop, page, sessionId } = host;
  desktop.missing.delete("secure-storage");
  const target = await page.call("core-target:add", { name: "工作室", baseUrl: `${far.url}/`, token: "t0ken" });
  await page.call("agent:update-session-permission-mode", sessionId, "auto");
  const turned = Promise.withResolvers<void>();
  host.provider.play(
    { steps: [{ after: turned.promise }, { call: "Bash", with: { command: askedCommand("a") } }] },
    { steps: ["silence"] },
  );
  await host.send("建一个文件");
  await page.call("core-target:select", target.id);
  // The model calls Bash only now, after the window has turned to the far Core, so the request for
  // permission arises while the person works elsewhere.
  turned.resolve();

  const [notice] = await until(() => desktop.notices.shown.length > 0 && desktop.notices.shown);
  expect(notice!.body).toContain(askedCommand("a"));
  notice!.end("clicked");
  await until(() => page.received("tray:open-agent-session").length > 0);
});
