/** A disk that can be full without harm to anybody else. */
import { execFileSync } from "node:child_process";
import { appendFileSync, mkdtempSync, rmSync, statSync, truncateSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

export interface SmallDisk {
  folder: string;
  /** Otherwise it is the writer that gets a limit, for all its files. */
  isMounted: boolean;
  /** Leaves so many bytes for the writer. False when this system offers no way to do that. */
  fill(writerPid: number, bytesLeft: number): boolean;
  makeRoom(writerPid: number): void;
  remove(): void;
}

const MEGABYTE = 1024 * 1024;
const BALLAST = "ballast";

/** For root a disk in memory. Others get a limit for the size of files, which refuses writes in the same way. */
export function createSmallDisk(megabytes = 16): SmallDisk {
  const folder = mkdtempSync(join(tmpdir(), "riziro-torture-"));
  const remove = () => rmSync(folder, { recursive: true, force: true });
  if (!run("mount", "-t", "tmpfs", "-o", `size=${megabytes}m,mode=700`, "riziro-torture", folder)) {
    return {
      folder,
      isMounted: false,
      fill: (pid, bytesLeft) => run("prlimit", `--pid=${pid}`, `--fsize=${bytesLeft}:`),
      makeRoom: (pid) => void run("prlimit", `--pid=${pid}`, "--fsize=unlimited:"),
      remove,
    };
  }
  const ballast = join(folder, BALLAST);
  return {
    folder,
    isMounted: true,
    fill(_, bytesLeft) {
      fillDisk(folder, bytesLeft);
      return true;
    },
    makeRoom: () => rmSync(ballast, { force: true }),
    remove() {
      run("umount", "--lazy", folder);
      remove();
    },
  };
}

/** Not by measuring what is free: the writer may take some of that in the same moment. */
export function fillDisk(folder: string, bytesLeft: number): void {
  const ballast = join(folder, BALLAST);
  try {
    for (;;) appendFileSync(ballast, Buffer.alloc(MEGABYTE));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOSPC") throw error;
  }
  truncateSync(ballast, Math.max(0, statSync(ballast).size - bytesLeft));
}

function run(program: string, ...args: string[]): boolean {
  try {
    execFileSync(program, args, { stdio: "ignore" });
    return true;
  } catch {
    return false;
  }
}
