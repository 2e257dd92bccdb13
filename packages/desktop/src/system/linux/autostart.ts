import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import type { LoginItem } from "../operating-system";
import { desktopEntry } from "./launcher";

/** The desktops start every entry in this folder after login. */
function entryFile(): string {
  const configFolder = process.env["XDG_CONFIG_HOME"] || path.join(homedir(), ".config");
  return path.join(configFolder, "autostart", "riziro.desktop");
}

export const autostartEntry: LoginItem = {
  async isSet() {
    const entry = await readFile(entryFile(), "utf8").catch(() => "");
    // Desktops switch an entry off by one of these lines instead of removing it.
    return entry !== "" && !/^(Hidden=true|X-GNOME-Autostart-enabled=false)\s*$/m.test(entry);
  },
  async set(startCommand) {
    await mkdir(path.dirname(entryFile()), { recursive: true });
    await writeFile(entryFile(), desktopEntry(startCommand));
  },
  clear: () => rm(entryFile(), { force: true }),
};
