import { homedir } from "node:os";
import path from "node:path";
import { desk } from ".";

const followed = new Set<string>();

/** The disk with the person's own folder stays. Others may be taken out, also such as the system counts as built in. */
export async function followDisksOf(folders: readonly string[], letGo: () => void): Promise<void> {
  const home = path.parse(homedir()).root.toLowerCase();
  const roots = folders.map((folder) => path.parse(folder).root).filter((root) => /^[a-z]:/i.test(root));
  const added = [...new Set(roots)].filter((root) => root.toLowerCase() !== home && !followed.has(root));
  if (added.length === 0) return;
  try {
    const { order, answer } = await desk();
    for (const root of added) {
      followed.add(root);
      order({ kind: "disk", root });
    }
    await answer((news) => (news.kind === "disk-leaves" ? true : undefined));
    letGo();
  } catch (error) {
    console.warn("[桌面] 无法得知磁盘何时弹出:", error);
  }
  followed.clear();
}
