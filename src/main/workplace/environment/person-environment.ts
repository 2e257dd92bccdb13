import type { Machine } from "./machine";

/** The host's environment without what is only the host's: for programs that the person uses directly. */
export function personEnvironment({ env, platform }: Pick<Machine, "env" | "platform">): Record<string, string> {
  const own = Object.entries(env).filter(
    (entry): entry is [string, string] => entry[1] !== undefined && !/^RIZIRO_/i.test(entry[0]),
  );
  const environment = Object.fromEntries(own);
  // A program that was not started from a terminal may know no language, and shells then take Chinese for raw bytes.
  const hasLanguage = ["LC_ALL", "LC_CTYPE", "LANG"].some((name) => environment[name]);
  if (platform === "win32" || hasLanguage) return environment;
  return { ...environment, LC_CTYPE: platform === "darwin" ? "UTF-8" : "C.UTF-8" };
}
