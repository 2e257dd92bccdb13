/*
 * Runs a desktop host beside a Core on one data folder, and checks that the desktop works through
 * the Core while it is there and takes over the data when it ends. `startHere` joins the two by a
 * descriptor file and returns two pages: `core.page` asks the Core, `page` asks the desktop. What
 * is done through one is looked for through the other. Both tests take the same course: act while
 * the Core has the data, call `endCore`, then look again through the same desktop page.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createCertificate, createKey } from "@riziro/desktop/certificates";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { layoutOf } from "@riziro/storage/root";
import { readInvitation } from "@riziro/shared/core";
import { coreScopeKey } from "@riziro/shared/core-target";
import { expect, onTestFinished, test, vi } from "vitest";
import { startAccountService } from "../../../tools/account-service";
import { startCore } from "../../../tools/core";
import { startModelProvider } from "../../../tools/model-provider";
import { pngOf } from "../../../tools/sample-files/png";
import { addressesFile } from "../../../tools/testing/addresses-file";
import { needs } from "../../../tools/testing/needs";
import { groundBesideCore } from "../../../tools/testing/trial-ground";
import { knowsLinks } from "../../../tools/testing/wine";
import { createHost } from "../app";
import { until } from "./test-agent-host";
import { provideHome } from "./test-home";

const home = provideHome();

async function startHere() {
  needs(knowsLinks, "link between folders");
  const root = mkdtempSync(join(home, "shared-"));
  const key = createKey();
  const cert = createCertificate({ commonName: "Core", days: 1, key, addresses: ["127.0.0.1"] });
  const core = await startCore({ root, token: "t0ken", coreId: "here", sharedIdentity: { key, cert } });
  const port = Number(new URL(core.url).port);
  // The port is known only once the Core listens, so it is read from its URL. The pid is that of
  // the test's own process, which lives as long as the test.
  const descriptor = { version: 1, pid: process.pid, port, token: core.token, coreId: core.coreId };
  const { localCorePath } = layoutOf(root);
  // Must be on disk before the host starts, so that it finds the Core and doesn't take the data
  // for itself.
  writeFileSync(localCorePath, JSON.stringify(descriptor));
  const desktop = createMemoryDesktop({ missing: [["secure-storage", "没有钥匙串"]] });
  const ground = groundBesideCore(root);
  await createHost({ ground, desktop }).start();
  onTestFinished(async () => {
    // Listens before quitting, or an end that comes at once would be missed and the cleanup would
    // hang.
    const ended = new Promise<void>((resolve) => desktop.application.onEnded(resolve));
    desktop.application.quit();
    await ended;
  });
  const { page } = desktop.windows.all()[0]!;
  // Asks for the target anew on each call, because the status and the owner change when the Core
  // ends. The scope names the target and its generation, and goes along with calls that are meant
  // for it.
  const here = async () => {
    const { targets, currentId, generation } = await page.call("core-target:list");
    return { ...targets[0]!, scope: { [coreScopeKey]: { targetId: currentId, generation } } };
  };
  await until(async () => (await here()).status === "connected");
  return {
    root,
    desktop,
    core,
    page,
    here,
    async endCore() {
      // The descriptor goes before the Core closes, so nobody is led to a Core that is shutting
      // down. The wait ends when the desktop's side owns the data, and only then may a test expect
      // it to write.
      rmSync(localCorePath);
      await core.close();
      await until(() => ground.ownership.isOurs);
    },
  };
}

test("a Core that works with this desktop's data has it until it ends, and others can be invited to it", async () => {
  const { root, desktop, core, page, here, endCore } = await startHere();
  expect(await here()).toMatchObject({ id: "local", executionOwner: "core", coreId: "here" });
  const conversation = await core.page.call("chat:create-conversation", "从前的对话");
  // The scope is an extra last argument that the channel's type doesn't list, hence the cast.
  const list = async () => page.call("chat:list-conversations", ...([(await here()).scope] as unknown as []));
  expect(await list()).toMatchObject([{ id: conversation.id }]);

  const picture = { filename: "图.png", mediaType: "image/png", data: pngOf([255, 0, 0]).toString("base64") };
  const scope = [(await here()).scope] as unknown as [];
  const upload = { conversationId: conversation.id, ...picture };
  const { attachment } = await page.call("chat:save-attachment", upload, ...scope);
  const [workspace] = await core.page.call("agent:list-workspaces");
  const session = await core.page.call("agent:create-session", "画图", undefined, workspace!.id);
  const folder = await core.page.call("agent:get-session-path", workspace!.id, session.id);
  const drawn = join(folder!, "图.png");
  // Written straight into the session's folder, as a file that an agent made there would be.
  writeFileSync(drawn, pngOf([0, 0, 255]));
  const chosen = join(home, "保存的图.png");
  // An attachment is saved without a session, a file from a session's folder with its id. Both go
  // to the same chosen path in different colours, so the second check can't pass on what the first
  // one left.
  for (const [path, sessionId, colour] of [
    [attachment.localPath, undefined, [255, 0, 0]],
    [drawn, session.id, [0, 0, 255]],
  ] as const) {
    // An answer serves one dialog, so each round queues its own.
    desktop.dialogs.answerNext("saveFile", chosen);
    expect(await page.call("chat:save-image-as", path, "图.png", sessionId, ...scope)).toBe(true);
    expect(readFileSync(chosen)).toEqual(pngOf([...colour]));
  }

  // What automations suggest is drawn by the desktop alone.
  const suggestion = { id: "s", status: "suggested", title: "继续", duplicateKey: "schedule:a:cadence" };
  writeFileSync(layoutOf(root).recommendationsPath, JSON.stringify({ recommendations: [suggestion] }));
  const dismissed = { id: "s", status: "dismissed" } as const;
  expect(await page.call("recommendation:feedback", dismissed)).toMatchObject(dismissed);

  const { url } = await page.call("core-connection:invite", 600);
  expect(readInvitation(url)).toMatchObject({ coreId: "here" });
  expect(await page.call("core-connection:set-sharing", false)).toMatchObject({ isEnabled: false });

  // Written by the Core just before it ends. The desktop must then list it ahead of the older one,
  // which shows that it reads the present data and not what it had seen earlier.
  const later = await core.page.call("chat:create-conversation", "内核写的");
  await endCore();
  expect(await here()).toMatchObject({ executionOwner: "legacy", status: "connected" });
  expect(await page.call("chat:list-conversations")).toMatchObject([{ id: later.id }, { id: conversation.id }]);
  // The check is that this call doesn't throw.
  await page.call("chat:create-conversation", "桌面又能写了");
});

test("the sign-in at the team account is the Core's while it has the data, and stays when it ends", async () => {
  const models = await startModelProvider({ key: "sk-team" });
  const service = await startAccountService({ models: { url: models.url, key: "sk-team" } });
  onTestFinished(() => Promise.all([service.close(), models.close()]).then(() => {}));
  service.addMember("li@team.test", "secret-1");
  // Set before the host and the Core start, so that both find the team's service at the test's
  // address.
  vi.stubEnv("RIZIRO_ADDRESSES", addressesFile({ service: service.url }));

  const { core, page, endCore } = await startHere();
  const credentials = { email: "li@team.test", password: "secret-1" };
  // The refused attempt comes first, so the sign-in after it also shows that a wrong password
  // doesn't block the account.
  expect(await page.call("auth:login", { ...credentials, password: "wrong" })).toMatchObject({ success: false });
  expect(await page.call("auth:login", credentials)).toMatchObject({ success: true });
  const signedIn = { isLoggedIn: true, teamEmail: credentials.email };
  expect(await core.page.call("auth:get-auth-status")).toMatchObject(signedIn);
  expect(await page.call("auth:get-auth-status")).toMatchObject(signedIn);
  expect(await page.call("auth:list-devices")).toMatchObject({ ok: true, devices: [{}] });
  expect(await page.call("auth:request", { method: "GET", path: "/v1/account/credits" })).toMatchObject({ ok: true });
  // A refresh token serves once.
  await page.call("channel:get-account-capabilities", true);

  await endCore();
  // The desktop has to go on with the latest token the Core had. One kept from the sign-in would
  // be spent by the call above, and the person would be signed out.
  await page.call("channel:get-account-capabilities", true);
  expect(await page.call("auth:get-auth-status")).toMatchObject(signedIn);
  await page.call("auth:logout");
  expect(await page.call("auth:get-auth-status")).toMatchObject({ isLoggedIn: false });
});
