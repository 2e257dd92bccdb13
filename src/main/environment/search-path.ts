import type { Environment } from "@riziro/desktop/processes";

const delimiterOf = (platform: NodeJS.Platform) => (platform === "win32" ? ";" : ":");

/** Windows writes it "Path"; a second spelling beside the first would leave open which one holds. */
export function pathKeyOf(env: Environment): string {
  return "PATH" in env ? "PATH" : (Object.keys(env).find((name) => name.toUpperCase() === "PATH") ?? "PATH");
}

export function splitPath(value: string | undefined, platform: NodeJS.Platform): string[] {
  return (value ?? "").split(delimiterOf(platform)).filter(Boolean);
}

export const pathEntriesOf = (env: Environment, platform: NodeJS.Platform) => splitPath(env[pathKeyOf(env)], platform);

/** Those of `entries` that are not among `known`, each once. */
export function newEntries(entries: readonly string[], known: readonly string[], platform: NodeJS.Platform): string[] {
  const normal = (entry: string) =>
    (platform === "win32" ? entry.toLowerCase().replaceAll("\\", "/") : entry).replace(/\/+$/, "");
  const seen = new Set(known.map(normal));
  return entries.filter((entry) => !seen.has(normal(entry)) && seen.add(normal(entry)));
}

export function joinPath(entries: readonly string[], platform: NodeJS.Platform): string {
  return newEntries(entries, [], platform).join(delimiterOf(platform));
}
