import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { removePatiently } from "./remove";

/** For files that another program is handed. Only this user can enter it. */
export async function inTemporaryFolder<Result>(name: string, use: (folder: string) => Promise<Result>) {
  const folder = await mkdtemp(path.join(tmpdir(), `riziro-${name}-`));
  try {
    return await use(folder);
  } finally {
    // On Windows a virus scanner may hold a new file for longer. What was to be done is done all the same.
    await removePatiently(folder).catch((error: unknown) => {
      console.warn("[文件] 暂时无法清理临时文件夹:", error);
    });
  }
}
