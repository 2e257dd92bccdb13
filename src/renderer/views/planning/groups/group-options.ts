import type { PlanningGroup } from "@riziro/shared/messages";

/** Stands in choices for what has no group, and is never sent. */
export const NO_GROUP = "__none__";

export const groupOptions = (groups: readonly PlanningGroup[]) => [
  { value: NO_GROUP, label: "不分组" },
  ...groups.map(({ id, name }) => ({ value: id, label: name })),
];
