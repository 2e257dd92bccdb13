import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createCertificate, createKey } from "@riziro/desktop/certificates";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { createRootOwnership, layoutOf } from "@riziro/session-store/root";
import { readInvitation } from "@riziro/shared/core";
import { coreScopeKey } from "@riziro/shared/core-target";
import { expect, onTestFinished, test } from "vitest";
import { startCore } from "../../../tools/core";
import { trialGround } from "../../../tools/testing/trial-ground";
import { createHost } from "../app";
import { until } from "./test-agent-host";
import { provideHome } from "./test-home";

const home = provideHome();

test("a Core that works with this desktop's data has it until it ends, and others can be invited to it", async () => {
  const root = mkdtempSync(join(home, "shared-"));
  const key = createKey();
  const cert = createCertificate({ commonName: "Core", days: 1, key, addresses: ["127.0.0.1"] });
  const core = await startCore({ root, token: "t0ken", coreId: "here", sharedIdentity: { key, cert } });
  const port = Number(new URL(core.url).port);
  const descriptor = { version: 1, pid: process.pid, port, token: core.token, coreId: core.coreId };
  const { localCorePath } = layoutOf(root);
  writeFileSync(localCorePath, JSON.stringify(descriptor));
  const conversation = await core.page.call("chat:create-conversation", "从前的对话");

  const desktop = createMemoryDesktop();
  const ownership = createRootOwnership(root);
  await createHost({ ground: trialGround(root, ownership), desktop }).start();
  onTestFinished(async () => {
    const ended = new Promise<void>((resolve) => desktop.application.onEnded(resolve));
    desktop.application.quit();
    await ended;
  });
  const { page } = desktop.windows.all()[0]!;
  const here = async () => {
    const { targets, currentId, generation } = await page.call("core-target:list");
    return { ...targets[0]!, scope: { [coreScopeKey]: { targetId: currentId, generation } } };
  };
  await until(async () => (await here()).status === "connected");
  expect(await here()).toMatchObject({ id: "local", executionOwner: "core", coreId: "here" });
  const list = async () => page.call("chat:list-conversations", ...([(await here()).scope] as unknown as []));
  expect(await list()).toMatchObject([{ title: conversation.title }]);

  const { url } = await page.call("core-connection:invite", 600);
  expect(readInvitation(url)).toMatchObject({ coreId: "here" });
  expect(await page.call("core-connection:set-sharing", false)).toMatchObject({ isEnabled: false });

  const later = await core.page.call("chat:create-conversation", "内核写的");
  rmSync(localCorePath);
  await core.close();
  await until(async () => ownership.isOurs);
  expect(await here()).toMatchObject({ executionOwner: "legacy", status: "connected" });
  expect(await page.call("chat:list-conversations")).toMatchObject([{ id: later.id }, { id: conversation.id }]);
  await page.call("chat:create-conversation", "桌面又能写了");
});
