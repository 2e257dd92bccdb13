/*
 * Compares adding a message to a chat of 10,000 messages with adding one to a chat of 10. The
 * program is built once, creates each chat in a root of its own, and then runs in a new process
 * for every sample.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { prepareProgram } from "./fresh-process";
import type { Measurement } from "./measurement";

const runs = 15;

export const chatAppend: Measurement = {
  title: "向有 1 万条消息的对话添加一条消息",
  bare: "只有 10 条消息的对话",
  aim: { atMostTimesBare: 1.5 },
  async run() {
    const root = mkdtempSync(path.join(tmpdir(), "riziro-bench-"));
    try {
      const measure = prepareProgram("chat-append-program.ts", root);
      const ours: number[] = [];
      const bare: number[] = [];
      const rootOf = (messages: number) => path.join(root, `${messages}`);
      for (const messages of [10_000, 10]) measure(rootOf(messages), "create", `${messages}`);
      for (let run = 0; run < runs; run++) {
        // The sides alternate, so a slow spell of the machine touches both. Each chat grows by one
        // a run: the short one ends with 25 messages.
        bare.push(...measure(rootOf(10), "append"));
        ours.push(...measure(rootOf(10_000), "append"));
      }
      return { ours, bare };
    } finally {
      rmSync(root, { recursive: true });
    }
  },
};
