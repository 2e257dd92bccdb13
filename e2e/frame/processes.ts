import { readdirSync, readFileSync } from "node:fs";

/** Living processes that were started with this home, whoever their parent is now. Known on Linux only. */
export function processesOf(home: string): { id: number; command: string }[] {
  if (process.platform !== "linux") return [];
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .flatMap((id) => {
      try {
        const environment = readFileSync(`/proc/${id}/environ`, "latin1").split("\0");
        const command = readFileSync(`/proc/${id}/cmdline`, "latin1").replaceAll("\0", " ").trim();
        return environment.includes(`HOME=${home}`) && command ? [{ id: Number(id), command }] : [];
      } catch {
        return []; // It has ended meanwhile, or belongs to another user.
      }
    });
}
