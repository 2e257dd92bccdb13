/** For whoever looks into a fault: which sessions lack files that their record counts on. It only reads. */
import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { OrphanReportEntry } from "@riziro/shared/messages";
import type { StoredAgentSession } from "./interface";
import type { Folders } from "./folders";
import type { LogFiles } from "./log-files";

interface Places {
  sdkConfigDir: string;
  logFiles: LogFiles;
  folders: Folders;
}

/**
 * A folder that cannot be read counts as empty, so it cannot end the report.
 */
const namesIn = (folder: string) => readdir(folder).catch((): string[] => []);

/** In a project that is away no path can be formed. */
function pathOr(path: () => string | undefined): string {
  try {
    return path() ?? "";
  } catch {
    return "";
  }
}

export async function findOrphanSessions(
  sessions: readonly StoredAgentSession[],
  { sdkConfigDir, logFiles, folders }: Places,
): Promise<OrphanReportEntry[]> {
  const claudeFolder = join(sdkConfigDir, "projects");
  // File names from all project folders, gathered once, so that the loop over the sessions need
  // not read these folders again.
  const ofClaude = new Set<string>();
  for (const name of await namesIn(claudeFolder)) {
    for (const file of await namesIn(join(claudeFolder, name))) ofClaude.add(file);
  }

  const report: OrphanReportEntry[] = [];
  for (const session of sessions) {
    const { id: sessionId, title, sdkSessionId, workspaceId } = session;
    const ofPi = await namesIn(pathOr(() => logFiles.piSessionOf(session)));
    const transcript = `${sdkSessionId}.jsonl`;
    // Without an id the name would be "undefined.jsonl", hence the first test. For the id "ab",
    // Claude's file must be "ab.jsonl" exactly, while pi's may have anything before "_ab.jsonl".
    const hasSdkJsonl =
      Boolean(sdkSessionId) && (ofClaude.has(transcript) || ofPi.some((name) => name.endsWith(`_${transcript}`)));
    const hasRiziroJsonl = existsSync(pathOr(() => logFiles.logOf(session)));
    // Reported only; its absence gives no reason below.
    const hasPiHarnessJsonl = existsSync(pathOr(() => logFiles.companionsOf(session)[1]));
    const hasWorkspaceDir = Boolean(workspaceId) && existsSync(pathOr(() => folders.of(session).cwd));
    // The first two reasons exclude each other. A session with a log but no SDK id lacks nothing
    // here, nor does one whose SDK file is there without the log.
    const reasons = [
      !hasRiziroJsonl && !hasSdkJsonl && "Riziro 和 SDK JSONL 均缺失",
      hasRiziroJsonl &&
        sdkSessionId &&
        !hasSdkJsonl &&
        "SDK JSONL 缺失（无法 resume，每次打开都会触发 session-not-found 恢复）",
      workspaceId && !hasWorkspaceDir && "工作区目录缺失",
    ].filter(Boolean);
    const isOrphan = reasons.length > 0;
    const found = { hasRiziroJsonl, hasPiHarnessJsonl, hasSdkJsonl, hasWorkspaceDir };
    report.push({ sessionId, title, ...found, isOrphan, ...(isOrphan && { orphanReason: reasons.join("；") }) });
  }
  // Orphans come first, since true counts as 1 and the difference is taken from b to a; within
  // each group the title decides.
  return report.sort((a, b) => Number(b.isOrphan) - Number(a.isOrphan) || a.title.localeCompare(b.title));
}
