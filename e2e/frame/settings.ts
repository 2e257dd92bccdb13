import { readFileSync } from "node:fs";
import path from "node:path";
import type { AppSettings } from "@riziro/shared/settings";
import type { HostProcess } from "./host-process";

/** The settings as they lie on the disk now. */
export function savedSettings({ root }: HostProcess): Partial<AppSettings> {
  return JSON.parse(readFileSync(path.join(root, "settings.json"), "utf8")) as Partial<AppSettings>;
}
