/**
 * A project carries a copy of its automations along. For this machine such a copy is foreign input: it speaks only of
 * automations of its own workspace, and what would run anew or otherwise arrives turned off.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { assertPlainFile, atomicWriteFileSync, errorCode } from "@riziro/session-store/files";
import { isRecord } from "@riziro/shared";
import { computeNextRunAt, isWhole } from "@riziro/shared/automations";
import type { AgentWorkspace, Automation } from "@riziro/shared/messages";
import type { AutomationsPorts } from ".";
import { checkAutomationFields } from "./field-checks";
import type { AutomationIndex, AutomationIndexFile } from "./index-file";

/** What decides what runs, when, and with which rights. Errors, runs and chats stay on this machine. */
const executionFields = [
  ...["prompt", "scheduleType", "intervalMinutes", "timeOfDay", "timeZone", "dayOfWeek", "dayOfMonth", "scheduledAt"],
  ...["maxRuns", "agentRuntime", "presetId", "sessionMode"],
] as const;
const LARGEST_COPY = 1024 * 1024;

type Copy = Pick<Automation, "id" | "name" | "updatedAt" | "createdAt"> & Partial<Automation>;

const copyOf = (automation: Automation): Copy => {
  const { id, name, createdAt, updatedAt } = automation;
  const execution = executionFields.map((field) => [field, automation[field as keyof Automation]]);
  return { id, name, createdAt, updatedAt, ...(Object.fromEntries(execution) as Partial<Automation>) };
};

function readCopies(path: string): Copy[] {
  let stored: unknown;
  try {
    assertPlainFile(path);
    const text = readFileSync(path, "utf8");
    if (text.length > LARGEST_COPY) throw new Error("文件过大");
    stored = JSON.parse(text);
  } catch (error) {
    if (errorCode(error) !== "ENOENT") console.warn(`[定时任务] 忽略无法读取的项目任务副本: ${path}`, error);
    return [];
  }
  const list = isRecord(stored) && Array.isArray(stored.automations) ? (stored.automations as unknown[]) : [];
  return list.flatMap((entry) => {
    if (!isRecord(entry)) return [];
    const { id, name, prompt, updatedAt = 0, createdAt = updatedAt } = entry;
    const isNamed = [id, name, prompt].every((value) => typeof value === "string" && value !== "");
    if (!isNamed || !isWhole(updatedAt) || !isWhole(createdAt)) return [];
    const execution = Object.fromEntries(
      executionFields.flatMap((field) => (entry[field] == null ? [] : [[field, entry[field]]])),
    );
    try {
      checkAutomationFields(execution);
      computeNextRunAt(execution as unknown as Automation);
    } catch {
      return [];
    }
    return [{ ...execution, id, name, updatedAt, createdAt } as Copy];
  });
}

export function createProjectMirrors({ sessions, storageOf }: Pick<AutomationsPorts, "sessions" | "storageOf">) {
  const written = new Map<string, string>();
  const projects = () =>
    sessions.listWorkspaces().flatMap((workspace) => {
      const { mode, configDir } = storageOf(workspace);
      return mode === "project" ? [{ workspace, path: join(configDir, "automations.json") }] : [];
    });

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

  return {
    /** Once, when the index has been read. */
    mergeInto(file: AutomationIndexFile): void {
      const index = structuredClone(file.read());
      let isChanged = false;
      for (const { workspace, path } of projects()) {
        for (const copy of readCopies(path)) {
          const automation = merged(index, copy, workspace);
          if (!automation) continue;
          index.automations = [...index.automations.filter(({ id }) => id !== copy.id), automation];
          if (!automation.active)
            index.triggers = index.triggers.filter(({ automationId }) => automationId !== copy.id);
          isChanged = true;
        }
      }
      if (!isChanged) return;
      try {
        file.write(index);
      } catch (error) {
        console.warn("[定时任务] 项目任务对账后写回全局索引失败:", error);
      }
    },

    /** Each project's copy, when something in it has changed. */
    write({ automations }: AutomationIndex): void {
      for (const { workspace, path } of projects()) {
        const copies = automations.filter(({ workspaceId }) => workspaceId === workspace.id).map(copyOf);
        const text = `${JSON.stringify({ version: 1, automations: copies }, null, 2)}\n`;
        if (written.get(path) === text || (copies.length === 0 && !written.has(path))) continue;
        try {
          atomicWriteFileSync(path, text);
          written.set(path, text);
        } catch (error) {
          console.warn(`[定时任务] 写入项目任务镜像失败 (${workspace.rootPath}):`, error);
        }
      }
    },
  };
}
