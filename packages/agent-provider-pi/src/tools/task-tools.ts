/*
 * Keeps the agent's steps in a map that lives as long as the tools made with it. Each successful
 * call returns the whole task in its details, and a later `createTaskTools` replays those results
 * from the history, in order, to rebuild the map. Both tools write through `store`, so a result
 * and the map agree. Spellings of argument names are evened out before a tool sees them.
 */
import type { SessionEntry } from "@earendil-works/pi-coding-agent";
import { isRecord, withoutAbsent } from "@riziro/shared";
import * as z from "zod";
import { defineTool, textResult, type PiTool } from "./definition";

/**
 * "deleted" is a status like the others here: such a task stays in the map.
 */
const STATUSES = ["pending", "in_progress", "completed", "deleted"] as const;

interface Task {
  id: string;
  subject: string;
  status: (typeof STATUSES)[number];
  description?: string | undefined;
  activeForm?: string | undefined;
  blocks?: string[] | undefined;
}

const fields = {
  taskId: z.string().optional(),
  subject: z.string().optional().describe("A short title"),
  description: z.string().optional(),
  activeForm: z.string().optional().describe('What is shown while it is in progress, such as "正在运行测试"'),
  blocks: z.array(z.string()).optional().describe("Ids of the tasks that wait for this one"),
};
const newTask = z.object(fields);
const changedTask = z.object({ ...fields, status: z.enum(STATUSES).optional() });

/** The list of steps that the person sees. It goes on from what earlier turns have left in `history`. */
export function createTaskTools(history: readonly SessionEntry[]): PiTool[] {
  const tasks = new Map<string, Task>();
  // Counts creations, not tasks, so that numbering goes on between turns: after two TaskCreate
  // results in the history the next id is "3".
  let created = 0;
  for (const entry of history) {
    if (entry.type !== "message" || entry.message.role !== "toolResult") continue;
    const { toolName, details } = entry.message;
    // A failed call has left no task in its details and is passed over, so it uses up no number
    // either.
    if (!/^Task(Create|Update)$/.test(toolName) || !isRecord(details) || !isRecord(details["task"])) continue;
    const task = details["task"] as unknown as Task;
    // Each result holds the full task, so the last one for an id wins and nothing needs merging.
    tasks.set(task.id, task);
    if (toolName === "TaskCreate") created++;
  }

  // A field that is absent keeps its former value; without a former task, subject and status get
  // defaults. An update for an unknown id therefore creates that task.
  function store(id: string, { subject, status, description, activeForm, blocks }: Partial<Task>, former?: Task) {
    const task: Task = {
      id,
      subject: subject ?? former?.subject ?? `任务 #${id}`,
      status: status ?? former?.status ?? "pending",
      description: description ?? former?.description,
      activeForm: activeForm ?? former?.activeForm,
      blocks: blocks ?? former?.blocks,
    };
    tasks.set(id, task);
    // The text is for the model, the details are what the replay above reads in a later turn.
    return textResult(JSON.stringify({ task }), { task });
  }

  return [
    defineTool({
      name: "TaskCreate",
      description: "Add a step to the task list that the user sees. Use it for work of three or more steps.",
      input: newTask,
      run(input) {
        created++;
        return store(input.taskId ?? String(created), input);
      },
    }),
    defineTool({
      name: "TaskUpdate",
      description: "Change the step with this taskId: in_progress when you begin it, completed as soon as it is done.",
      input: changedTask,
      run(input) {
        if (!input.taskId) throw new Error("taskId 必填");
        return store(input.taskId, input, tasks.get(input.taskId));
      },
    }),
  ].map((tool) => ({ ...tool, prepareArguments: withUsualNames }));
}

/** Models have met such tools under many spellings. */
function withUsualNames(input: unknown): unknown {
  if (!isRecord(input)) return input;
  const { id, task_id, title, name, ...rest } = input;
  // The proper name goes before its variants: `{ id: 1, title: "甲" }` becomes `{ taskId: 1,
  // subject: "甲" }`, but a `taskId` beside an `id` is kept.
  const usual = { taskId: input["taskId"] ?? task_id ?? id, subject: input["subject"] ?? title ?? name };
  return { ...rest, ...withoutAbsent(usual) };
}
