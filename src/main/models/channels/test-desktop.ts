import { mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { inspect } from "node:util";
import { createMemoryDesktop, type MemoryPage } from "@riziro/desktop/memory";
import { createSecretBox } from "@riziro/storage/secrets";
import { vi } from "vitest";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { createChannels, type Channels } from ".";

/** The real handlers on a folder of their own, with a page that calls them. Everything said is written down. */
export interface TestDesktop {
  root: string;
  page: MemoryPage;
  /** Another window's page. */
  otherPage: MemoryPage;
  channels: Channels;
  closeWindow(): Promise<void>;
  /** Every text that left the host or lies on the disk: answers, pushes, log lines and files. */
  everythingSaid(): string;
  end(): Promise<void>;
}

export async function startTestDesktop(): Promise<TestDesktop> {
  const root = mkdtempSync(join(tmpdir(), "riziro-channels-"));
  const said: unknown[] = [];
  for (const level of ["log", "info", "warn", "error"] as const) {
    vi.spyOn(console, level).mockImplementation((...args) => void said.push(...args));
  }
  const desktop = createMemoryDesktop();
  const channels = createChannels({
    paths: {
      channelsPath: join(root, "channels.json"),
      proxySettingsPath: join(root, "proxy-settings.json"),
      deviceIdentityPath: join(root, "device-identity.json"),
    },
    account: { isSignedIn: () => false, syncSoon: () => {}, routeOf: () => undefined },
    secrets: createSecretBox({
      secureStorage: desktop.secureStorage,
      installationSecretPath: join(root, "installation-secret.key"),
    }),
    productVersion: "1.2.3",
    openAddress: desktop.system.openExternal,
    keeperOfLogin: async () => undefined,
    coreHasData: () => false,
    channelsChanged: () =>
      desktop.messages.sendToAll("agent:stream:event", {
        sessionId: "",
        payload: { kind: "catalog_invalidation", catalog: "channels", workspaceSlug: null, revision: 1 },
      }),
  });
  channels.registerHandlers(desktop.messages);
  const window = await desktop.windows.open({ address: "app:///index.html" });
  const { page } = window;
  const { page: otherPage } = await desktop.windows.open({ address: "app:///index.html" });

  return {
    root,
    channels,
    otherPage,
    page: {
      ...page,
      async call(name, ...args) {
        const answer = page.call(name, ...args);
        await answer.then(
          (value) => said.push(value),
          (error) => said.push(error),
        );
        return answer;
      },
    },
    closeWindow: () => window.userCloses(),
    everythingSaid() {
      const files = readdirSync(root).map((name) => readFileSync(join(root, name), "latin1"));
      const texts = said.map((value) => inspect(value, { depth: 20, maxStringLength: null, showHidden: true }));
      return [...files, ...texts, JSON.stringify(page.received("agent:stream:event"))].join("\n");
    },
    async end() {
      await channels.close();
      vi.restoreAllMocks();
      await removeFolder(root);
    },
  };
}
