/**
 * A project carries a copy of its automations along. For this machine such a copy is foreign input: it speaks only of
 * automations of its own workspace, and what would run anew or otherwise arrives turned off.
 */
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import {
  atomicWriteFileSync,
  errorCode,
  fileStamp,
  readPlainFileSync,
  resolveWithoutLinks,
} from "@riziro/storage/files";
import { isProjectThere } from "@riziro/storage/workspaces";
import { isRecord, shortened } from "@riziro/shared";
import {
  computeNextRunAt,
  isWhole,
  toDayOfMonthList,
  toDayOfWeekList,
  toTimeOfDayList,
} from "@riziro/shared/automations";
import type { AgentWorkspace, Automation } from "@riziro/shared/messages";
import type { AutomationsPorts } from ".";
import { checkAutomationFields, checkTimeZone } from "./inputs";
import type { AutomationIndex, AutomationIndexFile } from "./index-file";
import { workFields, workOf } from "./record";

const LARGEST_COPY = 1024 * 1024;
const MOST_COPIES = 200;
const LONGEST_NAME = 500;
const SHOWN_NAME = 40;
/** Occurrences are named after it, and the `:` in their names must stay theirs. */
const ID = /^[\w-]{1,100}$/;

type Copy = Pick<Automation, "id" | "name" | "updatedAt" | "createdAt"> & Partial<Automation>;

/** Errors, runs and chats stay on this machine. */
const copyOf = (automation: Automation): Copy => {
  const { id, name, createdAt, updatedAt, editedAt = updatedAt } = automation;
  const work = workFields.map((field) => [field, automation[field]]);
  return { id, name, createdAt, updatedAt: editedAt, ...(Object.fromEntries(work) as Partial<Automation>) };
};

/** What the file says, with all that we do not know. Undefined without one; throws when it cannot be understood. */
function readStored(path: string): { automations: unknown[] } | undefined {
  let text: string;
  try {
    text = readPlainFileSync(path, LARGEST_COPY).toString();
  } catch (error) {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  }
  const stored: unknown = JSON.parse(text);
  if (!isRecord(stored) || !Array.isArray(stored.automations)) throw new Error("没有任务列表");
  return { ...stored, automations: stored.automations as unknown[] };
}

function copiesIn(path: string, entries: readonly unknown[]): Copy[] {
  if (entries.length > MOST_COPIES) console.warn(`[定时任务] 项目任务副本过多，只读取前 ${MOST_COPIES} 个: ${path}`);
  return entries.slice(0, MOST_COPIES).flatMap((entry) => {
    try {
      return isRecord(entry) ? [checkedCopy(entry)] : [];
    } catch (error) {
      console.warn(`[定时任务] 忽略无效的项目任务副本: ${path}`, error);
      return [];
    }
  });
}

function checkedCopy(entry: Readonly<Record<string, unknown>>): Copy {
  const { id, name, prompt, scheduleType, updatedAt, createdAt } = entry;
  const isNamed = typeof id === "string" && ID.test(id) && typeof name === "string" && name.length <= LONGEST_NAME;
  const isVisible = isNamed && /[^\s\p{C}]/u.test(name);
  if (!isVisible || typeof prompt !== "string" || !prompt || !scheduleType) throw new Error("缺少必要字段");
  const given = Object.fromEntries(workFields.map((field) => [field, entry[field] || undefined]));
  checkTimeZone(given.timeZone);
  checkAutomationFields(given);
  const execution = {
    ...given,
    timeOfDay: toTimeOfDayList(given.timeOfDay),
    dayOfWeek: toDayOfWeekList(given.dayOfWeek),
    dayOfMonth: toDayOfMonthList(given.dayOfMonth),
  };
  computeNextRunAt(execution as unknown as Automation);
  // A time from the future would go before everything that the person changes here.
  const past = (time: unknown) => (isWhole(time) ? Math.min(Math.max(time, 0), Date.now()) : 0);
  return { ...execution, id, name, updatedAt: past(updatedAt), createdAt: past(createdAt) };
}

interface KnownProject {
  /** Which version of its file was read or written last; undefined when there was none. */
  stamp: string | undefined;
  /** What each automation did when the file and this machine last agreed. Only what is otherwise now is written. */
  agreed: ReadonlyMap<string, string>;
}

const SWITCHED_OFF = "别人在项目里改了它，所以先停用。看过内容后，可以重新启用。";

type MirrorPorts = Pick<AutomationsPorts, "sessions" | "storageOf" | "tellPerson">;

export function createProjectMirrors({ sessions, storageOf, tellPerson }: MirrorPorts) {
  const startedAt = Date.now();
  /** Before a project's copy was read it is not written: it may hold what this machine does not know yet. */
  const known = new Map<string, KnownProject>();
  const keyOf = ({ id, rootPath }: AgentWorkspace) => `${id}|${rootPath}`;

  /** Throws for a project that is away, and for one whose folder leads elsewhere. */
  function pathOf(workspace: AgentWorkspace): string {
    const { rootPath, configDir } = storageOf(workspace);
    return resolveWithoutLinks(rootPath, join(configDir, "automations.json"));
  }
  const stampOf = (workspace: AgentWorkspace) => {
    try {
      return fileStamp(pathOf(workspace));
    } catch {
      return undefined; // said when it is read
    }
  };

  function merged(index: AutomationIndex, copy: Copy, workspace: AgentWorkspace): Automation | undefined {
    const own = index.automations.find(({ id }) => id === copy.id);
    const editedAt = copy.updatedAt;
    if (own && own.workspaceId !== workspace.id) return undefined;
    // Before that was noted, the project had whatever was changed here: what is otherwise there comes from somebody else.
    if (own?.editedAt !== undefined && own.editedAt >= editedAt) return undefined;
    if (own && workOf(own) === workOf(copy)) return { ...own, editedAt };
    const before =
      own ?? ({ permissionMode: "bypassPermissions", runCount: 0, runHistory: [] } as unknown as Automation);
    const next = { ...before, ...copy, editedAt, workspaceId: workspace.id };
    // The automation's preset lies in the project too, and is looked up when the person turns it on.
    return {
      ...next,
      active: false,
      ...(own?.active && { dispatchBlockReason: SWITCHED_OFF }),
      presetReference: undefined,
      nextRunAt: computeNextRunAt(next),
    };
  }

  function merge(index: AutomationIndex, { copy, workspace }: { copy: Copy; workspace: AgentWorkspace }): boolean {
    const automation = merged(index, copy, workspace);
    if (!automation) return false;
    const place = index.automations.findIndex(({ id }) => id === copy.id);
    index.automations.splice(place < 0 ? index.automations.length : place, 1, automation);
    if (!automation.active) index.triggers = index.triggers.filter(({ automationId }) => automationId !== copy.id);
    return true;
  }

  const activeIn = ({ automations }: AutomationIndex) =>
    new Set(automations.flatMap(({ id, active }) => (active ? [id] : [])));

  function tellOfSwitchedOff(automations: readonly Automation[]): void {
    const [first] = automations;
    if (!first) return;
    const names = automations.map(({ name }) => `「${shortened(name, SHOWN_NAME)}」`).join("");
    tellPerson(first, `定时任务${names}已停用`, SWITCHED_OFF);
  }

  const ownOf = ({ automations }: AutomationIndex, { id }: AgentWorkspace) =>
    automations.filter(({ workspaceId }) => workspaceId === id);

  /** What was changed here while the project could not be written. */
  const pendingIn = (index: AutomationIndex, workspace: AgentWorkspace, before: KnownProject | undefined) =>
    ownOf(index, workspace).flatMap((one) => {
      const isSettled = before ? before.agreed.get(one.id) === workOf(one) : (one.editedAt ?? 0) < startedAt;
      return isSettled ? [] : [one.id];
    });

  /**
   * All else is as it should be: what is missing in the file was deleted by somebody else, who does not want it back, and
   * what is older there belongs to the branch.
   */
  function agreedOn(index: AutomationIndex, workspace: AgentWorkspace, copies: readonly Copy[], pending: string[]) {
    const works = new Map(ownOf(index, workspace).map((one) => [one.id, workOf(one)]));
    for (const id of pending) works.delete(id);
    for (const copy of copies) if (pending.includes(copy.id)) works.set(copy.id, workOf(copy));
    return works;
  }

  return {
    /** Every project's copy when it is there, and again when somebody has changed it. True when something came of it. */
    mergeInto(file: AutomationIndexFile): boolean {
      const unread = sessions
        .listWorkspaces()
        .filter((one) => one.rootPath && isProjectThere(one.rootPath))
        .map((workspace) => ({ workspace, stamp: stampOf(workspace), before: known.get(keyOf(workspace)) }))
        .filter(({ stamp, before }) => !before || before.stamp !== stamp);
      if (unread.length === 0) return false;
      const found = unread.map((one) => ({
        ...one,
        copies: read(one.workspace),
        pending: pendingIn(file.read(), one.workspace, one.before),
      }));
      const copies = found.flatMap(({ workspace, copies }) => copies?.map((copy) => ({ copy, workspace })) ?? []);
      const wereActive = activeIn(file.read());
      try {
        const count = file.change((index) => copies.filter((each) => merge(index, each)).length || undefined);
        for (const { workspace, stamp, before, copies, pending } of found) {
          // A branch without the file says nothing about what is in it.
          const agreed = copies ? agreedOn(file.read(), workspace, copies, pending) : before?.agreed;
          known.set(keyOf(workspace), { stamp, agreed: agreed ?? new Map() });
        }
        tellOfSwitchedOff(file.read().automations.filter(({ id, active }) => !active && wereActive.has(id)));
        return count !== undefined;
      } catch (error) {
        console.warn("[定时任务] 项目任务对账后写回全局索引失败:", error);
        return false;
      }
    },

    /** Into each project's copy goes what somebody has changed here. All else in it stays as others have left it. */
    write(index: AutomationIndex): void {
      for (const workspace of sessions.listWorkspaces()) {
        const before = known.get(keyOf(workspace));
        if (!before) continue;
        const own = new Map(ownOf(index, workspace).map((one) => [one.id, one]));
        const works = new Map([...own].map(([id, one]) => [id, workOf(one)]));
        const changed = new Set([...works].flatMap(([id, work]) => (before.agreed.get(id) === work ? [] : [id])));
        const deleted = new Set([...before.agreed.keys()].filter((id) => !own.has(id)));
        if (changed.size + deleted.size === 0) continue;
        try {
          const path = pathOf(workspace);
          // On a branch that does not know the project, the file would keep git from going back to one that does.
          if (!existsSync(join(dirname(path), "riziro.json"))) continue;
          const stored = readStored(path);
          const idOf = (entry: unknown) => (isRecord(entry) ? String(entry.id) : "");
          const kept = (stored?.automations ?? []).filter((entry) => !deleted.has(idOf(entry)));
          const held = new Set(kept.map(idOf));
          const added = [...own.values()].filter(({ id }) => !held.has(id) && (!stored || changed.has(id)));
          const automations = [
            ...kept.map((entry) => (changed.has(idOf(entry)) ? copyOf(own.get(idOf(entry))!) : entry)),
            ...added.map(copyOf),
          ];
          atomicWriteFileSync(path, `${JSON.stringify({ version: 1, ...stored, automations }, null, 2)}\n`);
          known.set(keyOf(workspace), { stamp: fileStamp(path), agreed: works });
        } catch (error) {
          console.warn(`[定时任务] 写入项目任务镜像失败 (${workspace.rootPath}):`, error);
        }
      }
    },
  };

  /** Undefined when there is none. */
  function read(workspace: AgentWorkspace): Copy[] | undefined {
    try {
      const path = pathOf(workspace);
      const stored = readStored(path);
      return stored && copiesIn(path, stored.automations);
    } catch (error) {
      console.warn(`[定时任务] 忽略无法读取的项目任务副本 (${workspace.rootPath}):`, error);
      return [];
    }
  }
}
