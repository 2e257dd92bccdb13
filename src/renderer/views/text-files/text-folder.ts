import type { Reading } from "../../lib/outdated-answers";
import type { TextFileContent, TextFileFolder, TextFileLeaf, TextFileTree } from "@riziro/shared/messages";

/**
 * A folder whose texts people read and edit: a Skill, or a memory. Paths are relative, with "/" between their parts.
 * What it cannot do is not offered.
 */
export interface TextFolder {
  list(): Promise<TextFileTree>;
  /** What `list` asks, where any window may change the answer. */
  asks?: readonly Reading[];
  read(path: string): Promise<TextFileContent>;
  /** `basedOn` is the text that was changed, for a folder that refuses to write over another one. */
  write(path: string, content: string, basedOn?: string): Promise<unknown>;
  create?(path: string, type: EntryType): Promise<unknown>;
  rename?(from: string, to: string): Promise<unknown>;
  remove?(path: string): Promise<unknown>;
  /** Everything, when absent. */
  canRemove?(entry: TextFileEntry): boolean;
  /** Only files with this ending can be created, and no folders. People may leave it out. */
  onlyEnding?: string;
}

export type TextFileEntry = TextFileFolder | TextFileLeaf;
export type EntryType = TextFileEntry["type"];

/** As the file is now, and nothing when somebody has deleted it. That it could not be read does not say so. */
export async function readUnlessGone(folder: TextFolder, path: string): Promise<TextFileContent | undefined> {
  try {
    return await folder.read(path);
  } catch (error) {
    if (holds(await folder.list(), path)) throw error;
    return undefined;
  }
}

const holds = (entries: TextFileTree, path: string): boolean =>
  entries.some(
    (entry) => entry.relativePath === path || (entry.type === "directory" && holds(entry.children ?? [], path)),
  );

export const parentOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf("/")));
export const pathIn = (folder: string, name: string) => (folder ? `${folder}/${name}` : name);
export const isAtOrBelow = (path: string, folder: string) => path === folder || path.startsWith(`${folder}/`);
