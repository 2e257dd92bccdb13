/** The agent is told once what a rewind has done to the files. */
import { shortened } from "@riziro/shared";
import { lines } from "@riziro/agent-core/markup";
import type { RewindPlan, RewindPlanItem, RewindResult } from "@riziro/shared/messages";
import type { RewindNoticeSummary } from "@riziro/shared/sessions";
import type { TurnCompanion } from "../../agents/runs";
import type { RewindPorts } from "./ports";

const MOST_PATHS = 20;
const LONGEST_PATH = 300;

export function pathsOf(items: readonly RewindPlanItem[]): NonNullable<RewindResult["files"]> {
  const paths = (wanted: RewindPlanItem["action"]) =>
    items.filter(({ action }) => action === wanted).map(({ path }) => path);
  return { restored: paths("restore"), deleted: paths("delete"), conflicts: paths("keep") };
}

/** The agent reads it with its next prompt, unless the files are there again by then. */
export function leaveNotice(
  { sessions }: RewindPorts,
  { sessionId, mode }: RewindPlan,
  items: RewindPlanItem[] = [],
  ofRewind: string,
) {
  const summary = summarizeRewindResult({ mode, files: pathsOf(items) }, Date.now());
  if (summary) sessions.news.add(sessionId, { text: noticeOf(summary), ofRewind });
}

export function summarizeRewindResult(
  { mode, files }: Required<Pick<RewindResult, "mode" | "files">>,
  now: number,
): RewindNoticeSummary | undefined {
  const cleaned = files.conflicts
    .map((path) =>
      path
        .toWellFormed()
        .replaceAll(/[\r\n\t]+/g, " ")
        .trim(),
    )
    .filter(Boolean)
    .map((path) => shortened(path, LONGEST_PATH));
  const kept = [...new Set(cleaned)].sort((a, b) => a.localeCompare(b));
  const counts = { restoredCount: files.restored.length, deletedCount: files.deleted.length, keptCount: kept.length };
  return Object.values(counts).some(Boolean)
    ? { createdAt: now, mode, ...counts, keptPaths: kept.slice(0, MOST_PATHS) }
    : undefined;
}

function noticeOf(summary: RewindNoticeSummary): string {
  const { mode, restoredCount, deletedCount, keptPaths, keptCount } = summary;
  const undone = [
    restoredCount > 0 && `恢复 ${restoredCount} 个被改动的文件`,
    deletedCount > 0 && `删除 ${deletedCount} 个当时新建的文件`,
  ].filter(Boolean);
  const kept = [
    "以下文件未能安全撤销，已保持原样（可能包含用户自己的修改，或无法安全合并）：",
    ...keptPaths.map((path) => `- ${path}`),
    keptCount > keptPaths.length && `- …另有 ${keptCount - keptPaths.length} 个文件`,
    "请以磁盘上的当前内容为准：不要假设这些文件仍是回退前的版本，也不要把保留的内容当成你自己的写入。",
  ];
  return lines(
    "<workspace_rewind_notice>",
    mode === "files" ? "文件改动已回退到更早的位置，对话保持不变。" : "上一轮对话与文件改动已回退到更早的位置。",
    undone.length > 0 && `已撤销：${undone.join("，")}。`,
    ...(keptCount > 0 ? kept : []),
    "</workspace_rewind_notice>",
  );
}

const inNotice = (what: string): string => lines("<workspace_rewind_notice>", what, "</workspace_rewind_notice>");

const FILES_ARE_BACK = inNotice(
  "用户撤销了刚才的文件回退：当时撤销的文件改动又回到了磁盘上，对话保持不变。请以磁盘上的当前内容为准。",
);

const CUT_OFF = "回退中断";

/** An agent that has gone on since has read that the files went back. What an earlier try has left half done is whole now. */
export const leaveNoticeOfUndo = ({ sessions }: RewindPorts, sessionId: string, hasGoneOn: boolean): void =>
  sessions.news.add(sessionId, { text: "", subject: CUT_OFF }, ...(hasGoneOn ? [{ text: FILES_ARE_BACK }] : []));

/** Nobody knows which of the files it had reached. */
export const leaveNoticeOfCutOff = ({ sessions }: RewindPorts, sessionId: string): void =>
  sessions.news.add(sessionId, {
    text: inNotice(
      "一次文件回退（或它的撤销）中途被打断：你改动过的文件可能有一部分已经回退，对话保持不变。请以磁盘上的当前内容为准。",
    ),
    subject: CUT_OFF,
  });

/** Others who work with the same data leave theirs in the session's record, as earlier versions did. */
export const createNoticeCompanion = (
  sessions: Pick<RewindPorts["sessions"], "getSession" | "updateSession">,
): TurnCompanion => ({
  name: "回退说明",
  begin: () => undefined,
  takeNews(sessionId) {
    const summary = sessions.getSession(sessionId)?.pendingRewindNotice;
    if (!summary) return [];
    sessions.updateSession(sessionId, { pendingRewindNotice: undefined }, { touchUpdatedAt: false });
    return [{ text: noticeOf(summary) }];
  },
});
