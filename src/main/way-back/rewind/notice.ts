/** The agent is told once what a rewind has done to the files. */
import { shortened } from "@riziro/shared";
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

export function leaveNotice({ sessions }: RewindPorts, { sessionId, mode }: RewindPlan, items: RewindPlanItem[] = []) {
  const pendingRewindNotice = summarizeRewindResult({ mode, files: pathsOf(items) }, Date.now());
  if (pendingRewindNotice) sessions.updateSession(sessionId, { pendingRewindNotice }, { touchUpdatedAt: false });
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

/** The notice stays for the next turn until a model has answered to a prompt that carried it. */
export function createNoticeCompanion(sessions: Pick<RewindPorts["sessions"], "updateSession">): TurnCompanion {
  return {
    name: "清理一次性回退状态",
    begin({ session, request }) {
      if (!session.pendingRewindNotice || request.userMessage.trim() === "/compact") return undefined;
      let wasRead = false;
      return {
        hear: (message) => void (wasRead ||= message.type === "assistant" && !message.error),
        end: () =>
          wasRead && sessions.updateSession(session.id, { pendingRewindNotice: undefined }, { touchUpdatedAt: false }),
      };
    },
  };
}
