/*
 * Checks an untrusted list of objects and rebuilds each entry from its three known fields,
 * refusing at the first that does not fit. The ids seen are kept for one call, so they are unique
 * within a list but not across lists.
 */
import { isRecord, withoutAbsent } from "@riziro/shared";
import { VISUALIZATION_LIMITS } from "@riziro/shared/limits";
import type { VisualizationObject } from "@riziro/shared/messages";
import { assertFields, assertPlainArray, optionalText, refuse, requiredText } from "./fields";

/** What a person can point at in a visualization. */
export function validateVisualizationObjects(value: unknown): VisualizationObject[] {
  // Only an absent list counts as empty; null is refused below.
  if (value === undefined) return [];
  if (!Array.isArray(value)) refuse("可视化对象列表无效");
  assertPlainArray(value, "对象列表", VISUALIZATION_LIMITS.maxObjects);
  const ids = new Set<string>();
  return value.map((object) => {
    if (!isRecord(object)) refuse("可视化对象无效");
    assertFields(object, ["id", "label", "text"], "对象");
    const id = requiredText(object.id, 128, "对象 id");
    if (ids.has(id)) refuse("可视化对象 id 重复");
    ids.add(id);
    return withoutAbsent({
      id,
      label: requiredText(object.label, 200, "对象标签"),
      text: optionalText(object.text, 2000, "对象文本"),
    });
  });
}
