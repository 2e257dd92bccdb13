/*
 * Has the desk's process follow the disks of the given folders, and calls letGo when one of them
 * is about to leave. The set of followed roots is shared by all calls, so that a disk is ordered
 * once.
 */
import { homedir } from "node:os";
import path from "node:path";
import { hear, order, repeat } from ".";
import type { DeskOrder } from "./program";

const followed = new Set<string>();

/** The disk with the person's own folder stays. Others may be taken out, also such as the system counts as built in. */
export async function followDisksOf(folders: readonly string[], letGo: () => void): Promise<void> {
  const home = path.parse(homedir()).root.toLowerCase();
  // Keeps "D:\" and drops network shares, whose roots have no drive letter.
  const roots = folders.map((folder) => path.parse(folder).root).filter((root) => /^[a-z]:/i.test(root));
  const added = [...new Set(roots)].filter((root) => root.toLowerCase() !== home && !followed.has(root));
  if (added.length === 0) return;
  const wishes = added.map((root): DeskOrder => ({ kind: "disk", root }));
  // Marked before anything is awaited, or a second call could order the same disk meanwhile.
  for (const root of added) followed.add(root);
  const releases = wishes.map(repeat);
  function forget(): void {
    for (const release of releases) release();
    for (const root of added) followed.delete(root);
  }
  releases.push(
    hear((news) => {
      if (news.kind !== "disk-leaves") return;
      // The news names no disk, and the process has let go of all of them by then.
      forget();
      letGo();
    }),
  );
  try {
    for (const wish of wishes) await order(wish);
  } catch (error) {
    forget();
    console.warn("[桌面] 无法得知磁盘何时弹出:", error);
  }
}
