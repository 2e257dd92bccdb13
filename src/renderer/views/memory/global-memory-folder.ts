import { hasCode } from "@riziro/shared/failures";
import { desktopAPI } from "../../lib/desktop-api";
import type { TextFolder } from "../text-files";

/** More than there are fields that could be saved at once. */
const MOST_ATTEMPTS = 20;

/** Pages lead to these, also after the person has deleted them; then they begin anew. */
const topics = ["MEMORY.md", "user-profile.md", "preferences.md", "inferences.md", "devices.md", "servers.md"] as const;
export type MemoryTopic = (typeof topics)[number];

async function read(path: string) {
  const isMissing =
    topics.some((topic) => topic === path) &&
    !(await desktopAPI.listGlobalMemoryFiles()).some((entry) => entry.relativePath === path);
  return isMissing ? { relativePath: path, isText: true, size: 0, content: "" } : desktopAPI.readGlobalMemoryFile(path);
}

/**
 * Changes a part of a file that others write in too, agents among them. When one of them was faster, the change is made
 * again in what they have written.
 */
export async function changeMemoryTopic(path: MemoryTopic, change: (text: string) => string): Promise<string> {
  for (let attempt = 1; ; attempt++) {
    const { content: text = "" } = await read(path);
    const changed = change(text);
    if (changed === text) return text;
    try {
      await desktopAPI.writeGlobalMemoryFile(path, changed, text);
      return changed;
    } catch (error) {
      if (attempt === MOST_ATTEMPTS || !hasCode(error, "TEXT_CHANGED")) throw error;
    }
  }
}

export const globalMemoryFolder: TextFolder = {
  onlyEnding: ".md",
  list: () => desktopAPI.listGlobalMemoryFiles(),
  asks: [desktopAPI.listGlobalMemoryFiles],
  read,
  write: (path, content, basedOn) => desktopAPI.writeGlobalMemoryFile(path, content, basedOn),
  async create(path) {
    const isThere = await desktopAPI.readGlobalMemoryFile(path).then(
      () => true,
      () => false,
    );
    if (isThere) throw new Error(`目标已存在: ${path}`);
    await desktopAPI.writeGlobalMemoryFile(path, "", "");
  },
  canRemove: ({ type }) => type === "file",
  remove: (path) => desktopAPI.deleteGlobalMemoryFile(path),
};
