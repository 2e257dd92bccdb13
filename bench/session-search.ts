/*
 * Times the store's search through 1,000 sessions against grep over the same folder, for one
 * Chinese and one Latin word. Each measurement fills a temporary folder of its own, where all
 * sessions share one log and the last gets a message with the word. Grep and the store then search
 * by turns, five times each.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { resolveSessionStorePaths } from "@riziro/storage/root";
import { createMessageStore } from "@riziro/storage/sessions";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { Measurement, Times } from "./measurement";

const sessionCount = 1000;
const rounds = 40;
const runs = 5;

export const sessionSearch: Measurement[] = ["量子纠缠", "Kubernetes"].map((word) => ({
  title: `在 1000 个会话里搜索“${word}”`,
  bare: "用 grep 搜索同样的记录",
  aim: { atMostTimesBare: 2 },
  async run() {
    const root = mkdtempSync(path.join(tmpdir(), "riziro-bench-"));
    try {
      return await search(root, word);
    } finally {
      rmSync(root, { recursive: true });
    }
  },
}));

/** Only the oldest session holds the word, so both read everything. */
async function search(root: string, word: string): Promise<Times> {
  const paths = resolveSessionStorePaths(root);
  // Forty rounds of two messages make 80 messages for each session.
  const log = Array.from({ length: rounds }, (_, round) => roundOf(round)).flat();
  const sessions = Array.from({ length: sessionCount }, (_, id) => ({
    id: `session-${id}`,
    title: "会话",
    createdAt: 1,
    updatedAt: 1,
  }));
  const text = log.map((message) => `${JSON.stringify(message)}\n`).join("");
  mkdirSync(paths.sessionsDir, { recursive: true });
  // Written past the store, so name and format must be what it reads: one file for each session,
  // one JSON message to a line.
  for (const { id } of sessions) writeFileSync(path.join(paths.sessionsDir, `${id}.jsonl`), text);
  const store = createMessageStore(paths);
  store.append(sessions.at(-1)!.id, [{ type: "user", uuid: "last", message: { content: `讲讲 ${word}` } }]);

  const times: Times = { ours: [], bare: [] };
  for (let run = 0; run < runs; run++) {
    let startedAt = performance.now();
    // Lists only the names of matching files, ignores case and takes the word as plain text, not
    // as a pattern.
    const grep = spawnSync("grep", ["-rliF", word, paths.sessionsDir]);
    times.bare.push(performance.now() - startedAt);
    startedAt = performance.now();
    const hits = await store.search(word, sessions);
    times.ours.push(performance.now() - startedAt);
    // Checked after both clocks are read. Grep ends with 0 when it has found something, and the
    // store must name exactly one session.
    if (grep.status !== 0 || hits.length !== 1) throw new Error(`没有找到“${word}”`);
  }
  return times;
}

function roundOf(round: number): SDKMessage[] {
  const id = `call-${round}`;
  // The path is relative, so the run must start in the folder that holds bench. The text read must
  // not contain a searched word, or every session would match.
  const code = readFileSync("bench/measurement.ts", "utf8");
  const text = `第 ${round} 步：先读一下这个文件，再决定怎么改。`.repeat(4);
  const call = { type: "tool_use", id, name: "Read", input: { file_path: "src/index.ts" } } as const;
  // The call and its result belong together through the same id.
  return [
    { type: "assistant", uuid: id, message: { content: [{ type: "text", text }, call] } },
    {
      type: "user",
      uuid: `result-${round}`,
      message: { content: [{ type: "tool_result", tool_use_id: id, content: code }] },
    },
  ];
}
