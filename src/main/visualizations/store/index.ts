/**
 * What the agents of a session have drawn, in a folder of its own: of each visualization the current record, and every
 * revision under a name made of its content. A revision never changes. Whatever is read is checked anew.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { lstat, readdir, realpath } from "node:fs/promises";
import { dirname, join } from "node:path";
import { ensureFolder, errorCode } from "@riziro/session-store/files";
import { createKeyedQueue } from "@riziro/session-store/work";
import { categoryOf, type ChartSpec, type ViewState } from "@riziro/shared/charts";
import { VISUALIZATION_LIMITS } from "@riziro/shared/limits";
import type { VisualizationContent, VisualizationObject, VisualizationRecord } from "@riziro/shared/messages";
import { validateChartSpec } from "../checks/chart";
import { bytesOf, optionalText, present, refuse, requiredText } from "../checks/fields";
import { validateVisualizationObjects } from "../checks/objects";
import { validateViewState } from "../checks/view-state";
import {
  checkVisualizationQuota,
  openStoreDirectory,
  readBoundedTextFile,
  VISUALIZATION_ID,
  writeStoreFile,
} from "./files";
import {
  checkedId,
  checkedKind,
  checkedRevision,
  computeVisualizationRevision,
  MOST_SOURCE_TEXT,
  parseVisualizationRecord,
  summaryOf,
  titleOf,
} from "./record";

const { maxHtmlBytes, maxStateBytes, maxObjects } = VISUALIZATION_LIMITS;
/** Texts are at most four bytes a character, and JSON can write each as six. */
const MOST_RECORD_BYTES = 6 * (maxObjects * (128 + 200 + 2000) + MOST_SOURCE_TEXT + 128 * 1024);
/**
 * Bytes that each save adds to its claim on the quota, beyond what it writes itself. View state is
 * written later, without a quota check of its own.
 */
const STATE_RESERVE = 16_384;

/** What an agent hands in: a chart, or a page that it has written. */
export interface VisualizationInput {
  filePath?: string | undefined;
  format?: unknown;
  chart?: unknown;
  title?: unknown;
  summary?: unknown;
  kind?: unknown;
  objects?: unknown;
  visualizationId?: string | undefined;
  baseRevision?: string | undefined;
  sourceMessageId?: string | undefined;
  sourceText?: string | undefined;
}

/**
 * What a save needs to know about the call behind it. The `toolCallId` also serves to recognize a
 * call that is made a second time.
 */
export interface Presentation {
  toolCallId: string;
  /** Reads the page that the agent names, if its session may. */
  readPage(path: string): Promise<string>;
  /** Throws when nothing may be published any more. */
  check(): void;
}

export interface VisualizationStore {
  save(input: VisualizationInput, presentation: Presentation): Promise<VisualizationRecord>;
  /** Oldest first. What cannot be read is left out. */
  list(): Promise<VisualizationRecord[]>;
  /** The current revision unless one is named. */
  read(id: unknown, revision?: unknown): Promise<VisualizationContent>;
  /** Empty as long as the person has changed nothing. */
  readViewState(id: unknown, revision: unknown): Promise<ViewState>;
  /**
   * Replaces what was kept for this one revision; other revisions have their own state.
   */
  saveViewState(id: unknown, revision: unknown, state: unknown): Promise<void>;
  /** Gives another session's store all that there was at that time, with what the person had chosen in it. */
  passOn(to: Pick<VisualizationStore, "adopt">, until: number): Promise<void>;
  /**
   * Takes over content from another session under this store's session id, which gives it a new
   * revision.
   */
  adopt(content: VisualizationContent, state: ViewState): Promise<void>;
}

/**
 * Shared by all stores of the process and keyed by the resolved folder, so that two stores opened
 * on one folder wait for each other.
 */
const saving = createKeyedQueue();
const isMissing = (error: unknown) => errorCode(error) === "ENOENT";

/** `root` need not exist before something is saved. */
export function openVisualizationStore(root: string, sessionId: string): VisualizationStore {
  async function storeRoot(create = false): Promise<string> {
    // This has to come before `realpath`, which fails when the parent folder does not exist.
    if (create) ensureFolder(root);
    const parent = await realpath(dirname(root));
    // Only the last part of the path is handed on as a name: for "/a/b/s1" the parent has 4
    // characters, and the slice from 5 on gives "s1".
    return openStoreDirectory(parent, [root.slice(dirname(root).length + 1)]);
  }

  // Reads one record file and tells three failures apart: it is missing, it cannot be read, or its
  // content is no valid record. Only then is it compared with what the caller expected to find
  // there.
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
    // A record has to lie in the folder of its own id and in the store of its own session, so a
    // folder copied over from another session is refused.
    if (record.id !== id || record.sessionId !== sessionId) refuse("可视化记录不存在或不属于当前会话");
    if (expectedRevision && record.revision !== expectedRevision) refuse("可视化记录损坏：revision 不匹配");
    return record;
  }

  // Finds a visualization and the wanted revision, and returns its record with the path of its
  // page. The page itself is not read here; `read` does that and checks the hash.
  async function load(wantedId: unknown, wantedRevision?: unknown) {
    const id = checkedId(wantedId);
    const revision = wantedRevision === undefined ? undefined : checkedRevision(wantedRevision);
    // Only a missing folder gets a message of its own; other errors go on unchanged.
    const found = await storeRoot().catch((error: unknown) => {
      if (isMissing(error)) refuse("可视化记录不存在：会话可视化存储尚未创建");
      throw error;
    });
    const directory = await openStoreDirectory(found, [id]).catch((error: unknown) => {
      if (isMissing(error)) refuse("可视化记录不存在：存储中找不到该修订（可能已被清理或删除）");
      throw error;
    });
    // The current record is read even when an older revision is wanted, so a damaged `record.json`
    // blocks the older ones too.
    const current = await readRecordFile(join(directory, "record.json"), id);
    const revisions = await openStoreDirectory(directory, ["revisions"]);
    const wanted = revision ?? current.revision;
    const record = await readRecordFile(join(revisions, `${wanted}.json`), id, wanted);
    // The current record exists twice, and both copies must say the same. Comparing their JSON
    // works because parsing gives both the same order of keys.
    if (wanted === current.revision && JSON.stringify(record) !== JSON.stringify(current)) {
      refuse("可视化记录损坏：当前记录与修订不匹配");
    }
    return { directory, record, htmlPath: join(revisions, `${wanted}.html`) };
  }

  // Loads every visualization in the folder, and one that fails costs only itself and a warning.
  // Pages are measured but not read, so a changed page is noticed by `read` and not here.
  async function listIn(found: string): Promise<VisualizationRecord[]> {
    const records: VisualizationRecord[] = [];
    for (const entry of await readdir(found, { withFileTypes: true })) {
      // Files and folders with other names are passed over without a warning, as they are no
      // visualizations.
      if (!entry.isDirectory() || !VISUALIZATION_ID.test(entry.name)) continue;
      try {
        const { record, htmlPath } = await load(entry.name);
        // `lstat` does not follow links, so a link in the place of a page is not taken for a file.
        const page = await lstat(htmlPath);
        if (page.isFile() && page.size <= maxHtmlBytes) records.push(record);
      } catch (error) {
        console.warn(`[可视化] 跳过不可读的记录 ${entry.name}：${(error as Error).message || "未知错误"}`);
      }
    }
    // Equal times are settled by the id, which keeps the order the same from one call to the next.
    return records.sort((one, other) => one.createdAt - other.createdAt || one.id.localeCompare(other.id));
  }

  /** The record is what counts: until it is replaced, the new revision is not there for anybody. */
  async function write(
    found: string,
    html: string,
    draft: Omit<VisualizationRecord, "revision">,
    check: () => void,
  ): Promise<VisualizationRecord> {
    // In the order in which a record is read back, which its name depends on.
    const { revision: _, ...checked } = parseVisualizationRecord({ ...draft, revision: "0".repeat(64) });
    // The hash covers the record without its revision, since a name cannot be part of what it is
    // made from.
    const revision = computeVisualizationRevision(html, checked);
    const record = parseVisualizationRecord({ ...checked, revision });
    const text = JSON.stringify(record);
    // This has to be asked before the folder is created below; afterwards each visualization would
    // look like an old one.
    const isNew = !existsSync(join(found, record.id));
    // The record's text counts twice because it is written twice, beside the page and as
    // `record.json`. A page of 1,000 bytes with a record of 500 claims 1,000 + 1,000 + 16,384 =
    // 18,384 bytes.
    await checkVisualizationQuota(found, bytesOf(html) + 2 * bytesOf(text) + STATE_RESERVE, isNew);
    const revisions = await openStoreDirectory(found, [record.id, "revisions"], true);
    // Page and revision record come first, so `record.json` never names a revision whose files are
    // still to be written.
    await writeStoreFile(join(revisions, `${revision}.html`), html, { isImmutable: true });
    await writeStoreFile(join(revisions, `${revision}.json`), text, { isImmutable: true });
    // The turn may have ended during the writes above. The same check goes along as
    // `beforeCommit`, for the last moment before the record is replaced.
    check();
    await writeStoreFile(join(found, record.id, "record.json"), text, { beforeCommit: check });
    return record;
  }

  async function list(): Promise<VisualizationRecord[]> {
    try {
      return await listIn(await storeRoot());
    } catch (error) {
      // A session that has saved nothing has no folder yet, and that means an empty list and not
      // an error.
      if (isMissing(error)) return [];
      throw error;
    }
  }

  // Reads a revision and proves it: the page has to suit its format, and the hash over page and
  // record has to give the revision again.
  async function read(id: unknown, wantedRevision?: unknown): Promise<VisualizationContent> {
    const { record, htmlPath } = await load(id, wantedRevision);
    const { revision, ...content } = record;
    let html: string;
    try {
      html = await readBoundedTextFile(htmlPath, maxHtmlBytes);
      if (record.format === "chart") {
        // A chart is drawn from its record, so its page file exists but has to be empty. For the
        // other formats an empty page is damage.
        if (html !== "") refuse("原生图表记录损坏");
      } else {
        if (html === "") refuse("可视化 HTML 内容为空");
        await checkPage(html, record.format);
      }
    } catch (error) {
      // The refusals thrown inside the block land here as well and come out with the prefix for
      // damaged records.
      if (isMissing(error)) refuse("可视化记录不存在：存储中找不到该修订内容");
      return refuse(`可视化记录损坏：${(error as Error).message || "HTML 无效"}`);
    }
    // `content` has kept the key order of the parsed record, the same that `write` hashed; another
    // order would give another hash.
    if (computeVisualizationRevision(html, content) !== revision) refuse("可视化记录损坏：revision hash 不匹配");
    return { record, html };
  }

  async function readViewState(id: unknown, revision: unknown): Promise<ViewState> {
    // `load` would take an undefined revision for the current one, so it is checked first and has
    // to be named.
    const { directory } = await load(id, checkedRevision(revision));
    try {
      const folder = await openStoreDirectory(directory, ["state"]);
      const text = await readBoundedTextFile(join(folder, `${String(revision)}.json`), maxStateBytes);
      return validateViewState(JSON.parse(text));
    } catch (error) {
      // Either the folder or the file can be missing, and both mean that nothing was saved for
      // this revision.
      if (isMissing(error)) return {};
      return refuse(`可视化视图状态损坏：${(error as Error).message || "状态无效"}`);
    }
  }

  async function saveViewState(id: unknown, revision: unknown, state: unknown): Promise<void> {
    // The state is checked before the store is touched, so a refused one leaves no folder behind.
    const text = JSON.stringify(validateViewState(state));
    // Loading first makes sure that the revision exists and belongs to this session.
    const { directory } = await load(id, checkedRevision(revision));
    const folder = await openStoreDirectory(directory, ["state"], true);
    await writeStoreFile(join(folder, `${String(revision)}.json`), text);
  }

  // Gives the record as it stood at `time`, or undefined if there was none yet. With versions
  // updated at 10, 20 and 30, a time of 25 gives the second and a time of 5 gives nothing.
  async function recordAt(record: VisualizationRecord, time: number): Promise<VisualizationRecord | undefined> {
    if (record.updatedAt <= time) return record;
    const revisions = await openStoreDirectory(await storeRoot(), [record.id, "revisions"]);
    const names = (await readdir(revisions)).filter((name) => name.endsWith(".json"));
    const all = await Promise.all(names.map((name) => readRecordFile(join(revisions, name), record.id)));
    const earlier = all.filter(({ updatedAt }) => updatedAt <= time);
    // Sorted by version and not by time, because two versions can carry the same `updatedAt`.
    return earlier.sort((one, other) => one.recordVersion - other.recordVersion).at(-1);
  }

  return {
    // Checks the input and reads the page outside the queue, and then, in the queue, compares the
    // base and writes. A slow page therefore does not hold up other saves, and bad input is
    // refused before a folder is made.
    async save(input, { toolCallId, readPage, check }) {
      check();
      const title = titleOf(input.title);
      const summary = summaryOf(input.summary);
      const chart = input.chart === undefined ? undefined : validateChartSpec(input.chart);
      if ((chart === undefined) === (input.filePath === undefined)) refuse("必须且只能提供 chart 或 filePath");
      if (chart && (input.format !== undefined || input.objects !== undefined)) {
        refuse("原生图表的格式与对象由宿主生成");
      }
      const { format: wanted = "html" } = input;
      if (wanted !== "html" && wanted !== "fragment") refuse("可视化输入格式无效");
      const format = chart ? "chart" : wanted;
      const kind = input.kind === undefined ? (chart ? "data" : "explanation") : checkedKind(input.kind);
      const objects = validateVisualizationObjects(chart ? objectsOf(chart) : input.objects);
      const sourceMessageId = optionalText(input.sourceMessageId, 256, "sourceMessageId");
      const sourceText = optionalText(input.sourceText, MOST_SOURCE_TEXT, "来源文本");
      // The call id becomes part of the record, so it is checked before the page is read.
      requiredText(toolCallId, 256, "toolCallId");
      const { visualizationId, baseRevision } = input;
      if ((visualizationId === undefined) !== (baseRevision === undefined)) {
        refuse("更新可视化必须同时提供 visualizationId 和 baseRevision");
      }
      const id = visualizationId === undefined ? randomUUID() : checkedId(visualizationId);
      if (baseRevision !== undefined) checkedRevision(baseRevision);
      const html = chart ? "" : withCharset(await readPage(requiredText(input.filePath, 4096, "文件路径")));
      if (!chart) await checkPage(html, format);

      const found = await storeRoot(true);
      // Comparing the base revision and writing the next one belong in one turn of the queue.
      // Otherwise two changes could both find the same base current, and the later would silently
      // replace the earlier.
      return saving.run(found, async () => {
        const previous = visualizationId === undefined ? undefined : (await load(id)).record;
        if (!previous) {
          // A call that is repeated gets the record it made before, as it is now, instead of a
          // second visualization. This is for new ones only; a repeated change already fails
          // because its base has expired.
          const repeated = (await listIn(found)).find((record) => record.toolCallId === toolCallId);
          if (repeated) {
            check();
            return repeated;
          }
        } else {
          if (previous.revision !== baseRevision) refuse("可视化基础 revision 已过期，更新被拒绝");
          // One more would go beyond the whole numbers that a record may hold, and the parser
          // would refuse it.
          if (previous.recordVersion === Number.MAX_SAFE_INTEGER) refuse("可视化 recordVersion 已达上限");
        }
        // The time never runs backwards within a visualization, even if the clock was set back:
        // with a last update at 2,000 and a clock at 1,500, the new one is dated 2,000.
        const now = Math.max(Date.now(), previous?.updatedAt ?? 0);
        // An update keeps the id, the first call, the source message and the time of creation. The
        // source text stays unless a new one is given, while title, summary, kind, format, chart
        // and objects come from this input.
        const draft = present({
          schemaVersion: 1 as const,
          id,
          sessionId,
          toolCallId: previous?.toolCallId ?? toolCallId,
          sourceMessageId: previous ? previous.sourceMessageId : sourceMessageId,
          sourceText: sourceText ?? previous?.sourceText,
          title,
          kind,
          format,
          chart,
          summary,
          objects,
          recordVersion: (previous?.recordVersion ?? 0) + 1,
          createdAt: previous?.createdAt ?? now,
          updatedAt: now,
        });
        return write(found, html, draft as Omit<VisualizationRecord, "revision">, check);
      });
    },

    list,
    read,
    readViewState,
    saveViewState,

    // Goes through the visualizations one after the other and hands on the version of that time;
    // those made later are skipped. Page and state are both read under the revision of this
    // session, because the copy will have another.
    async passOn(to, until) {
      for (const current of await list()) {
        const record = await recordAt(current, until);
        if (record)
          await to.adopt(await read(record.id, record.revision), await readViewState(record.id, record.revision));
      }
    },

    // The old revision is dropped because the session id is part of what is hashed. Id, version
    // and times stay as they were.
    async adopt({ record: { revision: _, ...record }, html }, state) {
      const found = await storeRoot(true);
      // No turn stands behind an adoption that could end meanwhile, so the check does nothing.
      const adopted = await saving.run(found, () => write(found, html, { ...record, sessionId }, () => {}));
      // The state goes under the new revision, the only one that this store knows; an empty state
      // needs no file, as a missing one reads as empty.
      if (Object.keys(state).length > 0) await saveViewState(adopted.id, adopted.revision, state);
    },
  };
}

/**
 * A record without a format is checked as a whole page, like one with "html".
 */
async function checkPage(html: string, format: VisualizationRecord["format"]): Promise<void> {
  // The parser is large, and the host starts without it.
  const { checkVisualizationFragment, checkVisualizationHtml } = await import("../checks/html");
  if (format === "fragment") checkVisualizationFragment(html);
  else checkVisualizationHtml(html);
}

/** What an old editor has saved without one would be read in the system's own. */
const withCharset = (html: string) => (/charset/i.test(html) ? html : `<meta charset="UTF-8">\n${html}`);

/** Each row can be pointed at, and says in words what it holds. */
const objectsOf = (chart: ChartSpec): VisualizationObject[] =>
  chart.data.map((row, index) => ({
    id: `row-${index}`,
    label: (categoryOf({ xKey: chart.nameKey ?? chart.xKey }, row).trim() || `第 ${index + 1} 项`).slice(0, 200),
    text: Object.entries(row)
      .map(([name, value]) => `${name}: ${value}`)
      .join("；")
      .slice(0, 2000),
  }));
