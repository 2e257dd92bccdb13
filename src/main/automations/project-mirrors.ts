/**
 * A project carries a copy of its automations along. For this machine such a copy is foreign input: it speaks only of
 * automations of its own workspace, and what would run anew or otherwise arrives turned off.
 */
import { existsSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { assertPlainFile, atomicWriteFileSync, errorCode, resolveWithoutLinks } from "@riziro/session-store/files";
import { isProjectThere } from "@riziro/session-store/workspaces";
import { isRecord } from "@riziro/shared";
import {
  computeNextRunAt,
  isWhole,
  toDayOfMonthList,
  toDayOfWeekList,
  toTimeOfDayList,
} from "@riziro/shared/automations";
import type { AgentWorkspace, Automation } from "@riziro/shared/messages";
import type { AutomationsPorts } from ".";
import { checkAutomationFields, checkTimeZone } from "./field-checks";
import type { AutomationIndex, AutomationIndexFile } from "./index-file";

/**
 * What decides what runs, when, and with which rights; the agent reads the name too. Errors, runs and chats stay on this
 * machine.
 */
const executionFields = [
  "prompt",
  "scheduleType",
  "intervalMinutes",
  "timeOfDay",
  "timeZone",
  "dayOfWeek",
  "dayOfMonth",
  "scheduledAt",
  "name",
  "maxRuns",
  "agentRuntime",
  "presetId",
  "sessionMode",
] as const;
const LARGEST_COPY = 1024 * 1024;
const MOST_COPIES = 200;
const LONGEST_NAME = 500;
/** Occurrences are named after it, and the `:` in their names must stay theirs. */
const ID = /^[\w-]{1,100}$/;

type Copy = Pick<Automation, "id" | "name" | "updatedAt" | "createdAt"> & Partial<Automation>;

const copyOf = (automation: Automation): Copy => {
  const { id, name, createdAt, updatedAt } = automation;
  const execution = executionFields.map((field) => [field, automation[field as keyof Automation]]);
  return { id, name, createdAt, updatedAt, ...(Object.fromEntries(execution) as Partial<Automation>) };
};

function readCopies(path: string): Copy[] {
  let stored: unknown;
  try {
    assertPlainFile(path, LARGEST_COPY);
    stored = JSON.parse(readFileSync(path, "utf8"));
  } catch (error) {
    if (errorCode(error) !== "ENOENT") console.warn(`[定时任务] 忽略无法读取的项目任务副本: ${path}`, error);
    return [];
  }
  const list = isRecord(stored) && Array.isArray(stored.automations) ? (stored.automations as unknown[]) : [];
  if (list.length > MOST_COPIES) console.warn(`[定时任务] 项目任务副本过多，只读取前 ${MOST_COPIES} 个: ${path}`);
  return list.slice(0, MOST_COPIES).flatMap((entry) => {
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
  const given = Object.fromEntries(executionFields.map((field) => [field, entry[field] || undefined]));
  checkTimeZone(given.timeZone);
  checkAutomationFields(given);
  const execution = {
    ...given,
    timeOfDay: toTimeOfDayList(given.timeOfDay),
    dayOfWeek: toDayOfWeekList(given.dayOfWeek),
    dayOfMonth: toDayOfMonthList(given.dayOfMonth),
  };
  computeNextRunAt(execution as unknown as Automation);
  // One from the future would go before everything that the person changes here.
  const past = (time: unknown) => (isWhole(time) ? Math.min(Math.max(time, 0), Date.now()) : 0);
  return { ...execution, id, name, updatedAt: past(updatedAt), createdAt: past(createdAt) };
}

export function createProjectMirrors({ sessions, storageOf }: Pick<AutomationsPorts, "sessions" | "storageOf">) {
  const written = new Map<string, string>();
  /** Before a project's copy was read it is not written: it may hold what this machine does not know yet. */
  const read = new Set<string>();
  const keyOf = ({ id, rootPath }: AgentWorkspace) => `${id}|${rootPath}`;

  /** Throws for a project that is away, and for one whose folder leads elsewhere. */
  function pathOf(workspace: AgentWorkspace): string {
    const { rootPath, configDir } = storageOf(workspace);
    return resolveWithoutLinks(rootPath, join(configDir, "automations.json"));
  }

  function merged(index: AutomationIndex, copy: Copy, workspace: AgentWorkspace): Automation | undefined {
    const known = index.automations.find(({ id }) => id === copy.id);
    if (known && (known.workspaceId !== workspace.id || known.updatedAt >= copy.updatedAt)) return undefined;
    const before =
      known ?? ({ permissionMode: "bypassPermissions", runCount: 0, runHistory: [] } as unknown as Automation);
    const next = { ...before, ...copy, workspaceId: workspace.id };
    const isSameWork =
      known && executionFields.every((field) => JSON.stringify(known[field]) === JSON.stringify(next[field]));
    // Its preset lies in the project too, and is looked up when the person turns it on.
    return isSameWork
      ? next
      : { ...next, active: false, presetReference: undefined, nextRunAt: computeNextRunAt(next) };
  }

  function merge(index: AutomationIndex, { copy, workspace }: { copy: Copy; workspace: AgentWorkspace }): boolean {
    const automation = merged(index, copy, workspace);
    if (!automation) return false;
    const place = index.automations.findIndex(({ id }) => id === copy.id);
    index.automations.splice(place < 0 ? index.automations.length : place, 1, automation);
    if (!automation.active) index.triggers = index.triggers.filter(({ automationId }) => automationId !== copy.id);
    return true;
  }

  return {
    /** Every project's copy once, when the project is there. True when something came of it. */
    mergeInto(file: AutomationIndexFile): boolean {
      const unread = sessions
        .listWorkspaces()
        .filter((one) => one.rootPath && !read.has(keyOf(one)) && isProjectThere(one.rootPath));
      if (unread.length === 0) return false;
      const copies = unread.flatMap((workspace) => {
        read.add(keyOf(workspace));
        const found = copiesIn(workspace);
        // What the person deletes next must go from there too, or it would come back.
        if (found.length > 0) written.set(keyOf(workspace), "");
        return found.map((copy) => ({ copy, workspace }));
      });
      try {
        return file.change((index) => copies.filter((each) => merge(index, each)).length || undefined) !== undefined;
      } catch (error) {
        console.warn("[定时任务] 项目任务对账后写回全局索引失败:", error);
        for (const workspace of unread) read.delete(keyOf(workspace));
        return false;
      }
    },

    /** Each project's copy, when something in it has changed. */
    write({ automations }: AutomationIndex): void {
      const byWorkspace = Map.groupBy(automations, ({ workspaceId }) => workspaceId);
      for (const workspace of sessions.listWorkspaces()) {
        const key = keyOf(workspace);
        if (!read.has(key)) continue;
        const copies = (byWorkspace.get(workspace.id) ?? []).map(copyOf);
        const text = `${JSON.stringify({ version: 1, automations: copies }, null, 2)}\n`;
        if (written.get(key) === text || (copies.length === 0 && !written.has(key))) continue;
        try {
          const path = pathOf(workspace);
          // On a branch that does not know the project, the file would keep git from going back to one that does.
          if (!existsSync(join(dirname(path), "riziro.json"))) continue;
          atomicWriteFileSync(path, text);
          written.set(key, text);
        } catch (error) {
          console.warn(`[定时任务] 写入项目任务镜像失败 (${workspace.rootPath}):`, error);
        }
      }
    },
  };

  function copiesIn(workspace: AgentWorkspace): Copy[] {
    try {
      return readCopies(pathOf(workspace));
    } catch (error) {
      console.warn(`[定时任务] 忽略无法读取的项目任务副本 (${workspace.rootPath}):`, error);
      return [];
    }
  }
}
