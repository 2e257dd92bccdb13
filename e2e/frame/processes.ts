import { readdirSync, readFileSync } from "node:fs";

/** Living processes that belong to a home, whoever their parent is now. Known on Linux only. */
export function processesOf(home: string): { id: number; command: string }[] {
  if (process.platform !== "linux") return [];
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name) && Number(name) !== process.pid)
    .flatMap((id) => {
      try {
        const command = readFileSync(`/proc/${id}/cmdline`, "latin1").replaceAll("\0", " ").trim();
        const environment = readFileSync(`/proc/${id}/environ`, "latin1").split("\0");
        // Browser processes overwrite their environment with their name, but name their profile folder.
        const belongs = command.includes(home) || environment.includes(`HOME=${home}`);
        return belongs && command ? [{ id: Number(id), command }] : [];
      } catch {
        return []; // It has ended meanwhile, or belongs to another user.
      }
    });
}
