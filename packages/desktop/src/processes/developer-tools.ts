import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";

/** In macOS' own folder these are stand-ins. Without Apple's developer tools each asks the person to install those. */
const standIns = /^\/usr\/bin\/(git|python3|pip3|make|gcc|g\+\+|cc|c\+\+|clang|clang\+\+|swift)$/;

let areThere = false;

export function isEmptyStandIn(file: string, platform = process.platform, ask = developerFolder): boolean {
  if (platform !== "darwin" || !standIns.test(file)) return false;
  // Again and again until then: somebody may be installing them.
  areThere ||= existsSync(ask());
  return !areThere;
}

/** Empty where none is chosen. It shows the person nothing. */
const developerFolder = () =>
  spawnSync("/usr/bin/xcode-select", ["-p"], { encoding: "utf8", timeout: 5_000 }).stdout?.trim() ?? "";
