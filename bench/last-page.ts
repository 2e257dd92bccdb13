/*
 * Compares reading the last page of a session of 100,000 messages with the same read in a session
 * of 100. Both sessions are written to one store in a temporary folder, and the separate program
 * is then measured on each of them by turns. The folder is removed even when a run fails.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { resolveSessionStorePaths } from "@riziro/storage/root";
import { createMessageStore } from "@riziro/storage/sessions";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { prepareProgram } from "./fresh-process";
import type { Measurement } from "./measurement";

const runs = 5;

export const lastPage: Measurement = {
  title: "会话有 10 万条消息时读取最后一页",
  bare: "只有 100 条消息的会话",
  aim: { atMostTimesBare: 1.5 },
  async run() {
    const root = mkdtempSync(path.join(tmpdir(), "riziro-bench-"));
    try {
      const store = createMessageStore(resolveSessionStorePaths(root));
      for (const [session, count] of [
        ["long", 100_000],
        ["short", 100],
      ] as const) {
        store.append(
          session,
          Array.from({ length: count }, (_, index) => messageOf(index)),
        );
      }
      const measure = prepareProgram("last-page-program.ts", root);
      const ours: number[] = [];
      const bare: number[] = [];
      // Each start of the program adds 40 messages to its session, one before every sample, so the
      // short session does not stay at 100.
      for (let run = 0; run < runs; run++) {
        bare.push(...measure(root, "short"));
        ours.push(...measure(root, "long"));
      }
      return { ours, bare };
    } finally {
      rmSync(root, { recursive: true });
    }
  },
};

function messageOf(index: number): SDKMessage {
  const text = `第 ${index} 条消息。`.repeat(20);
  return { type: "assistant", uuid: `message-${index}`, message: { content: [{ type: "text", text }] } };
}
