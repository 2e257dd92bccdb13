import { join } from "node:path";
import { createHttpClient, type HttpClient } from "@riziro/desktop/network";
import { version } from "../../../package.json";
import { createClipboardTool } from "../agent-setup/tool-servers/clipboard";
import { createRunStream } from "../runs/stream";
import type { Areas } from "./areas";
import { windowsOfTarget } from "./windows-of-target";

/** The way to other Cores, for which sessions, chat and planning ask before anything else is wired. */
export function wireCore(areas: Areas): void {
  const { core, desktop, layout, services, shell, quit } = areas;
  /** By the key that the other side must show. */
  const pinned = new Map<string, HttpClient>();
  core.lendTools(() => [createClipboardTool(desktop)]);
  core.join({
    http(identityPin) {
      if (!identityPin) return services.channels.http;
      const client =
        pinned.get(identityPin) ??
        createHttpClient({ proxyUrl: async () => undefined, pinnedKey: identityPin, userAgent: `Riziro/${version}` });
      pinned.set(identityPin, client);
      return client;
    },
    openStream: (targetId, isActive) =>
      createRunStream({
        windows: windowsOfTarget(targetId, areas),
        bindingLogPath: join(layout.diagnosticsDir, "stream-binding.log"),
        isActive,
        // The Core itself knows how full its agents' contexts are.
        contextUsage: { observe() {}, windowOf: () => undefined },
      }),
    otherWindows: () => {
      const primary = shell.appWindows.primary()?.window;
      return shell.appWindows.all().flatMap(({ window }) => (window === primary ? [] : [window]));
    },
  });
  quit.services.push({
    label: "cores",
    async run() {
      core.targets.close();
      await Promise.all([...pinned.values()].map((client) => client.close()));
    },
  });
}
