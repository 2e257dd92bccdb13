/** Todos and events of another computer join those that are here. The later change wins, and the other one is kept as text. */
import type { PlanningItem, PlanningStore } from "@riziro/storage/planning";
import { nameSome } from "@riziro/shared";
import { withWrittenTimes } from "@riziro/shared/written-times";
import type { MergeContext } from "../../application/backup";

const KEPT = "待办和日程.txt";

/**
 * The result tells whether the store counted anything as merged. Texts of what was replaced are
 * handed to keepText, and the person is warned afterwards.
 */
export function mergePlanning(
  store: PlanningStore,
  packed: string,
  { renamed, keepText, warn }: Pick<MergeContext, "renamed" | "keepText" | "warn">,
): boolean {
  let names: string[] = [];
  const count = store.mergePlanningFrom(packed, renamed, (replaced) => {
    // Pairs that read the same are no loss. A difference in something that textOf leaves out, such
    // as the priority, is therefore neither kept nor mentioned.
    const lost = replaced.filter(([former, now]) => textOf(former) !== textOf(now)).map(([former]) => former);
    if (lost.length > 0) keepText(KEPT, lost.map(textOf).join("\n\n"));
    names = lost.map(({ title }) => `「${title}」`);
  });
  if (names.length > 0) {
    warn(`包里后来改过的待办和日程，换成了包里的：${nameSome(names, "个")}。这里原来的另存在“${KEPT}”里。`);
  }
  return count > 0;
}

function textOf(item: PlanningItem): string {
  const { dueAt, startAt, endAt, reminders } = withWrittenTimes(item) as Record<string, string> & {
    reminders: { triggerAt: string }[];
  };
  const isTodo = "status" in item;
  const lines = {
    [isTodo ? "待办" : "日程"]: item.title,
    状态: isTodo && (item.status === "completed" ? "已完成" : "未完成"),
    截止: dueAt,
    开始: startAt,
    结束: endAt,
    提醒: reminders.map(({ triggerAt }) => triggerAt).join("、"),
    标签: item.tags.map(({ name }) => name).join("、"),
    备注: item.notes,
  };
  // Lines without a value are left out: a missing time, an empty list of tags, or the false that
  // events have for 状态.
  return Object.entries(lines)
    .flatMap(([name, text]) => (text ? `${name}：${text}` : []))
    .join("\n");
}
