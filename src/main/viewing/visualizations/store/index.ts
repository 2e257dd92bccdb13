/**
 * What the agents of a session have drawn, in a folder of its own: of each visualization the current record, and every
 * revision under a name made of its content. A revision never changes. Whatever is read is checked anew.
 */
import { existsSync } from "node:fs";
import { lstat, readdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { ensureFolder, errorCode, realpath } from "@riziro/storage/files";
import { createKeyedQueue } from "@riziro/storage/work";
import { withoutAbsent } from "@riziro/shared";
import type { ViewState } from "@riziro/shared/charts";
import { VISUALIZATION_LIMITS } from "@riziro/shared/limits";
import type { VisualizationContent, VisualizationRecord } from "@riziro/shared/messages";
import { bytesOf, refuse, requiredText } from "../checks/fields";
import { validateViewState } from "../checks/view-state";
import {
  checkVisualizationQuota,
  openStoreDirectory,
  readBoundedTextFile,
  VISUALIZATION_ID,
  writeStoreFile,
} from "./files";
import { checkPage, readInput, type VisualizationInput } from "./input";
import {
  checkedId,
  checkedRevision,
  computeVisualizationRevision,
  MOST_SOURCE_TEXT,
  parseVisualizationRecord,
} from "./record";

const { maxHtmlBytes, maxStateBytes, maxObjects } = VISUALIZATION_LIMITS;
/** Texts are at most four bytes a character, and JSON can write each as six. */
const MOST_RECORD_BYTES = 6 * (maxObjects * (128 + 200 + 2000) + MOST_SOURCE_TEXT + 128 * 1024);
/**
 * Room counted in advance for one view state per revision, because saveViewState does not check
 * the quota.
 */
const STATE_RESERVE = 16_384;

export interface Presentation {
  toolCallId: string;
  /** Reads the page that the agent names, if its session may. */
  readPage(path: string): Promise<string>;
  /** Throws when nothing may be published any more. */
  check(): void;
}

/** A conversation as it stands now: what was drawn in parts that were taken back is not its own. */
export interface History {
  callIds: ReadonlySet<string>;
  /** The time of its end. Of old revisions nobody has noted which call has made them. */
  until: number;
}

/**
 * Ids and revisions come in as unknown and are checked inside, before any path is built from them.
 */
export interface VisualizationStore {
  save(input: VisualizationInput, presentation: Presentation): Promise<VisualizationRecord>;
  /** Oldest first. What cannot be read is left out. */
  list(): Promise<VisualizationRecord[]>;
  /** The current revision unless one is named. */
  read(id: unknown, revision?: unknown): Promise<VisualizationContent>;
  /** Empty as long as the person has changed nothing. */
  readViewState(id: unknown, revision: unknown): Promise<ViewState>;
  /**
   * Replaces the whole state kept for that revision.
   */
  saveViewState(id: unknown, revision: unknown, state: unknown): Promise<void>;
  /** Makes current what this history knows of. Answers with what has changed by that. */
  follow(history: History): Promise<VisualizationRecord[]>;
  /** Gives a fork's store all that its history knows of, with what the person had chosen in it. */
  passOn(to: Pick<VisualizationStore, "adopt">, history: History): Promise<void>;
  /**
   * The receiving side of passOn: stores the revision under this store's session.
   */
  adopt(passed: PassedVisualization): Promise<void>;
}

interface PassedVisualization {
  content: VisualizationContent;
  state: ViewState;
  callId: string | undefined;
  /** The agent's memory names the revision so. */
  knownAs: readonly string[];
}

/**
 * Shared by all stores in the process and keyed by folder, so two store objects opened for the
 * same session still take turns.
 */
const saving = createKeyedQueue();
const isMissing = (error: unknown) => errorCode(error) === "ENOENT";

/** `root` need not exist before something is saved. */
export function openVisualizationStore(root: string, sessionId: string): VisualizationStore {
  async function storeRoot(create = false): Promise<string> {
    if (create) ensureFolder(root);
    // Links above the session's folder are resolved and accepted; the folder itself must be a real
    // one. For `/a/b/s1` the parent is `/a/b` and the only segment is `s1`.
    const parent = await realpath(dirname(root));
    return openStoreDirectory(parent, [root.slice(dirname(root).length + 1)]);
  }

  async function readRecordFile(path: string, id: string, expectedRevision?: string): Promise<VisualizationRecord> {
    let text: string;
    try {
      text = await readBoundedTextFile(path, MOST_RECORD_BYTES);
    } catch (error) {
      if (isMissing(error)) refuse("可视化记录不存在：存储中找不到该修订（可能已被清理或删除）");
      return refuse(`可视化记录不可读：${(error as Error).message || "读取失败"}`);
    }
    let record: VisualizationRecord;
    try {
      record = parseVisualizationRecord(JSON.parse(text));
    } catch (error) {
      return refuse(`可视化记录损坏：${(error as Error).message || "无效 JSON"}`);
    }
    // A record copied in from another session or another visualization's folder is turned away
    // here.
    if (record.id !== id || record.sessionId !== sessionId) refuse("可视化记录不存在或不属于当前会话");
    if (expectedRevision && record.revision !== expectedRevision) refuse("可视化记录损坏：revision 不匹配");
    return record;
  }

  // Turns an id and an optional revision into a checked record and the path of its page. The page
  // itself is not opened here; callers do that.
  async function load(wantedId: unknown, wantedRevision?: unknown) {
    const id = checkedId(wantedId);
    const revision = wantedRevision === undefined ? undefined : checkedRevision(wantedRevision);
    const found = await storeRoot().catch((error: unknown) => {
      if (isMissing(error)) refuse("可视化记录不存在：会话可视化存储尚未创建");
      throw error;
    });
    const directory = await openStoreDirectory(found, [id]).catch((error: unknown) => {
      if (isMissing(error)) refuse("可视化记录不存在：存储中找不到该修订（可能已被清理或删除）");
      throw error;
    });
    const current = await readRecordFile(join(directory, "record.json"), id);
    const revisions = await openStoreDirectory(directory, ["revisions"]);
    // A fork's agent may still use the name from the source session. If A.copy holds B, asking for
    // A reads B.json; without such a note the name stands for itself, and without a name the
    // current revision is taken.
    const wanted = (revision && (await readNote(revisions, revision, "copy"))) ?? revision ?? current.revision;
    const record = await readRecordFile(join(revisions, `${wanted}.json`), id, wanted);
    // Both files were written from the same text and parsed the same way, so any difference means
    // that one was changed on its own.
    if (wanted === current.revision && JSON.stringify(record) !== JSON.stringify(current)) {
      refuse("可视化记录损坏：当前记录与修订不匹配");
    }
    return { directory, record, htmlPath: join(revisions, `${wanted}.html`) };
  }

  /** While a record is being replaced it would seem to be gone. */
  async function settled<Value>(look: () => Promise<Value>): Promise<Value> {
    // The root as given serves as key while no folder exists yet. Code that already runs within
    // `saving` calls load or listIn directly, so that it does not wait for its own turn.
    return saving.run(await storeRoot().catch(() => root), look);
  }
  const loadSettled = (id: unknown, revision?: unknown) => settled(() => load(id, revision));

  async function historyOf({ id }: VisualizationRecord) {
    const revisions = await openStoreDirectory(await storeRoot(), [id, "revisions"]);
    const names = (await readdir(revisions)).filter((name) => name.endsWith(".json"));
    return Promise.all(
      names.map(async (name) => {
        const record = await readRecordFile(join(revisions, name), id);
        const noted = await readNote(revisions, record.revision, "call");
        // Later revisions keep the toolCallId of the first, so without a note that field names the
        // right call for version 1 only.
        return { record, callId: noted ?? (record.recordVersion === 1 ? record.toolCallId : undefined) };
      }),
    );
  }

  // Picks the highest version that the history contains. With versions 1, 2 and 3 made by calls a,
  // b and c, a history of a and b yields version 2. A revision whose call is unknown is judged by
  // its time; if none fits, the answer is undefined.
  async function knownIn(current: VisualizationRecord, { callIds, until }: History) {
    const known = (await historyOf(current)).filter(({ record, callId }) =>
      callId ? callIds.has(callId) : record.updatedAt <= until,
    );
    return known.sort((one, other) => one.record.recordVersion - other.record.recordVersion).at(-1);
  }

  async function listIn(found: string): Promise<VisualizationRecord[]> {
    const records: VisualizationRecord[] = [];
    for (const entry of await readdir(found, { withFileTypes: true })) {
      if (!entry.isDirectory() || !VISUALIZATION_ID.test(entry.name)) continue;
      // One damaged visualization is skipped with a warning and does not cost the rest of the
      // list.
      try {
        const { record, htmlPath } = await load(entry.name);
        // Only kind and size of the page are looked at; its content and hash are checked when it
        // is read.
        const page = await lstat(htmlPath);
        if (page.isFile() && page.size <= maxHtmlBytes) records.push(record);
      } catch (error) {
        console.warn(`[可视化] 跳过不可读的记录 ${entry.name}：${(error as Error).message || "未知错误"}`);
      }
    }
    // The id settles equal times, which keeps the order the same from call to call.
    return records.sort((one, other) => one.createdAt - other.createdAt || one.id.localeCompare(other.id));
  }

  /** The record is what counts: until it is replaced, the new revision is not there for anybody. */
  async function write(
    found: string,
    html: string,
    draft: Omit<VisualizationRecord, "revision">,
    callId: string | undefined,
    check: () => void,
  ): Promise<VisualizationRecord> {
    // In the order in which a record is read back, which its name depends on.
    const { revision: _, ...checked } = parseVisualizationRecord({ ...draft, revision: "0".repeat(64) });
    // Covers the page and every field but the revision itself; read computes it again in the same
    // way.
    const revision = computeVisualizationRevision(html, checked);
    const record = parseVisualizationRecord({ ...checked, revision });
    const text = JSON.stringify(record);
    // Has to be asked before the folder is made below, or nothing would ever count as new.
    const isNew = !existsSync(join(found, record.id));
    // The record's text counts twice, as it is stored under its revision and again as record.json.
    await checkVisualizationQuota(found, bytesOf(html) + 2 * bytesOf(text) + STATE_RESERVE, isNew);
    const revisions = await openStoreDirectory(found, [record.id, "revisions"], true);
    // Page and note come before the .json file, because historyOf finds revisions by that ending
    // and would otherwise meet one that is incomplete.
    await writeStoreFile(join(revisions, `${revision}.html`), html, { isImmutable: true });
    if (callId) await writeStoreFile(notePath(revisions, revision, "call"), callId);
    await writeStoreFile(join(revisions, `${revision}.json`), text, { isImmutable: true });
    // A refusal because the revision already exists happens before this block, so the clean-up
    // removes only files written by this call. `check` runs here and is also handed on as
    // beforeCommit, since the turn may be stopped while files are being written.
    try {
      check();
      await writeStoreFile(join(found, record.id, "record.json"), text, { beforeCommit: check });
    } catch (error) {
      // Whoever goes back in the history would find it there.
      for (const ending of ["json", "call", "html"])
        await rm(join(revisions, `${revision}.${ending}`), { force: true });
      throw error;
    }
    return record;
  }

  async function list(): Promise<VisualizationRecord[]> {
    try {
      return await settled(async () => listIn(await storeRoot()));
    } catch (error) {
      // No folder means that nothing was ever saved, which is an empty list and not a failure.
      if (isMissing(error)) return [];
      throw error;
    }
  }

  // Besides loading, this checks the page anew and compares the hash. Refusals inside the try are
  // caught as well and come out again as a damaged record, with their message kept.
  async function read(id: unknown, wantedRevision?: unknown): Promise<VisualizationContent> {
    const { record, htmlPath } = await loadSettled(id, wantedRevision);
    const { revision, ...content } = record;
    let html: string;
    try {
      html = await readBoundedTextFile(htmlPath, maxHtmlBytes);
      if (record.format === "chart") {
        // A native chart has an empty page file, since its content lies in the record; for the
        // other formats an empty page is an error.
        if (html !== "") refuse("原生图表记录损坏");
      } else {
        if (html === "") refuse("可视化 HTML 内容为空");
        await checkPage(html, record.format);
      }
    } catch (error) {
      if (isMissing(error)) refuse("可视化记录不存在：存储中找不到该修订内容");
      return refuse(`可视化记录损坏：${(error as Error).message || "HTML 无效"}`);
    }
    // Detects a change to the page as well as to any field of the record.
    if (computeVisualizationRevision(html, content) !== revision) refuse("可视化记录损坏：revision hash 不匹配");
    return { record, html };
  }

  async function readViewState(id: unknown, revision: unknown): Promise<ViewState> {
    // Fails for an unknown revision, so the empty answer below can only mean that no state was
    // saved.
    const { directory } = await loadSettled(id, checkedRevision(revision));
    try {
      const folder = await openStoreDirectory(directory, ["state"]);
      const text = await readBoundedTextFile(join(folder, `${String(revision)}.json`), maxStateBytes);
      return validateViewState(JSON.parse(text));
    } catch (error) {
      // Covers both a missing state folder and a missing file in it.
      if (isMissing(error)) return {};
      return refuse(`可视化视图状态损坏：${(error as Error).message || "状态无效"}`);
    }
  }

  async function saveViewState(id: unknown, revision: unknown, state: unknown): Promise<void> {
    // Validated before the disk is touched; what is written is the checked copy, not the caller's
    // object.
    const text = JSON.stringify(validateViewState(state));
    const { directory } = await loadSettled(id, checkedRevision(revision));
    const folder = await openStoreDirectory(directory, ["state"], true);
    await writeStoreFile(join(folder, `${String(revision)}.json`), text);
  }

  return {
    // Input is read before the queue is entered, so a slow page does not hold up others.
    // Everything that depends on the current record happens inside the queue, where no other save
    // can come between looking and writing.
    async save(input, { toolCallId, readPage, check }) {
      check();
      requiredText(toolCallId, 256, "toolCallId");
      const { id, baseRevision, html, sourceMessageId, sourceText, ...drawn } = await readInput(input, readPage);
      const found = await storeRoot(true);
      return saving.run(found, async () => {
        // A base revision marks an update, for which the visualization must exist; without one a
        // new visualization is made.
        const previous = baseRevision === undefined ? undefined : (await load(id)).record;
        if (!previous) {
          // A tool call that is run again gets back what it made the first time, and nothing is
          // written.
          const repeated = (await listIn(found)).find((record) => record.toolCallId === toolCallId);
          if (repeated) {
            check();
            return repeated;
          }
        } else {
          const revisions = await openStoreDirectory(found, [id, "revisions"]);
          // The agent in a fork may base its update on the source session's name for the revision.
          const base = (await readNote(revisions, baseRevision!, "copy")) ?? baseRevision;
          // If two updates both build on r1, the first makes r2 current and the second is refused
          // here, so it cannot overwrite what it has not seen.
          if (previous.revision !== base) refuse("可视化基础 revision 已过期，更新被拒绝");
          // Adding 1 beyond this would no longer give exact numbers, and versions decide which
          // revision is the latest.
          if (previous.recordVersion === Number.MAX_SAFE_INTEGER) refuse("可视化 recordVersion 已达上限");
        }
        // Stays at the previous time if the clock was set back, so updatedAt never falls from one
        // revision to the next; knownIn compares it with the end of a history.
        const now = Math.max(Date.now(), previous?.updatedAt ?? 0);
        // An update keeps the first revision's toolCallId, sourceMessageId and createdAt, takes
        // over sourceText unless a new one is given, and raises the version by one. The call that
        // made this revision is passed to write, which notes it beside the files.
        const draft = withoutAbsent({
          schemaVersion: 1 as const,
          id,
          sessionId,
          toolCallId: previous?.toolCallId ?? toolCallId,
          sourceMessageId: previous ? previous.sourceMessageId : sourceMessageId,
          sourceText: sourceText ?? previous?.sourceText,
          ...drawn,
          recordVersion: (previous?.recordVersion ?? 0) + 1,
          createdAt: previous?.createdAt ?? now,
          updatedAt: now,
        });
        return write(found, html, draft as Omit<VisualizationRecord, "revision">, toolCallId, check);
      });
    },

    list,
    read,
    readViewState,
    saveViewState,

    async follow(history) {
      const changed: VisualizationRecord[] = [];
      // list takes its own turn in the queue, so it is called before each visualization's turn
      // begins.
      for (const current of await list()) {
        const found = await storeRoot();
        await saving.run(found, async () => {
          const known = await knownIn(current, history);
          // A visualization of which the history knows no revision keeps its record as it is.
          if (!known || known.record.revision === current.revision) return;
          // Only the pointer to the current revision moves. Later revisions stay on disk, so a
          // history that is restored can make them current again.
          await writeStoreFile(join(found, current.id, "record.json"), JSON.stringify(known.record));
          changed.push(known.record);
        });
      }
      return changed;
    },

    // Hands over one revision of each visualization, the latest that the history knows of, which
    // need not be the current one.
    async passOn(to, history) {
      for (const current of await list()) {
        const known = await knownIn(current, history);
        if (!known) continue;
        const { id, revision } = known.record;
        const revisions = await openStoreDirectory(await storeRoot(), [id, "revisions"]);
        const copies = (await readdir(revisions)).flatMap((name) => (name.endsWith(".copy") ? name.slice(0, -5) : []));
        // Names are carried along through repeated forks. If A became B here and B becomes C
        // there, the next store notes both A and B as names for C.
        const earlier = await Promise.all(copies.map((copy) => readNote(revisions, copy, "copy")));
        await to.adopt({
          content: await read(id, revision),
          state: await readViewState(id, revision),
          callId: known.callId,
          knownAs: [revision, ...copies.filter((_, place) => earlier[place] === revision)],
        });
      }
    },

    // The session id is part of what is hashed, so the revision gets a new name here; the notes
    // written below lead from the old names to it. The version number is kept.
    async adopt({ content, state, callId, knownAs }) {
      const { revision: _, ...record } = content.record;
      const found = await storeRoot(true);
      // There is no turn that could be stopped, hence the empty check.
      const adopted = await saving.run(found, () =>
        write(found, content.html, { ...record, sessionId }, callId, () => {}),
      );
      const revisions = await openStoreDirectory(found, [adopted.id, "revisions"]);
      for (const name of knownAs) await writeStoreFile(notePath(revisions, name, "copy"), adopted.revision);
      // Outside the queue's turn above, because saveViewState waits for one itself. An empty state
      // needs no file, as a missing one reads as empty.
      if (Object.keys(state).length > 0) await saveViewState(adopted.id, adopted.revision, state);
    },
  };
}

/** "call": the tool call that has made the revision. "copy": what a revision of a fork's source is called here. */
type Note = "call" | "copy";
/**
 * Enough for a call id of 256 characters at four bytes each: 256 × 4 = 1024.
 */
const MOST_NOTE_BYTES = 1024;
const notePath = (revisions: string, revision: string, note: Note) => join(revisions, `${revision}.${note}`);

/**
 * A missing note is normal and gives undefined; other failures are thrown.
 */
async function readNote(revisions: string, revision: string, note: Note): Promise<string | undefined> {
  try {
    const text = await readBoundedTextFile(notePath(revisions, revision, note), MOST_NOTE_BYTES);
    // A copy note becomes part of a file name and must look like a revision; a call note is only
    // compared with known call ids.
    return note === "copy" ? checkedRevision(text) : text;
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}
