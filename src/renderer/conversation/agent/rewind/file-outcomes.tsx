/** File by file what a rewind is going to do, or has done, and why. */
import type { RewindPlanItem } from "@riziro/shared/messages";
import { FileCheck2, FileClock, FileX2 } from "lucide-react";
import { useId } from "react";
import { legibleName, parentOf } from "../../../lib/paths";
import { FileName, FileRows } from "./file-rows";

/**
 * The order here is the order on the screen. FileOutcomes sorts items in by action, and isDone
 * chooses between the words before and after the rewind.
 */
const groups = [
  { action: "restore", Icon: FileClock, tone: "text-primary", before: "将恢复", after: "已恢复" },
  { action: "delete", Icon: FileX2, tone: "text-danger", before: "将删除", after: "已删除" },
  { action: "keep", Icon: FileCheck2, tone: "text-muted-foreground", before: "保持不变", after: "没有回退" },
] as const;

/**
 * Only for files that stay as they are; explain has a general sentence for a reason that is not
 * listed.
 */
const keptBecause: Record<string, string> = {
  "unconfirmed-change": "不是这个会话的 Agent 改的",
  "preexisting-file": "之前就存在，但没有旧内容的记录",
  "current-unreadable": "读不到现在的内容",
  "edited-after-turn": "Agent 新建之后又被修改过",
  "recreated-after-turn": "Agent 删除之后又被重新创建",
  "deleted-after-turn": "Agent 修改之后已被删除",
  "concurrent-modification": "回退时正被其他程序修改",
  "merge-unavailable": "之后又被修改过，无法自动合并",
  "conflict-kept-current": "同一处之后又被修改过",
  "write-failed": "写入失败",
  "capture-skipped": "没有旧内容的记录",
  "partial-evidence": "当时的记录不完整",
  "missing-root": "所在的文件夹已不可用",
  "unsafe-path": "不在可以回退的文件夹里",
  "outside-roots": "在工作区之外，没有旧内容的记录",
  excluded: "不在这次回退的范围内",
  "boundary-unreadable": "读不到旧内容的记录",
};

/** With these the host's detail is a cause; with the others it says the same more exactly. */
const causedReasons = ["write-failed", "current-unreadable", "merge-unavailable", "capture-skipped"];
/**
 * For these, explain returns the detail in place of the sentence above, not behind it.
 */
const detailedReasons = ["unconfirmed-change", "preexisting-file", "unsafe-path", "missing-root"];

/** `nameNow` is where a file lies that gets its old name back. */
export type ShownItem = RewindPlanItem & { nameNow?: string };

/**
 * The first case that fits wins, so their order matters: a file that gets its old name back, then
 * a chosen command change, then what the agent did, and last why a file is kept. The rows of
 * DoubtfulFiles use it for some of their remarks too.
 */
export function explain({ action, reason, detail, currentRevision, choice, nameNow, relativePath }: ShownItem): string {
  if (nameNow && !detail) {
    // With the same folder only the name differs: "src/b.ts" going back to "src/a.ts" is a
    // renaming. From "lib/a.ts" it is a move, and the whole path is shown because the folder is
    // what matters.
    const isRenamed = parentOf(nameNow) === parentOf(relativePath);
    return isRenamed ? `由“${legibleName(nameNow)}”改回原名` : `由“${nameNow}”移回原处`;
  }
  // A chosen file that is kept all the same falls through to the reasons below, since nothing is
  // undone for it.
  if (choice?.isIncluded && action !== "keep") {
    if (action === "delete") return "命令运行期间新建";
    // Here a missing file is named before the host's detail is looked at; for the agent's own
    // changes below, the detail comes first.
    if (currentRevision === "absent") return "找回命令运行期间删除的文件";
    return detail ?? (reason === "clean-merge" ? "撤销当时的改动，之后的修改保留" : "回到改动之前");
  }
  if (action === "delete") return "由 Agent 新建";
  if (action === "restore") {
    if (detail) return detail;
    if (currentRevision === "absent") return "找回被 Agent 删除的文件";
    return reason === "clean-merge" ? "只撤销 Agent 的改动，之后的修改保留" : "回到改动之前";
  }
  // For a file left unticked the choice is the cause, whatever else the reason says; only
  // "excluded" keeps its own sentence.
  if (choice && !choice.isIncluded && reason !== "excluded") return "命令运行期间变化，没有选择回退";
  const why = keptBecause[reason] ?? "无法安全回退";
  if (detail && detailedReasons.includes(reason)) return detail;
  // "write-failed" with the detail "disk full" gives "写入失败（disk full）". A detail whose reason is
  // in neither list is dropped.
  return detail && causedReasons.includes(reason) ? `${why}（${detail.replace("采集时跳过：", "")}）` : why;
}

interface FileOutcomesProps {
  items: readonly RewindPlanItem[];
  isDone: boolean;
  namesRoot: boolean;
}

export function FileOutcomes({ items, isDone, namesRoot }: FileOutcomesProps) {
  return (
    <div className="divide-y divide-line rounded-md border border-line">
      {groups.map((group) => (
        <Group
          key={group.action}
          group={group}
          isDone={isDone}
          namesRoot={namesRoot}
          items={items.filter(({ action }) => action === group.action)}
        />
      ))}
    </div>
  );
}

function Group({ group, items, isDone, namesRoot }: FileOutcomesProps & { group: (typeof groups)[number] }) {
  const titleId = useId();
  // A group without files leaves out its heading as well. The check follows useId, because a hook
  // may not be skipped when items come or go.
  if (items.length === 0) return null;
  const { Icon, tone, before, after } = group;
  return (
    <div className="px-3 py-2">
      <h4 className="flex items-center gap-2 font-medium">
        <Icon aria-hidden className={`size-4 shrink-0 ${tone}`} />
        <span id={titleId}>{isDone ? after : before}</span>
        <span className="font-normal text-muted-foreground tabular-nums">{items.length}</span>
      </h4>
      <FileRows
        titleId={titleId}
        items={items}
        renderName={(item) => <FileName item={item} namesRoot={namesRoot} />}
        remarkOf={explain}
      />
    </div>
  );
}
