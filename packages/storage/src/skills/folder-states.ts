/**
 * Tells whether anything in some folders lies otherwise than it did. Every file is looked at: a folder's own time of change
 * says nothing on some disks, and a watcher hears nothing of others. People have hundreds of Skills and each turn asks,
 * so a thread of its own looks.
 */
import { createHash } from "node:crypto";
import { statSync } from "node:fs";
import { join } from "node:path";
import { errorCode, fileStamp } from "../files";
import { createKeyedQueue, startThread, type Thread } from "../work";
import { lookInto } from "./folder-look";
import { isSkillContent } from "./skill-folder";

export interface PlaceOfState {
  path: string;
  /** How far down to look: 0 for a file, 1 for a folder and what lies directly in it. */
  depth: number;
  /** Links that lie directly in it are looked at like the folders to which they lead. */
  followsLinks?: true;
}

/** Undefined when nobody can tell: something cannot be read, or has changed so lately that the next change may leave no trace. */
export function stateOfPlaces(places: readonly PlaceOfState[]): string | undefined {
  const lines: string[] = [];
  const waiting = [...places];
  try {
    for (let next = waiting.pop(); next !== undefined; next = waiting.pop()) {
      const { path, depth, followsLinks } = next;
      if (depth === 0) {
        lines.push(path, `${fileStamp(path)}`);
        continue;
      }
      const look = lookIfThere(path);
      if (look?.isFresh) return undefined;
      lines.push(path, look ? "there" : "missing");
      if (!look) continue;
      for (const { name, stamp, changedAt } of look.files) {
        if (isSkillContent(name)) lines.push(name, `${stamp}-${changedAt}`);
      }
      for (const name of look.others) {
        lines.push(name, `${fileStamp(join(path, name))}`);
        const isFolder = followsLinks && statSync(join(path, name), { throwIfNoEntry: false })?.isDirectory();
        if (isFolder) waiting.push({ path: join(path, name), depth: depth - 1 });
      }
      for (const name of look.folders) {
        if (!isSkillContent(name) || name === ".git") continue;
        lines.push(name, "/");
        if (depth > 1) waiting.push({ path: join(path, name), depth: depth - 1 });
      }
    }
  } catch {
    return undefined;
  }
  return createHash("sha256").update(lines.join("\0")).digest("hex");
}

function lookIfThere(folder: string) {
  try {
    return lookInto(folder);
  } catch (error) {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  }
}

/** The same in a thread, which the first question starts. `program` is "folder-state-program.ts", built. */
export function createFolderStates(program: string) {
  let thread: Thread<readonly PlaceOfState[], string | undefined> | undefined;
  const questions = createKeyedQueue();
  /** Questions that the thread has not begun, by their places. Whoever asks the same gets the same answer. */
  const waiting = new Map<string, Promise<string | undefined>>();

  async function ask(places: readonly PlaceOfState[]): Promise<string | undefined> {
    try {
      thread ??= startThread(program);
      return await thread.ask(places);
    } catch (error) {
      console.warn("[Skill] 辅助线程出错，这一轮自行查看:", error);
      thread = undefined;
      return undefined;
    }
  }

  return (places: readonly PlaceOfState[]): Promise<string | undefined> => {
    const key = places.map(({ path }) => path).join("\0");
    const question =
      waiting.get(key) ??
      questions.run("", () => {
        waiting.delete(key);
        return ask(places);
      });
    waiting.set(key, question);
    return question;
  };
}
