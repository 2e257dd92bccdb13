/** `automations.json`: the automations of this desktop and their occurrences. */
import { isDeepStrictEqual } from "node:util";
import { assertHere, createJsonDocument, separated, textOfRecord } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { toDayOfMonthList, toDayOfWeekList, toTimeOfDayList } from "@riziro/shared/automations";
import type { Automation, AutomationTrigger } from "@riziro/shared/messages";
import { isAskedFor, isOccurrence, withoutOldTriggers } from "./occurrences";
import { isFurtherTry } from "./record";

const VERSION = 4;

export interface AutomationIndex {
  version: number;
  automations: Automation[];
  triggers: AutomationTrigger[];
}

export interface AutomationIndexFile {
  /** Nobody changes what it answers. */
  read(): AutomationIndex;
  /** A step gives records new fields, and changes nothing inside a field. Answering undefined leaves the file as it is. */
  change<Result>(step: (draft: AutomationIndex) => Result | undefined): Result | undefined;
  /**
   * The occurrences that were running when the last host ended, and those that somebody had wanted at once. They still say
   * so, until somebody settles them.
   */
  interrupted: readonly AutomationTrigger[];
}

const isAutomation = (entry: unknown): entry is Automation =>
  isRecord(entry) && ["id", "name", "prompt"].every((field) => typeof entry[field] === "string");

/** Earlier versions had other values; "auto" never outlives a restart. */
function upgraded(stored: Automation): Automation {
  const { sessionMode, timeOfDay, dayOfWeek, dayOfMonth } = stored as Omit<Automation, "sessionMode"> & {
    sessionMode?: string;
  };
  return {
    ...stored,
    ...(sessionMode === "new" && { sessionMode: "daily" }),
    permissionMode: "bypassPermissions",
    timeOfDay: toTimeOfDayList(timeOfDay),
    dayOfWeek: toDayOfWeekList(dayOfWeek),
    dayOfMonth: toDayOfMonthList(dayOfMonth),
    runHistory: Array.isArray(stored.runHistory) ? stored.runHistory.filter(isRecord) : [],
  };
}

function parse(stored: unknown): AutomationIndex {
  if (!isRecord(stored) || typeof stored.version !== "number") throw new Error("索引文件缺少有效 version 字段");
  const { version, automations, triggers } = stored as Partial<AutomationIndex> & { version: number };
  const isNewer = version > VERSION;
  if (isNewer) {
    console.warn(
      `[定时任务] 索引文件版本 ${version} 高于当前构建（${VERSION}），将以原数据加载，可能存在不识别的字段；请尽量升级到最新版本。`,
    );
  }
  // One entry that is none takes no other along.
  const list = Array.isArray(automations) ? automations.filter(isAutomation) : [];
  return {
    ...stored,
    version: Math.max(version, VERSION),
    automations: isNewer ? list : list.map(upgraded),
    triggers: Array.isArray(triggers) ? triggers.filter(isOccurrence) : [],
  };
}

const emptyIndex = (): AutomationIndex => ({ version: VERSION, automations: [], triggers: [] });

/** The automations in a file of another computer. */
export const automationsIn = (stored: unknown): Automation[] => parse(stored).automations;

/** For who does not run them: a Core that has this desktop's data writes the file. */
export const readAutomationIndex = (path: string): AutomationIndex =>
  createJsonDocument({ path, parse, initial: emptyIndex, isReadOnly: true }).read().value;

/** What runs in a session now. */
export function automationAtWork({ automations, triggers }: AutomationIndex, sessionId: string) {
  const trigger = triggers.find(({ status, targetSessionId }) => status === "running" && targetSessionId === sessionId);
  return automations.find(({ id }) => id === trigger?.automationId);
}

/** When the automation is tried once more whose last run has failed in this session: before its schedule has it next. */
export function triesAgainAt({ automations }: AutomationIndex, sessionId: string): number | undefined {
  const automation = automations.find(
    ({ active, runHistory: [last] }) => active && last?.status === "error" && last.sessionId === sessionId,
  );
  return automation && isFurtherTry(automation) ? automation.nextRunAt : undefined;
}

/** A record that has not changed stays the same object. */
const listOf = (records: readonly object[]) => separated(records.map(textOfRecord), ",\n");

function encode({ automations, triggers, ...rest }: AutomationIndex): Uint8Array[] {
  return [
    Buffer.from(`${JSON.stringify(rest).slice(0, -1)},\n"automations":[\n`),
    ...listOf(automations),
    Buffer.from('\n],\n"triggers":[\n'),
    ...listOf(triggers),
    Buffer.from("\n]}\n"),
  ];
}

/** Read once; from then on what this process has written is what counts. So it is for who may write. */
export function openAutomationIndex(path: string): AutomationIndexFile {
  assertHere(path);
  const outdated = new WeakSet<AutomationIndex>();
  const document = createJsonDocument<AutomationIndex>({
    path,
    encode,
    parse(stored) {
      const index = parse(stored);
      if (!isDeepStrictEqual(index, stored)) outdated.add(index);
      return index;
    },
    initial: emptyIndex,
  });
  let { value } = document.read();
  function write(index: AutomationIndex): void {
    document.write(index);
    value = index;
  }
  if (outdated.has(value)) {
    try {
      write(value);
      console.info(
        "[定时任务] 索引已迁移至最新版本（sessionMode: new → daily，permissionMode: auto → bypassPermissions）",
      );
    } catch (error) {
      console.warn("[定时任务] 迁移后的索引暂时无法写入:", error);
    }
  }
  return {
    read: () => value,
    change(step) {
      const { automations, triggers, ...rest } = value;
      const draft = { ...rest, automations: automations.map((one) => ({ ...one })), triggers: [...triggers] };
      const result = step(draft);
      if (result === undefined) return undefined;
      const before = new Map(automations.map((one) => [one.id, one]));
      write({
        ...draft,
        automations: draft.automations.map((one) => {
          const known = before.get(one.id);
          return known && hasSameFields(known, one) ? known : one;
        }),
        triggers: withoutOldTriggers(draft.triggers),
      });
      return result;
    },
    interrupted: value.triggers.filter((one) => one.status === "running" || isAskedFor(one)),
  };
}

function hasSameFields(one: object, other: object): boolean {
  const fields = Object.entries(one);
  return (
    fields.length === Object.keys(other).length && fields.every(([field, value]) => value === Reflect.get(other, field))
  );
}
