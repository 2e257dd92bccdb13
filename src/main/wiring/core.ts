import { createHttpClient, type HttpClient } from "@riziro/desktop/network";
import { version } from "../../../package.json";
import type { Areas } from "./areas";

/** The way to other Cores, for which sessions, chat and planning ask before anything else is wired. */
export function wireCore({ core, services, shell, quit }: Areas): void {
  /** By the key that the other side must show. */
  const pinned = new Map<string, HttpClient>();
  core.join({
    http(identityPin) {
      if (!identityPin) return services.channels.http;
      const client =
        pinned.get(identityPin) ??
        createHttpClient({ proxyUrl: async () => undefined, pinnedKey: identityPin, userAgent: `Riziro/${version}` });
      pinned.set(identityPin, client);
      return client;
    },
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
