/** The program's own record of a session, from which it goes on. When the disk refuses a part, it says nothing. */
import { glob, rm } from "node:fs/promises";
import { join } from "node:path";
import { createLineLog } from "@riziro/storage/files";

const LINES_AT_ONCE = 100;

interface Said {
  sessionId: string;
  /** The first message that was sent. */
  prompt: string;
  /** The last one that must be there. */
  last: string;
}

/** Without its record the session counts as lost, and the next turn tells the model the history. */
export async function dropIncompleteRecord(stateDirectory: string, said: Said): Promise<void> {
  try {
    for await (const file of recordsOf(stateDirectory, said.sessionId)) {
      if (await holds(file, said)) continue;
      console.warn(`[Claude 适配器] 会话记录不完整，下一轮将重新告知历史: ${said.sessionId}`);
      await rm(file);
    }
  } catch (error) {
    console.warn(`[Claude 适配器] 检查会话记录失败: ${said.sessionId}`, error);
  }
}

async function* recordsOf(stateDirectory: string, sessionId: string): AsyncGenerator<string> {
  for await (const name of glob(`projects/*/${sessionId}.jsonl`, { cwd: stateDirectory }))
    yield join(stateDirectory, name);
}

/**
 * Each line of a record names the one that it follows; where one is missing, the program forgets all that was before.
 */
async function holds(file: string, { prompt, last }: Said): Promise<boolean> {
  const log = createLineLog(file);
  let wanted = last;
  let before: number | undefined;
  do {
    const { lines, startIndex } = await log.readPage(LINES_AT_ONCE, before);
    for (const line of lines.toReversed()) {
      if (!line.includes(wanted)) continue;
      const { uuid, parentUuid } = read(line);
      if (uuid !== wanted) continue;
      // A compaction begins anew.
      if (uuid === prompt || !parentUuid) return true;
      wanted = parentUuid;
    }
    before = startIndex;
  } while (before > 0);
  return false;
}

function read(line: string): { uuid?: string; parentUuid?: string | null } {
  try {
    return JSON.parse(line) as object;
  } catch {
    return {}; // torn when the disk was full
  }
}
