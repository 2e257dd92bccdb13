import type { RewindPlanItem } from "../messages/types/rewind";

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
    const turned = { isIncluded: !choice.isIncluded, otherwise: { action, reason, detail } };
    return { ...item, detail: undefined, ...choice.otherwise, choice: turned };
  });
}
