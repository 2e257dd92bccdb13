import type { DesktopApi } from "@riziro/shared/messages";
import { fetchText } from "../../../lib/fetch-text";

/** Answers what views of files ask the host for, out of the one file that this page may load. */
export function standInForHost(source: string, name: string): void {
  const answers: Partial<DesktopApi> = {
    resolveFilePath: () => Promise.resolve({ url: source, resolvedPath: name }),
    async resolveAndReadFile() {
      const content = await fetchText(source);
      return content === undefined ? null : { content };
    },
    openExternal: (address) => Promise.resolve(void open(address, "_blank", "noopener")),
  };
  const standIn = new Proxy(answers, {
    get(known, member: string) {
      if (member in known) return known[member as keyof DesktopApi];
      // Nothing is ever pushed, and of all else the host knows nothing here.
      return /^on[A-Z]/.test(member) ? () => () => undefined : () => Promise.resolve(null);
    },
  });
  Object.defineProperty(window, "desktopAPI", { value: standIn });
}
