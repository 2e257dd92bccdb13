/** Finds a file that an agent has named and that is not where the name says. */
import { readdir, stat } from "node:fs/promises";
import { join, win32 } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { folded } from "@riziro/storage/files";
import type { FileCandidateRequest } from "@riziro/shared/messages";
import type { Reach } from "../reach";
import { SKIPPED_FOLDERS } from "../skipped-names";

const NEAR = { depth: 3, results: 1 };
const DEEP = { depth: 12, results: 50 };
/**
 * Counts directory entries over all roots of one request. It is compared before a folder is read,
 * so the last folder may carry the count past it.
 */
const SCAN_BUDGET = 100_000;
const ENTERED_DOT_FOLDERS = new Set([".context", ".github", ".vscode"]);
const isEntered = (name: string) => (name.startsWith(".") ? ENTERED_DOT_FOLDERS.has(name) : !SKIPPED_FOLDERS.has(name));

async function searchFileCandidates(request: FileCandidateRequest, reach: Reach, signal: AbortSignal) {
  const { sessionId, targetName, targetPath, mode, alreadyFound } = request;
  const { realInside, holds } = await reach.work({ sessionId });
  const known = new Set(Array.isArray(alreadyFound) ? alreadyFound.map((path) => folded(String(path))) : []);
  // A given path settles the request by itself: if it is out of reach, no regular file or already
  // known, the answer is empty and no search by name follows.
  if (targetPath) {
    const real = await realInside(targetPath);
    const isFile = real && (await stat(real).catch(() => undefined))?.isFile();
    return real && isFile && !known.has(folded(real)) ? [real] : [];
  }

  // The win32 variant splits at both kinds of slash on every platform, so a name written with
  // either leaves just its last part.
  const wanted = folded(win32.basename(targetName));
  const limits = mode === "deep" ? DEEP : NEAR;
  const found: string[] = [];
  let scanned = 0;
  const isOver = () => signal.aborted || found.length >= limits.results || scanned >= SCAN_BUDGET;

  async function search(folder: string, depth: number): Promise<void> {
    if (isOver()) return;
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    scanned += entries.length;
    // A folder's own files are looked at before its subfolders. This loop does not stop at the
    // limit, so several names that fold alike can yield more than limits.results.
    for (const entry of entries) {
      if (!entry.isFile() || folded(entry.name) !== wanted) continue;
      const path = join(folder, entry.name);
      if (!known.has(folded(path)) && holds(path)) found.push(path);
      // Roots may lie within each other, so a path seen once is remembered and not reported again.
      known.add(folded(path));
    }
    // The root is depth 0, so NEAR still reads folders three levels down. A link does not count as
    // a directory here and is not entered.
    for (const entry of depth < limits.depth ? entries : []) {
      if (entry.isDirectory() && isEntered(entry.name)) await search(join(folder, entry.name), depth + 1);
    }
  }
  for (const folder of reach.foldersInReach(sessionId)) {
    const root = await realInside(folder);
    if (root) await search(root, 0);
  }
  return found;
}

export function registerCandidateSearch(messages: PageMessages, reach: Reach): void {
  const running = new Map<string, AbortController>();

  messages.handle("file:search-candidate", async (_, request) => {
    const texts = [request?.sessionId, request?.requestId, request?.targetName];
    if (texts.some((text) => typeof text !== "string")) throw new Error("文件搜索请求无效");
    if (reach.foldersInReach(request.sessionId).length === 0) throw new Error("Agent 会话不存在或没有授权搜索目录");
    const answer = { requestId: request.requestId, done: true as const };
    // Leaving before the try keeps the first search's controller in the map; the finally below
    // would otherwise remove it, and cancelling would no longer reach that search.
    if (running.has(answer.requestId)) return { ...answer, cancelled: true, error: "搜索请求已在进行中" };
    const search = new AbortController();
    running.set(answer.requestId, search);
    try {
      const candidates = (await searchFileCandidates(request, reach, search.signal)).map((path) => ({ path }));
      return {
        ...answer,
        cancelled: search.signal.aborted,
        candidates,
        ...(candidates[0] && { candidate: candidates[0] }),
      };
    } catch (error) {
      return { ...answer, cancelled: search.signal.aborted, error: (error as Error).message || "文件搜索失败" };
    } finally {
      running.delete(answer.requestId);
    }
  });
  // An id that has finished is gone from the map, so cancelling it does nothing.
  messages.handle("file:cancel-search", (_, requestId) => running.get(requestId)?.abort());
}
