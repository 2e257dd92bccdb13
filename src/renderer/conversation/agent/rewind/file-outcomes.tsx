/** File by file what a rewind is going to do, or has done, and why. */
import type { RewindPlanItem } from "@riziro/shared/messages";
import { FileCheck2, FileClock, FileX2 } from "lucide-react";
import { useState } from "react";

const groups = [
  { action: "restore", Icon: FileClock, tone: "text-primary", before: "将恢复", after: "已恢复" },
  { action: "delete", Icon: FileX2, tone: "text-danger", before: "将删除", after: "已删除" },
  { action: "keep", Icon: FileCheck2, tone: "text-muted-foreground", before: "保持不变", after: "保持不变" },
] as const;

const keptBecause: Record<string, string> = {
  "unconfirmed-change": "不能确定是 Agent 改的",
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
const detailedReasons = ["unconfirmed-change", "preexisting-file", "unsafe-path", "missing-root"];

function explain({ action, reason, detail, currentRevision }: RewindPlanItem): string {
  if (action === "delete") return "由 Agent 新建";
  if (action === "restore") {
    if (currentRevision === "absent") return "找回被 Agent 删除的文件";
    return reason === "clean-merge" ? "只撤销 Agent 的改动，之后的修改保留" : "回到改动之前";
  }
  const why = keptBecause[reason] ?? "无法安全回退";
  if (detail && detailedReasons.includes(reason)) return detail;
  return detail && causedReasons.includes(reason) ? `${why}（${detail.replace("采集时跳过：", "")}）` : why;
}

const SHOWN_AT_FIRST = 4;
const SHOWN_MORE = 200;

export function FileOutcomes({ items, isDone }: { items: readonly RewindPlanItem[]; isDone: boolean }) {
  const hasSeveralRoots = new Set(items.map(({ rootId }) => rootId)).size > 1;
  return (
    <div className="divide-y divide-line rounded-md border border-line">
      {groups.map((group) => (
        <Group
          key={group.action}
          {...{ group, isDone, hasSeveralRoots }}
          items={items.filter(({ action }) => action === group.action)}
        />
      ))}
    </div>
  );
}

interface GroupProps {
  group: (typeof groups)[number];
  items: readonly RewindPlanItem[];
  isDone: boolean;
  hasSeveralRoots: boolean;
}

function Group({ group: { Icon, tone, before, after }, items, isDone, hasSeveralRoots }: GroupProps) {
  const [limit, setLimit] = useState(SHOWN_AT_FIRST);
  if (items.length === 0) return null;
  // A button in the place of one last row would hide nothing.
  const shown = items.length === limit + 1 ? items : items.slice(0, limit);
  const title = isDone ? after : before;
  return (
    <div className="px-3 py-2">
      <h4 className="flex items-center gap-2 font-medium">
        <Icon aria-hidden className={`size-4 shrink-0 ${tone}`} />
        {title}
        <span className="font-normal text-muted-foreground tabular-nums">{items.length}</span>
      </h4>
      <ul aria-label={title} className="mt-0.5 pl-6">
        {shown.map((item) => (
          <li key={item.path} className="flex flex-wrap items-baseline justify-between gap-x-4 py-0.5">
            <FileName item={item} namesRoot={hasSeveralRoots} />
            <span className="min-w-0 text-caption wrap-anywhere text-muted-foreground">{explain(item)}</span>
          </li>
        ))}
      </ul>
      {shown.length < items.length && (
        <button
          type="button"
          onClick={() => setLimit(limit + SHOWN_MORE)}
          className="ml-6 rounded-sm py-0.5 text-caption text-primary hover:underline"
        >
          还有 {items.length - shown.length} 个，显示更多
        </button>
      )}
    </div>
  );
}

function FileName({ item: { path, rootId, relativePath }, namesRoot }: { item: RewindPlanItem; namesRoot: boolean }) {
  const depth = relativePath.split("/").length + (namesRoot ? 1 : 0);
  const segments = path.split(/[/\\]/).slice(rootId ? -depth : 0);
  const name = segments.pop();
  return (
    <span title={path} className="min-w-0 wrap-anywhere select-text">
      {segments.length > 0 && <span className="text-muted-foreground">{segments.join("/")}/</span>}
      {name}
    </span>
  );
}
