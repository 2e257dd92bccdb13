import type { RewindPlan, RewindPlanItem, RewindResult } from "../messages/types/rewind";

export function haveSameEffect(one: readonly RewindPlanItem[], other: readonly RewindPlanItem[]): boolean {
  const effectOf = (items: readonly RewindPlanItem[]) =>
    JSON.stringify(items.map(({ path, action, reason }) => [path, action, action === "keep" || reason]).sort());
  return effectOf(one) === effectOf(other);
}

/** The items as a plan says that they will be when the doubtful changes of exactly these go back. */
export function withIncluded(items: readonly RewindPlanItem[], itemIds: ReadonlySet<string>): RewindPlanItem[] {
  return items.map((item) => {
    const { itemId, choice, action, reason, detail } = item;
    if (!choice || choice.isIncluded === itemIds.has(itemId)) return item;
    const turned = { ...choice, isIncluded: !choice.isIncluded, otherwise: { action, reason, detail } };
    return { ...item, detail: undefined, ...choice.otherwise, choice: turned };
  });
}

/** A file that gets its old name back is told of once, under that one. `nameNow` is where it lies until then. */
export function withRenames(items: readonly RewindPlanItem[]): (RewindPlanItem & { nameNow?: string })[] {
  const going = new Map(items.flatMap((item) => (item.action === "delete" ? [[item.path, item]] : [])));
  const nameNowOf = ({ action, renamedTo = "" }: RewindPlanItem) =>
    action === "restore" ? going.get(renamedTo)?.relativePath : undefined;
  const renamed = new Set(items.flatMap((item) => (nameNowOf(item) ? item.renamedTo : [])));
  return items.flatMap((item) => {
    if (item.action === "delete" && renamed.has(item.path)) return [];
    const nameNow = nameNowOf(item);
    return { ...item, ...(nameNow && { nameNow }) };
  });
}

/** One line on what a rewind has done; without a result, on what it was going to do. */
export function describeRewind(plan: RewindPlan, result?: RewindResult): string {
  const { conversation } = result ?? plan;
  const files = withRenames((result ? result.items : plan.files) ?? []);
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
