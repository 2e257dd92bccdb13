import { spawnSync } from "node:child_process";
import { existsSync, readlinkSync } from "node:fs";

/** In macOS' own folder these are stand-ins. Without Apple's developer tools each asks the person to install those. */
const ofMac = /^\/usr\/bin\/(git|python3|pip3|make|gcc|g\+\+|cc|c\+\+|clang|clang\+\+|swift)$/;
/** Windows has a `python` and a `python3` from the start, which lead to its Store. One from the Store lies there too. */
const ofWindows = /\\WindowsApps\\python3?\.exe$/i;

let areThere = false;

export function isEmptyStandIn(
  file: string,
  platform = process.platform,
  { developerFolder, targetOf } = system,
): boolean {
  if (platform === "win32") return ofWindows.test(file) && /PythonRedirector/i.test(targetOf(file));
  if (platform !== "darwin" || !ofMac.test(file)) return false;
  // Again and again until then: somebody may be installing them.
  areThere ||= existsSync(developerFolder());
  return !areThere;
}

const system = {
  /** Empty where none is chosen. It shows the person nothing. */
  developerFolder: () =>
    spawnSync("/usr/bin/xcode-select", ["-p"], { encoding: "utf8", timeout: 5_000 }).stdout?.trim() ?? "",
  targetOf(file: string): string {
    try {
      return readlinkSync(file);
    } catch {
      return "";
    }
  },
};
