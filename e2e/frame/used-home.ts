/*
 * Builds the files of a home with one living and one archived session, and leftovers under the id
 * of a third. That third id gets no session record, only files in folders named after it. The ids
 * are returned so that callers can tell whose files are whose.
 */
import { randomUUID } from "node:crypto";
import { storedSessionFiles } from "./stored-sessions";

const DAY_MS = 86_400_000;
/**
 * Counts characters, not bytes: kilobytes(1) is 1024 characters but 1028 bytes in UTF-8, as the
 * two leading ones take three each.
 */
const kilobytes = (count: number) => "数据".padEnd(count * 1024, "x");

/** A home in which much has been done: sessions of all kinds, and what is left of one that is gone. */
export function usedHomeFiles() {
  const [living, archived, gone] = [randomUUID(), randomUUID(), randomUUID()];
  const archivedAt = Date.now() - 40 * DAY_MS;
  const root = ".riziro";
  const files = {
    ...storedSessionFiles([
      { id: living, title: "季度报告", messages: ["整理季度报告", kilobytes(200)] },
      { id: archived, title: "去年的调研", archived: true, archivedAt, messages: ["调研竞品", kilobytes(60)] },
    ]),
    [`${root}/agent-workspaces/default/sessions/${living}/报告.md`]: kilobytes(700),
    [`${root}/agent-workspaces/default/.riziro/memory/MEMORY.md`]: "记住：报告用宋体",
    [`${root}/agent-workspaces/default/sessions/${gone}/旧稿.md`]: kilobytes(500),
    [`${root}/agent-checkpoints/${archived}/1-a/稿.md`]: kilobytes(300),
    [`${root}/agent-checkpoints/${gone}/1-a/稿.md`]: kilobytes(200),
    [`${root}/sdk-config/pi-sessions/${gone}/a.jsonl`]: kilobytes(80),
    [`${root}/application/riziro-installers/git-2.50.exe`]: kilobytes(900),
  };
  return { files, living, archived, gone };
}
