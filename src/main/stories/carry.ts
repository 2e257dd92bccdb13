/** What a page does to take a person's work to another computer. */
import { join } from "node:path";
import type { AgentHost } from "./test-agent-host";

export const COMPONENTS = ["sessions", "skills", "mcp", "channels", "chattools"] as const;

/**
 * The answer for the save dialog is queued before the page opens it, and the path the dialog hands
 * back goes into the export. `options` is spread last, so a caller can add fields or replace the
 * mode or the components.
 */
export async function exported(host: AgentHost, name: string, options: object = {}) {
  const path = join(host.layout.configDir, "..", name);
  host.desktop.dialogs.answerNext("saveFile", path);
  const outputPath = (await host.page.call("migration:saveFileDialog", "personal"))!;
  const result = await host.page.call("migration:exportV2", {
    mode: "personal",
    components: [...COMPONENTS],
    outputPath,
    taskId: "task",
    ...options,
  });
  return { path, result };
}

/**
 * The dialog's own result is dropped, and the parse gets the caller's path.
 */
export async function opened(host: AgentHost, path: string, passphrase?: string) {
  host.desktop.dialogs.answerNext("openFiles", [path]);
  await host.page.call("migration:openFileDialog");
  return host.page.call("migration:parseImportFile", path, passphrase);
}

/**
 * Confirming takes `tempDir` and `manifest` from the parse unchanged, so `opened` must run first.
 */
export async function imported(host: AgentHost, path: string, passphrase?: string) {
  const { tempDir, manifest } = await opened(host, path, passphrase);
  return host.page.call("migration:confirmImport", { tempDir, manifest, pathMappings: {} });
}
