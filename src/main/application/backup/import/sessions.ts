/** The conversations of a package join those that are here, each whole with its files. */
import { existsSync, statSync } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { blobHashesIn, blobPathForHash, copyBlobs } from "@riziro/storage/blobs";
import { createLineLog, hashFile, onDisk, putInPlace } from "@riziro/storage/files";
import { isRecord, nameSome } from "@riziro/shared";
import { withPathsMoved } from "@riziro/shared/agent-messages";
import { isSafePathSegment } from "@riziro/shared/paths";
import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import type { PlaceSession } from "../../../workplace/sessions";
import type { BackupPorts } from "../ports";
import { addSeenFiles, formsIn, readSeenFiles, seenFilesPathOf } from "../seen-files";
import { attachedPathsIn, ownerOfFolder, WORK_FOLDERS } from "./attached-paths";
import { mergeFiles, type MergeOptions } from "./merge-files";
import { isWorkspaceThere, recordsIn, type PlannedWorkspace } from "./plan";
import { readJson } from "./read-json";

/**
 * What is away may come back with all that is newer in it, so only the person can give it up. Others' words go on in no
 * workspace that is here already.
 */
export const ifLost = (isOwn: boolean): string =>
  `找回文件夹后再导入一次，会补齐；找不回了，就先从 Riziro 移除那个项目，再导入${isOwn ? "" : "，并选择“新建工作区”"}。`;

interface Restoring {
  /** The person has packed it themselves. */
  isOwn: boolean;
  folder: string;
  plan: readonly PlannedWorkspace[];
  mapPath(path: string): string[];
  /**
   * `root` is left out because each merge sets its own: the parent of a session's place, or the
   * configuration folder for attachments.
   */
  merge: Omit<MergeOptions, "root">;
}

/**
 * Gathers the records whose log came along into `foreign`, then hands them with `place` to
 * `adoptSessions`, which calls it back to lay down a session's files. Answers the adopted sessions
 * plus those that were complete and only gained files.
 */
export async function restoreSessions(
  ports: BackupPorts,
  { folder, plan, mapPath, merge, isOwn }: Restoring,
): Promise<number> {
  const { layout, sessions, transcripts } = ports;
  const records = recordsIn(await readJson(join(folder, "sessions/agent-sessions-index.json")), "sessions");
  // Has to come before `targetOf` is used: with no planned workspace, `plan[0]!.target` would
  // throw.
  if (plan.length === 0) {
    if (records.length > 0) merge.warn("没有选择要导入的工作区，所以 Agent 会话没有导入。");
    return 0;
  }
  const byId = new Map(records.map((record) => [record["id"], record]));
  const formerFolders = await readJson(join(folder, WORK_FOLDERS));
  const targetOf = (workspaceId: unknown) => (plan.find(({ sourceId }) => sourceId === workspaceId) ?? plan[0]!).target;

  /** Sessions of which only files have come. */
  let renewed = 0;
  // `known` says how much of the session is here already. Under "all" the log here stays untouched
  // and only folders are merged; under "nothing" files are put down without superseding.
  const place: PlaceSession = async (session, folders, known) => {
    merge.assertGoingOn();
    const isKnown = known !== "nothing";
    const worked = isRecord(formerFolders) ? formerFolders[session.id] : undefined;
    // A session without a noted folder gives "" here, whose length of 0 leaves `isMoved` false and
    // every path as it was.
    const [former, now] = movedFolder(typeof worked === "string" ? worked : "", folders.cwd);
    // Too short a path would be found in the middle of others.
    const isMoved = former.length > 8 && former !== now;
    const adapt = <Value>(value: Value): Value => (isMoved ? withPathsMoved(value, former, now) : value);
    const texts = sessions.blobsFolderOf(session);
    const seenFilesPath = seenFilesPathOf(layout.seenFilesDir, session.id);
    const seen = await readSeenFiles(seenFilesPath);
    const arrived: string[] = [];
    // Holds full paths in the unpacked package, as `mergeFiles` reports them, so the check below
    // joins `source` and `file` before it looks.
    const missing = new Set<string>();
    const missed = (file: string) => void missing.add(file);
    let files = 0;
    for (const { name, path, admit } of sessions.packedDataOf(session)) {
      const source = join(folder, name);
      const isLog = name.startsWith("sessions/agent/");
      // The texts that a log refers to are copied out of the common blobs folder, so those of the
      // package must already have been put there by `restoreTexts`.
      if (isLog && texts !== layout.blobsDir) await copyBlobs(await blobHashesIn(source), layout.blobsDir, texts);
      // Rewrites the unpacked copy, and does so before `admit` and `putInPlace` get it; any later,
      // the log would arrive here with the old paths.
      if (isLog && isMoved && known !== "all") await movePathsInLog(source, former, adapt);
      if (known !== "all" && existsSync(source)) await admit?.(source);
      const isFolder = statSync(source, { throwIfNoEntry: false })?.isDirectory() ?? false;
      const forms = isFolder ? [...(await formsIn(source, name))] : [];
      if (isKnown && isFolder) {
        // What went on here has deleted files too. Only when all are gone, they were lost.
        const before = new Set(forms.flatMap(([file, form]) => (seen.has(form) ? join(source, file) : [])));
        const options = { ...merge, root: dirname(path), prefersNewer: true, missed };
        // With the folder gone, or the session known as "lost", `seen` is not handed over, so
        // files noted earlier are not held back as deleted ones.
        const isWhole = known !== "lost" && existsSync(path);
        files += await mergeFiles(source, path, isWhole ? { ...options, seen: before } : options);
      } else if (known !== "all") await putInPlace(source, path, { supersedes: isKnown });
      // What could not be placed comes the next time.
      for (const [file, form] of forms) {
        if (seen.has(form) || missing.has(join(source, file))) continue;
        // `lstat` does not follow a link, so one whose goal is absent still counts as arrived.
        if (await lstat(onDisk(join(path, file))).catch(() => undefined)) arrived.push(form);
      }
    }
    // Written after all the placing: an error before this leaves the notes as they were, and the
    // next import does not take these files for deleted.
    await addSeenFiles(seenFilesPath, arrived);
    // Counts the session once, however many files came, and leaves its runtime record alone.
    if (known === "all") {
      if (files > 0) renewed++;
      return {};
    }
    const { sdkSessionId } = byId.get(session.id) ?? {};
    // The id comes from the package's index and becomes part of a path, so one that is not a fit
    // path segment ends here without a record.
    if (!isSafePathSegment(sdkSessionId)) return {};
    const transcript = join(folder, "runtime", normalizeAgentRuntime(session.agentRuntime), `${sdkSessionId}.jsonl`);
    if (!existsSync(transcript)) return {};
    try {
      // The `await` matters: a promise returned bare would reject after the `try` has been left,
      // and the error would go past this `catch`.
      return await transcripts.plant(session, folders, transcript, adapt);
    } catch (error) {
      // The next turn tells it the history.
      console.warn(`[数据迁移] 运行时记录没能恢复 (${session.id}):`, error);
      return {};
    }
  };

  async function attached(given: readonly string[], list: "attachedDirectories" | "attachedFiles"): Promise<string[]> {
    const paths = given.flatMap(mapPath);
    const real = await Promise.all(paths.map((path) => ports.attachablePath(path, list).catch(() => undefined)));
    return real.filter((path) => path !== undefined);
  }

  const foreign = [];
  for (const record of records) {
    const { id, workspaceId } = record;
    const log = join(folder, "sessions/agent", `${String(id)}.jsonl`);
    const workspace = targetOf(workspaceId);
    // The order counts: the id must have passed before the log's path, which is made of it, is
    // looked up on the disk.
    if (!isSafePathSegment(id) || !existsSync(log) || !isWorkspaceThere(workspace)) continue;
    const directories = attachedPathsIn(record, "attachedDirectories");
    // A folder with an owner is not attached as a folder: it is left out of `attachedDirectories`,
    // and its owner goes into `attachedSessions`.
    const ownerOf = (path: string) => ownerOfFolder(ports, formerFolders, path);
    const attachedDirectories = await attached(
      directories.filter((path) => !ownerOf(path)),
      "attachedDirectories",
    );
    const attachedFiles = await attached(attachedPathsIn(record, "attachedFiles"), "attachedFiles");
    foreign.push({
      record,
      log,
      isOwn,
      workspaceId: workspace.id,
      attachedDirectories,
      attachedFiles,
      attachedSessions: directories.flatMap((path) => ownerOf(path) ?? []),
    });
  }
  const { ids, partedTitles, heldTitles, awayTitles } = await sessions.adoptSessions(foreign, place);
  warnOfParted(partedTitles, merge);
  for (const title of heldTitles) {
    merge.warn(`「${title}」正在运行，它的文件没有导入。等它停下后再导入一次，会补齐。`);
  }
  if (awayTitles.length > 0) {
    const all = nameSome(
      awayTitles.map((title) => `「${title}」`),
      "个会话",
    );
    merge.warn(`${all}没有导入：所属项目已移除，或它的文件夹不在原处。${ifLost(isOwn)}`);
  }
  for (const { target } of ids.length > 0 ? plan : []) {
    if (target.rootPath) (await sessions.reconcileProject(target.id)).forEach(merge.warn);
  }
  return ids.length + renewed;
}

/**
 * What has moved, and where to. In a workspace of ours a session speaks of its own files, of its parent's and of shared
 * ones: the whole workspace has moved then.
 */
function movedFolder(former: string, now: string): [former: string, now: string] {
  // For example, `/home/a/ws/sessions/s1` and `/srv/ws/sessions/s1` both end in `/sessions/s1`, so
  // the answer is `/home/a/ws` and `/srv/ws`. If the ends differ or one is missing, both folders
  // stay whole.
  const ends = [former, now].map((path) => /[\\/]sessions[\\/][^\\/]+$/.exec(path)?.[0] ?? "");
  // Separators are made alike for the comparison, so a path from Windows can match; the cut then
  // uses the length of each path's own end.
  const isOurs = ends[0] !== "" && ends[0]!.replaceAll("\\", "/") === ends[1]!.replaceAll("\\", "/");
  return isOurs ? [former.slice(0, -ends[0]!.length), now.slice(0, -ends[1]!.length)] : [former, now];
}

function warnOfParted(titles: readonly string[], { warn }: Restoring["merge"]): void {
  for (const title of titles) warn(`「${title}」在这里和包里各有对方没有的内容，保留了这里的，包里的没有导入。`);
}

async function movePathsInLog(path: string, former: string, adapt: <Value>(value: Value) => Value): Promise<void> {
  const log = createLineLog(path);
  // However the way there is written, its last step is in it.
  const lastStep = JSON.stringify(former.split(/[\\/]/).at(-1)).slice(1, -1);
  // Only lines that contain the step are parsed and written anew, which spares the work for the
  // rest; those go through unchanged.
  async function* lines() {
    for await (const batch of log.readAll()) {
      for (const line of batch) yield line.includes(lastStep) ? moved(line, adapt) : line;
    }
  }
  await log.replace(lines());
}

function moved(line: string, adapt: <Value>(value: Value) => Value): string {
  try {
    return JSON.stringify(adapt(JSON.parse(line)));
  } catch {
    return line; // torn by a crash, and passed over by every reader
  }
}

/**
 * The id of a workspace that is not in `renamed` becomes undefined, so no foreign id is taken
 * over. Attachments follow only for the conversations that were adopted, and the change is
 * announced once, after those are in place.
 */
export async function restoreConversations(
  { layout, conversations, conversationsChanged }: BackupPorts,
  { folder, merge, isOwn }: Restoring,
  renamed: ReadonlyMap<string, string>,
): Promise<number> {
  const metas = recordsIn(await readJson(join(folder, "sessions/conversations-index.json")), "conversations");
  const foreign = metas
    .filter(({ id }) => isSafePathSegment(id))
    .map((meta) => ({
      meta: {
        ...meta,
        ...(typeof meta["workspaceId"] === "string" && { workspaceId: renamed.get(meta["workspaceId"]) }),
      },
      log: join(folder, "sessions/chat", `${String(meta["id"])}.jsonl`),
      discarded: join(folder, "sessions/chat-discarded", `${String(meta["id"])}.jsonl`),
      isOwn,
    }));
  const { ids, partedTitles } = await conversations.adoptConversations(foreign);
  warnOfParted(partedTitles, merge);
  for (const id of ids) {
    const attachments = join(folder, "sessions/attachments", id);
    await mergeFiles(attachments, join(layout.attachmentsDir, id), { ...merge, root: layout.configDir });
  }
  if (ids.length > 0) conversationsChanged();
  return ids.length;
}

/** Each text is named by its content, so one that is not what it says is of no use to anybody. */
export async function restoreTexts(
  { layout }: BackupPorts,
  folder: string,
  { warn, assertGoingOn }: Restoring["merge"],
): Promise<number> {
  let count = 0;
  for (const root of ["personal/blobs", "sessions/blobs"]) {
    const entries = await readdir(join(folder, root), { recursive: true, withFileTypes: true }).catch(() => []);
    for (const { name, parentPath } of entries.filter((entry) => entry.isFile())) {
      assertGoingOn();
      if (!/^[0-9a-f]{64}$/i.test(name)) {
        warn(`已跳过非法会话原文文件名: ${name}`);
        continue;
      }
      // The name is put in lower case for the place and for the comparison, so the same hash in
      // capitals is the same text. One that is here already is neither hashed nor counted.
      const target = blobPathForHash(`sha256:${name.toLowerCase()}`, layout.blobsDir);
      if (existsSync(target)) continue;
      if ((await hashFile(join(parentPath, name))) !== name.toLowerCase()) {
        warn(`会话原文已损坏，没有采用: ${name}`);
        continue;
      }
      await putInPlace(join(parentPath, name), target);
      count++;
    }
  }
  return count;
}
