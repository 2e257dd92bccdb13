/** All tasks that were ever taken, with their results and what came of them. Reading never touches the disk. */
import { readdir, readFile } from "node:fs/promises";
import { join, parse } from "node:path";
import { errorCode } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { toSlugKey } from "@riziro/shared/paths";
import * as z from "zod";
import { ProtocolError } from "../protocol/protocol-error";
import { isTaskId } from "../protocol/task-request";
import { isTaskStatus, type Task, type TaskArtifact, type TaskResult } from "../protocol/task";
import { createKeptDocuments } from "./kept-documents";

export type TaskStore = Awaited<ReturnType<typeof openTaskStore>>;

const ARTIFACTS = "artifacts.json";
const REQUEST_INDEX = "request-index.json";

/** What everybody relies on. Damage may have left anything in its place. */
const storedTask = z.looseObject({
  request: z.looseObject({
    taskId: z.custom(isTaskId),
    objective: z.string(),
    workspaceId: z.string(),
    constraints: z.array(z.string()),
    requesterAgentId: z.string(),
    targetAgentId: z.string(),
    orchestratorAgentId: z.string(),
    context: z.looseObject({ files: z.array(z.string()), notes: z.string() }),
    policy: z.looseObject({ allowedCapabilities: z.array(z.string()).optional() }),
    origin: z.looseObject({ actor: z.looseObject({ id: z.string() }), source: z.looseObject({ id: z.string() }) }),
  }),
  status: z.custom(isTaskStatus),
  runIds: z.array(z.string()),
  pairingIds: z.array(z.string()).optional(),
});
/**
 * Only checks; the document is used as it was read, with any further fields it has.
 */
const isTask = (document: unknown): document is Task => storedTask.safeParse(document).success;

export async function openTaskStore(folder: string) {
  const documents = createKeptDocuments(folder);
  const tasks = new Map<string, Task>();
  /** As file systems compare names: they may take two ids for one. */
  const takenNames = new Set<string>();
  const results = new Map<string, TaskResult>();
  const artifacts = new Map(
    Object.entries((await readJson(join(folder, ARTIFACTS))) ?? {}).filter((entry): entry is [string, TaskArtifact] =>
      isRecord(entry[1]),
    ),
  );
  const requestIndex = new Map(
    Object.entries(((await readJson(join(folder, REQUEST_INDEX))) ?? {}) as Record<string, string>),
  );

  for (const { name, document } of await readAll(join(folder, "tasks"))) {
    // The name is taken even when the document turns out to be damaged, so a new task cannot
    // overwrite that file.
    takenNames.add(toSlugKey(name));
    if (!isTask(document)) continue;
    const { taskId, origin } = document.request;
    tasks.set(taskId, document);
    // The id inside the document may differ from the name of its file, so both are reserved.
    takenNames.add(toSlugKey(taskId));
    // The index is written after the task, and a crash may have come between the two.
    requestIndex.set(origin.source.id, taskId);
  }
  for (const { name, document } of await readAll(join(folder, "results"))) {
    if (document) results.set(name, document as unknown as TaskResult);
  }

  const fileOf = (taskId: string) => `tasks/${taskId}.json`;

  return {
    /** A new task is on the disk when this resolves. When it rejects, nothing is left of it. */
    async add(task: Task): Promise<void> {
      const { taskId, origin } = task.request;
      const name = toSlugKey(taskId);
      if (takenNames.has(name)) throw new ProtocolError("VALIDATION_FAILED", `taskId 已被使用：${taskId}`);
      // Reserved before the write is awaited. Two requests with the same id at the same time would
      // otherwise both pass the check above.
      takenNames.add(name);
      try {
        await documents.write(fileOf(taskId), task);
      } catch (error) {
        // Gives the name back, so the same id can be sent again once the disk has room.
        takenNames.delete(name);
        throw error;
      }
      // Only now do get and list show the task. Doing this before the write would let others see a
      // task that may yet be refused.
      tasks.set(taskId, task);
      requestIndex.set(origin.source.id, taskId);
      // The index is built when it is written, not now, so requests that arrive meanwhile are in
      // it as well. Losing this write is bearable, since opening the store rebuilds the entries
      // from the tasks.
      documents.keep(REQUEST_INDEX, () => Object.fromEntries(requestIndex));
    },
    // Memory changes at once and the disk follows, so callers need not wait and do not hear of a
    // failed write; it is retried. Unlike add, it does not reserve the name, so it is meant for
    // tasks that are already in the store.
    save(task: Task): void {
      const { taskId } = task.request;
      tasks.set(taskId, task);
      // Reads the task at the time of writing: several quick changes may end in a single write of
      // the newest state.
      documents.keep(fileOf(taskId), () => tasks.get(taskId));
    },
    get: (taskId: string) => tasks.get(taskId),
    list: () => [...tasks.values()],
    findByRequestId: (requestId: string) => tasks.get(requestIndex.get(requestId) ?? ""),

    saveResult(taskId: string, result: TaskResult): void {
      results.set(taskId, result);
      documents.keep(`results/${taskId}.json`, () => result);
    },
    getResult: (taskId: string) => results.get(taskId),

    saveArtifact(artifact: TaskArtifact): void {
      artifacts.set(artifact.artifactId, artifact);
      documents.keep(ARTIFACTS, () => Object.fromEntries(artifacts));
    },
    getArtifact: (artifactId: string) => artifacts.get(artifactId),
    listArtifacts: (taskId: string) => [...artifacts.values()].filter((artifact) => artifact.taskId === taskId),

    // The order matters: a flush that the disk refuses sets a new retry timer, and close then
    // clears it.
    async close(): Promise<void> {
      await documents.flush();
      documents.close();
    },
  };
}

/** What cannot be read is left out: the service starts all the same. */
async function readJson(path: string): Promise<Record<string, unknown> | undefined> {
  try {
    const document: unknown = JSON.parse(await readFile(path, "utf8"));
    return isRecord(document) ? document : undefined;
  } catch (error) {
    // A missing file is normal at the first start and gets no warning.
    if (errorCode(error) !== "ENOENT") console.warn(`[DozerOdedid] 无法读取 ${path}:`, error);
    return undefined;
  }
}

/**
 * A damaged file is still listed, with an undefined document, because openTaskStore needs its
 * name. Files with another extension are passed over.
 */
async function readAll(folder: string): Promise<{ name: string; document: Record<string, unknown> | undefined }[]> {
  const found = [];
  for (const { name, ext } of (await namesIn(folder)).map((file) => parse(file))) {
    if (ext === ".json") found.push({ name, document: await readJson(join(folder, name + ext)) });
  }
  return found;
}

/**
 * A folder that does not exist yet gives an empty list, and so does one that cannot be read.
 * Sorting makes every start read in the same order; if two tasks share a request id, the later
 * name wins in the index.
 */
export const namesIn = (folder: string): Promise<string[]> =>
  readdir(folder).then(
    (names) => names.sort(),
    () => [],
  );
