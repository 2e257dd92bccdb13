/** Takes turns back, with a capture before that keeps what is there now, and one after. */
import { access } from "node:fs/promises";
import type { ShadowCaptureRoot, ShadowRestoreEntry, TurnAttribution } from "@riziro/storage/shadow-git";
import type { TurnRestoreRequest, TurnRestoreResult } from "./interface";
import type { Shadow } from "./workspace-shadow";

/**
 * The two actions that touch the disk. Entries with another action are only reported, and count as
 * spared further down.
 */
const isWork = ({ action }: ShadowRestoreEntry) => action === "restore" || action === "delete";
const promptIdsOf = ({ turnId, laterPromptIds = [] }: TurnAttribution) => [turnId, ...laterPromptIds];

/**
 * Plans first, and goes on to write only if the plan holds work and this is no dry run. All that
 * can refuse comes before `restore`, so an `ok: false` from here means that no file was touched.
 */
export async function rewindWorkspaceTurns(
  shadow: Shadow,
  { sessionId, turnIds, except = [], including, putAside }: TurnRestoreRequest,
  { dryRun, mainRoot }: { dryRun: boolean; mainRoot: ShadowCaptureRoot },
): Promise<TurnRestoreResult> {
  const known = await shadow.call("attributionsOf", sessionId);
  const wanted = known.filter((record) => promptIdsOf(record).some((id) => turnIds.includes(id)));
  const records = await Promise.all(wanted.map((record) => relocated(record, mainRoot)));
  // Asked before the errors below, so that a request without turns succeeds even in a session that
  // has no records.
  if (turnIds.length === 0) return { ok: true, entries: [], unrecordedTurnIds: [] };
  if (known.length === 0) return { ok: false, error: "该会话还没有文件变化记录" };
  if (records.length === 0) return { ok: false, error: "找不到该轮次的归属记录，无法确定回退边界" };
  // One record without a note, or with a single change, is enough to go on.
  if (records.every(({ note, changes }) => note && changes.length === 0)) {
    return { ok: false, error: `未能记录文件变化：${records[0]!.note}` };
  }
  // A record with a note counts as unrecorded, yet stays in the order. If a and b are asked for
  // and b has a note, `unrecordedTurnIds` is [b], and b's known changes are still planned.
  const recorded = new Set(records.filter(({ note }) => !note).flatMap(promptIdsOf));
  const unrecordedTurnIds = turnIds.filter((id) => !recorded.has(id));

  const order = { records, except, including, putAside };
  const planned = await shadow.call("previewRestore", order);
  const work = planned.filter(isWork);
  // Without files to write there may still be folders to bring back, which needs no protective
  // capture.
  if (!dryRun && work.length === 0) await shadow.call("restoreFolders", records);
  if (dryRun || work.length === 0) return { ok: true, entries: planned, unrecordedTurnIds };

  const roots = rootsToProtect(records, work);
  const protection = await shadow.capture("rewind-before", roots, { including: work.map(({ path }) => path) });
  if (!protection.ok) return { ok: false, error: `保护快照失败，拒绝写盘：${protection.error}` };
  // A file that has only now become fit to be restored is in no protective capture.
  const spared = planned.filter((entry) => !isWork(entry));
  const startedAt = Date.now();
  const done = await shadow.restore({ ...order, except: spared.map(({ path }) => path) }, protection.commitId);
  const rewind = { seq: 0, toolName: "rewind", source: "edit", startedAt, endedAt: Date.now() } as const;
  const byRewind = done.filter(isWork).map(({ path }) => path);
  // Workspaces that share these folders would otherwise take the rewind's writes for their own
  // agents' work.
  for (const absolutePath of byRewind) shadow.tellNeighbours(roots, { ...rewind, file: { absolutePath } });

  const after = await shadow
    .capture("rewind-after", roots, { byRewind })
    .catch((error: Error) => ({ ok: false, error: error.message }));
  // The files are already back by now, so a failed capture is logged and the result stays `ok`.
  if (!after.ok) console.warn("[Shadow Git] 回退后的边界采集失败（不影响回退结果）:", after.error);
  const outcomes = new Map(done.map((entry) => [entry.path, entry]));
  return {
    ok: true,
    entries: planned.map((entry) => (isWork(entry) ? outcomes.get(entry.path)! : entry)),
    unrecordedTurnIds,
  };
}

/** A turn follows a project that was moved. A folder that was left behind for a copy is not ours to write in any more. */
async function relocated(record: TurnAttribution, mainRoot: ShadowCaptureRoot): Promise<TurnAttribution> {
  const former = record.roots.find(
    ({ rootId, rootPath }) => rootId === mainRoot.rootId && rootPath !== mainRoot.rootPath,
  );
  if (!former) return record;
  const others = record.roots.filter((root) => root !== former);
  // If the former path can still be reached, its root is dropped from the record. If not, the
  // project has moved, and `mainRoot` takes its place under the same `rootId`.
  return access(former.rootPath).then(
    () => ({ ...record, roots: others }),
    () => ({ ...record, roots: [mainRoot, ...others] }),
  );
}

/** As the turns had them: a folder may have been detached since. */
function rootsToProtect(records: readonly TurnAttribution[], work: readonly ShadowRestoreEntry[]): ShadowCaptureRoot[] {
  const written = new Set(work.map(({ rootId }) => rootId));
  // Where records give one `rootId` different roots, the last record's stands.
  const roots = new Map(records.flatMap((record) => record.roots).map((root) => [root.rootId, root]));
  return [...roots.values()].filter(({ rootId }) => written.has(rootId));
}
