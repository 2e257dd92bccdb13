/** Reads what lies in a Skill's folder, as long as it really lies there and is not too much. */
import { open, readFile, stat } from "node:fs/promises";
import { dirname } from "node:path";
import { isWithin, realpath } from "@riziro/storage/files";
import { withoutMark } from "@riziro/shared/text-encoding";

/** Bytes. Longer than any model should read at once. */
export const SKILL_READ_BUDGET = 512 * 1024;
const HEADER_BYTES = 16 * 1024;

const HEADER = /^---[ \t]*\r?\n(?:.*\r?\n)+?(?:---|\.\.\.)[ \t]*(?:\r?\n|$)/;

/** The real path: a link could show a file of somebody else's. */
export async function resolveSkillFileWithinBudget(
  root: string,
  file: string,
  budget: number,
): Promise<{ path: string; size: number }> {
  const [realRoot, path] = await Promise.all([realpath(root), realpath(file)]);
  if (path === realRoot || !isWithin(realRoot, path)) throw new Error("Skill 路径越界");
  const found = await stat(path);
  const { size } = found;
  // A pipe would keep one of the few threads that read files for ever.
  if (!found.isFile()) throw new Error("Skill 文件不是普通文件");
  if (size > budget) throw new Error("Skill 文件超出读取预算");
  return { path, size };
}

export async function readWithin(root: string, file: string, budget: number): Promise<string> {
  const { path } = await resolveSkillFileWithinBudget(root, file, budget);
  return withoutMark(await readFile(path, "utf8"));
}

/** What a SKILL.md says about itself, with the lines of dashes around it. */
export async function readSkillHeader(path: string): Promise<string> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEADER_BYTES), 0, HEADER_BYTES, 0);
    const header = HEADER.exec(withoutMark(buffer.toString("utf8", 0, bytesRead)));
    if (!header) throw new Error("Skill header 超出预算或缺失");
    return header[0];
  } finally {
    await file.close();
  }
}

/** What the agent is to read. */
export async function readSkillBody(filePath: string): Promise<string> {
  const text = await readWithin(dirname(filePath), filePath, SKILL_READ_BUDGET);
  const header = HEADER.exec(text);
  if (!header) throw new Error("Skill header 无效");
  const body = text.slice(header[0].length).trim();
  if (!body) throw new Error("Skill 正文为空");
  return body;
}
