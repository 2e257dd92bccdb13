import { existsSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createCertificate, createKey } from "@riziro/desktop/certificates";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { layoutOf } from "@riziro/session-store/root";
import { readInvitation } from "@riziro/shared/core";
import { coreScopeKey } from "@riziro/shared/core-target";
import { expect, onTestFinished, test } from "vitest";
import { startCore } from "../../../tools/core";
import { createHost } from "../app";
import { until } from "./test-agent-host";
import { provideHome } from "./test-home";

const home = provideHome();

test("a Core that works with this desktop's data keeps it, and others can be invited to it", async () => {
  const root = mkdtempSync(join(home, "shared-"));
  const key = createKey();
  const cert = createCertificate({ commonName: "Core", days: 1, key, addresses: ["127.0.0.1"] });
  const core = await startCore({ root, token: "t0ken", coreId: "here", sharedIdentity: { key, cert } });
  const port = Number(new URL(core.url).port);
  const descriptor = { version: 1, pid: process.pid, port, token: core.token, coreId: core.coreId };
  writeFileSync(join(root, "core-connection.json"), JSON.stringify(descriptor));
  const conversation = await core.page.call("chat:create-conversation", "从前的对话");

  const desktop = createMemoryDesktop();
  const ground = { layout: layoutOf(root), isPackaged: true, onSecondStart: () => () => {}, release: async () => {} };
  await createHost({ ground, desktop }).start();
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
  expect(await here()).toMatchObject({ id: "local", executionOwner: "core", status: "connected", coreId: "here" });
  const list = async () => page.call("chat:list-conversations", ...([(await here()).scope] as unknown as []));
  expect(await list()).toMatchObject([{ title: conversation.title }]);

  const { url } = await page.call("core-connection:invite", 600);
  expect(readInvitation(url)).toMatchObject({ coreId: "here" });
  expect(await page.call("core-connection:set-sharing", false)).toMatchObject({ isEnabled: false });

  // Nobody takes its data over when it ends: it may be in the middle of something.
  const chats = layoutOf(root).conversationsIndexPath;
  const before = existsSync(chats) ? readFileSync(chats, "utf8") : "";
  await core.close();
  await until(async () => (await here()).status !== "connected");
  await expect(list()).rejects.toThrow();
  expect(existsSync(chats) ? readFileSync(chats, "utf8") : "").toBe(before);
});
