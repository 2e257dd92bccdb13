/*
 * Turns the outcome of a rewind into a tagged note in Chinese; a line whose count is zero becomes
 * false and is filtered out before the join.
 */
import type { RewindNoticeSummary } from "@riziro/shared/sessions";

export function buildWorkspaceRewindNotice(summary: RewindNoticeSummary): string {
  const { mode, restoredCount, deletedCount, keptPaths, keptCount } = summary;
  const undone = [
    restoredCount > 0 && `恢复 ${restoredCount} 个被改动的文件`,
    deletedCount > 0 && `删除 ${deletedCount} 个当时新建的文件`,
  ].filter(Boolean);
  // keptPaths may hold fewer entries than keptCount: with 3 paths and a count of 10, the extra
  // line reports 7 more.
  const kept = [
    "以下文件未能安全撤销，已保持原样（可能包含用户自己的修改，或无法安全合并）：",
    ...keptPaths.map((path) => `- ${path}`),
    keptCount > keptPaths.length && `- …另有 ${keptCount - keptPaths.length} 个文件`,
    "请以磁盘上的当前内容为准：不要假设这些文件仍是回退前的版本，也不要把保留的内容当成你自己的写入。",
  ];
  const lines = [
    "<workspace_rewind_notice>",
    mode === "files" ? "文件改动已回退到更早的位置，对话保持不变。" : "上一轮对话与文件改动已回退到更早的位置。",
    undone.length > 0 && `已撤销：${undone.join("，")}。`,
    ...(keptCount > 0 ? kept : []),
    "</workspace_rewind_notice>",
  ];
  return lines.filter(Boolean).join("\n");
}
