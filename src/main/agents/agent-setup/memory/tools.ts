/*
 * Offers memory to agents as tools: a search of one workspace's archive, and a search, a read and
 * an addition for the memory that workspaces share. Each tool checks its input against a zod
 * schema, hands the work to the port or memory object it was created with, and answers in JSON.
 * Both searches send a note on freshness along with their hits, since what was remembered may no
 * longer hold. Only the addition changes anything, and it reports back when it did.
 */
import { defineAgentTool, jsonOutcome, type AgentTool } from "@riziro/agent-core/contract";
import type { MemoryArchiveHit } from "@riziro/shared/messages";
import * as z from "zod";
import { memoryFreshnessNote, memoryHitAgeDays } from "./archive/freshness";
import type { GlobalMemory } from "./global";
import { rememberedEntrySchema } from "./global/remembered-entry";

const query = z.string().min(1).max(200);
/**
 * When left out, the archive search passes undefined on, while the global search falls back to 5.
 */
const topK = z.int().min(1).max(20).optional();

interface ArchiveToolPorts {
  /**
   * Used for the log line alone; `search` has to be bound to the same workspace already.
   */
  workspaceSlug: string;
  search(query: string, topK?: number): Promise<MemoryArchiveHit[]>;
}

export function createArchiveTool({ workspaceSlug, search }: ArchiveToolPorts): AgentTool {
  return defineAgentTool({
    server: "memory-archive",
    name: "search_memory",
    effect: "reads",
    description:
      "全文搜索当前工作区已沉淀的长期记忆（memory-archive 主题文件，FTS5，中英文均支持）。当用户询问之前研究、踩坑、做过什么或有没有记录时调用。只读。",
    input: () => z.object({ query: query.describe("中文短语、英文/代码词、路径片段"), topK }),
    async run({ query, topK }) {
      const hits = await search(query, topK);
      console.info(
        `[记忆工具] Agent 检索 memory-archive: workspace=${workspaceSlug}, query="${query}", hits=${hits.length}`,
      );
      // Hits are copied field by field, so a new field of a hit reaches the agent only when it is
      // added here.
      return jsonOutcome({
        hits: hits.map((hit) => ({
          file: hit.relativePath,
          path: hit.path,
          content: hit.content,
          startIndex: hit.startIndex,
          endIndex: hit.endIndex,
          matched: hit.matchedTokens,
          ageDays: memoryHitAgeDays(hit),
        })),
        freshnessNote: memoryFreshnessNote(hits),
        ...(hits.length === 0 && { message: "当前工作区 memory-archive 中没有匹配的记忆。" }),
      });
    },
  });
}

export function createGlobalMemoryTools(memory: GlobalMemory, changed: () => void): AgentTool[] {
  const server = "global-memory";
  return [
    defineAgentTool({
      server,
      name: "search_global_memory",
      effect: "reads",
      description:
        "按需全文搜索跨工作区共享的用户级长期记忆（用户背景、稳定偏好、设备、服务器）。相关时调用；搜索结果可能过时，动态状态应与用户当轮信息核对。只读。",
      input: () => z.object({ query, topK }),
      run: async ({ query, topK = 5 }) =>
        jsonOutcome({
          hits: await memory.search(query, topK),
          freshnessNote: "记忆可能过时；涉及动态状态时与用户当轮信息核对。",
        }),
    }),
    defineAgentTool({
      server,
      name: "read_global_memory",
      effect: "reads",
      description: "读取 MEMORY.md 索引或搜索命中的全局用户记忆 Markdown 主题文件。只读。",
      input: () => z.object({ relativePath: z.string().min(1).max(500) }),
      run: async ({ relativePath }) => jsonOutcome(await memory.read(relativePath)),
    }),
    defineAgentTool({
      server,
      name: "append_global_memory",
      // Asked each time, people would rather be forgotten.
      effect: "remembers",
      description: [
        "向所有工作区共享的用户记忆追加一条单行结论，不覆盖已有内容；已有相同内容时不重复写入。",
        "profile：用户明确说过的背景和长期目标。preferences：稳定的偏好和工作方式。",
        "inference：由至少两个不同会话得出、没有反例的推断，须给出 confidence=high 和各会话的 ID、日期与具体依据。",
        "不写凭据、敏感信息、他人隐私和一时的状态。",
      ].join("\n"),
      input: rememberedEntrySchema,
      // A duplicate comes back with `added` false: then `changed` is not called and `left` stays
      // undefined, though the answer still names the path. If `remember` throws, neither happens.
      async run(entry) {
        const { path, added } = await memory.remember(entry);
        if (added) changed();
        const message = added
          ? "全局记忆写入已完成；请在回复中简要告知用户写入主题。"
          : "这条内容已经在全局记忆里，没有重复写入。";
        return { ...jsonOutcome({ path, added, message }), left: added ? { name: entry.entry } : undefined };
      },
    }),
  ];
}
