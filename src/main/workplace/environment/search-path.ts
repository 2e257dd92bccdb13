import { posix, win32 } from "node:path";
import type { Environment } from "@riziro/desktop/processes";

const pathOf = (platform: NodeJS.Platform) => (platform === "win32" ? win32 : posix);

/** Windows writes it "Path"; a second spelling beside the first would leave open which one holds. */
export function pathKeyOf(env: Environment): string {
  return "PATH" in env ? "PATH" : (Object.keys(env).find((name) => name.toUpperCase() === "PATH") ?? "PATH");
}

export function splitPath(value: string | undefined, platform: NodeJS.Platform): string[] {
  return (value ?? "").split(pathOf(platform).delimiter).filter(Boolean);
}

export const pathEntriesOf = (env: Environment, platform: NodeJS.Platform) => splitPath(env[pathKeyOf(env)], platform);

/** Those of `entries` that are not among `known`, each once. */
export function newEntries(entries: readonly string[], known: readonly string[], platform: NodeJS.Platform): string[] {
  const normal = (entry: string) =>
    (platform === "win32" ? entry.toLowerCase().replaceAll("\\", "/") : entry).replace(/\/+$/, "");
  const seen = new Set(known.map(normal));
  return entries.filter((entry) => !seen.has(normal(entry)) && seen.add(normal(entry)));
}

/** Without relative entries: through them a project could bring an `ls` of its own for whoever looks at it. */
export function joinPath(entries: readonly string[], platform: NodeJS.Platform): string {
  const { delimiter, isAbsolute } = pathOf(platform);
  return newEntries(entries, [], platform)
    .filter((entry) => isAbsolute(entry))
    .join(delimiter);
}
