/**
 * Versions before 0.1.0 kept the notes of a workspace in `.claude/memory`. They are copied, and stay there too: in a
 * project that folder is its own. Once all are here, none that somebody deletes comes back.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { atomicWriteFileSync, resolveWithoutLinks } from "@riziro/storage/files";
import type { WorkspaceStorage } from "@riziro/storage/workspaces";
import { memoryPlacesOf } from "./places";

const MARK = ".copied-from-claude-memory";
/** A project may have come from anywhere, and whoever asks for its notes waits. */
const MOST_FILES = 1000;
const LARGEST_BYTES = 10 * 2 ** 20;

export function takeInEarlierNotes(storage: WorkspaceStorage): void {
  try {
    const from = join(storage.rootPath, ".claude", "memory");
    if (!existsSync(from)) return;
    const to = resolveWithoutLinks(storage.rootPath, memoryPlacesOf(storage).autoMemoryDir);
    if (existsSync(join(to, MARK))) return;
    copyMissing(resolveWithoutLinks(storage.rootPath, from), to, { left: MOST_FILES });
    atomicWriteFileSync(join(to, MARK), "");
  } catch (error) {
    console.warn(`[Agent 工作区] 迁移旧记忆文件失败 (${storage.rootPath}):`, error);
  }
}

/** What is here already is newer. Links may lead anywhere. */
function copyMissing(from: string, to: string, files: { left: number }): void {
  mkdirSync(to, { recursive: true, mode: 0o700 });
  for (const entry of readdirSync(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    if (entry.name.startsWith(".") || files.left-- <= 0) continue;
    if (entry.isDirectory()) copyMissing(source, target, files);
    else if (entry.isFile() && !existsSync(target) && statSync(source).size <= LARGEST_BYTES) {
      atomicWriteFileSync(target, readFileSync(source), 0o644);
    }
  }
}
