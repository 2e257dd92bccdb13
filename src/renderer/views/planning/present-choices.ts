import type { PlanningGroup, PlanningTag } from "@riziro/shared/messages";
import { NO_GROUP } from "./groups/group-options";

interface Choices {
  groupId: string;
  tagIds: string[];
}

/** A group or tag can be deleted while a form is open that has chosen it. */
export function presentChoices<Draft extends Choices>(
  draft: Draft,
  groups: readonly PlanningGroup[],
  tags: readonly PlanningTag[],
): Draft {
  return {
    ...draft,
    groupId: groups.some(({ id }) => id === draft.groupId) ? draft.groupId : NO_GROUP,
    tagIds: draft.tagIds.filter((tagId) => tags.some(({ id }) => id === tagId)),
  };
}
