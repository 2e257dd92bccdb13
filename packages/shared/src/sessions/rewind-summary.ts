import type { RewindPlan, RewindResult } from "../messages/types/rewind";

/** One line on what a rewind has done; without a result, on what it was going to do. */
export function describeRewind(plan: RewindPlan, result?: RewindResult): string {
  const { conversation } = result ?? plan;
  const files = (result ? result.items : plan.files) ?? [];
  const countOf = (wanted: string) => files.filter(({ action }) => action === wanted).length;
  const parts = [
    conversation && (plan.prompts.length > 0 ? `撤回 ${plan.prompts.length} 轮对话` : "撤回部分回复"),
    countOf("restore") && `恢复 ${countOf("restore")} 个文件`,
    countOf("delete") && `删除 ${countOf("delete")} 个文件`,
    countOf("keep") && `${countOf("keep")} 个文件${result ? "没有回退" : "保持不变"}`,
    plan.mode === "conversation" && "文件未回退",
    plan.mode === "files" && "对话保持不变",
  ];
  return parts.filter(Boolean).join("，");
}
