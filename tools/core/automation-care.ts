/** What a Core's owner looks after: the copies of automations in projects, and notices that nobody knows to be sent. */
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { MemoryPage } from "@riziro/desktop/memory";
import type { Automation } from "@riziro/shared/messages";

/**
 * The arguments of several operations in one type. Each reads only its part: inspecting needs the
 * workspace, retrying a notice only the id, restoring and resolving the workspace and the hash.
 */
interface Asked {
  workspaceId: string;
  expectedHash: string;
  id: string;
}

export function createAutomationCare(page: MemoryPage) {
  /** The notices that the owner has had sent again. */
  const retried = new Set<string>();

  // Reads a project's copy together with a hash of its raw text, so even a change of spacing gives
  // another hash. A missing file counts as an empty list with a fixed text, which makes its hash
  // stable as well. An unknown workspace, or one without a folder, throws.
  async function copyOf(workspaceId: string) {
    const workspaces = await page.call("agent:list-workspaces");
    const rootPath = workspaces.find(({ id }) => id === workspaceId)?.rootPath;
    if (!rootPath) throw new Error("这个工作区不在项目文件夹里");
    const path = join(rootPath, ".riziro/automations.json");
    const text = existsSync(path) ? readFileSync(path, "utf8") : '{"version":1,"automations":[]}';
    const { automations } = JSON.parse(text) as { automations: Automation[] };
    return { path, hash: createHash("sha256").update(text).digest("hex"), automations };
  }
  // Guards the operations that act on a copy: the hash from the earlier inspection has to match
  // the file as it is now.
  async function seenCopyOf({ workspaceId, expectedHash }: Asked) {
    const copy = await copyOf(workspaceId);
    if (copy.hash !== expectedHash) throw new Error("项目副本已变化，请重新检查");
    return copy;
  }
  const ownOf = async (workspaceId: string) =>
    (await page.call("automation:list")).filter((each) => each.workspaceId === workspaceId);
  // Reduces a list to its ids and update times, sorted so that order does not count: "b 2", "a 1"
  // and "a 1", "b 2" are equal. A difference that leaves updatedAt alone goes unnoticed.
  const stateOf = (automations: readonly Automation[]) =>
    JSON.stringify(automations.map(({ id, updatedAt }) => `${id} ${updatedAt}`).sort());

  const mirrors = async () => {
    const projects = (await page.call("agent:list-workspaces")).filter(({ rootPath }) => rootPath);
    return Promise.all(
      projects.map(async ({ id: workspaceId }) => {
        // Caught per project, because one unreadable copy would otherwise make Promise.all reject
        // and hide the state of the others.
        try {
          const { automations } = await copyOf(workspaceId);
          return { workspaceId, pending: stateOf(automations) !== stateOf(await ownOf(workspaceId)) };
        } catch (error) {
          return { workspaceId, pending: true, error: (error as Error).message };
        }
      }),
    );
  };
  return {
    /** In which chats its automations can report. */
    feishu_destinations: async () =>
      (await page.call("automation:maintenance", { operation: "feishu_destinations" })).result,
    mirrors,
    mirrors_retry: mirrors,
    async mirror_inspect({ workspaceId }: Asked) {
      const { hash, automations } = await copyOf(workspaceId);
      return { hash, automations };
    },
    async mirror_restore(asked: Asked) {
      const own = new Map((await ownOf(asked.workspaceId)).map((each) => [each.id, each]));
      for (const { id, ...copy } of (await seenCopyOf(asked)).automations) {
        const known = own.get(id);
        // The newer side wins and a tie keeps the Core's: with 20 here, copies of 10 or 20 are
        // skipped and one of 30 is taken over.
        if (known && known.updatedAt >= copy.updatedAt) continue;
        // Whatever comes from a project file arrives switched off, even if the automation was
        // active before.
        const input = { ...copy, workspaceId: asked.workspaceId, active: false };
        await (known ? page.call("automation:update", { ...input, id }) : page.call("automation:create", input));
      }
      return null;
    },
    async mirror_resolve(asked: Asked) {
      const { path } = await seenCopyOf(asked);
      // The opposite direction of restoring: the file is replaced by the Core's list, so
      // automations found only in the copy drop out of it.
      writeFileSync(path, JSON.stringify({ version: 1, automations: await ownOf(asked.workspaceId) }));
      return null;
    },
    /** A Core without bots cannot say whether one of them has delivered it. */
    async outbox() {
      // Gives one entry per run that has an id, for automations with at least one enabled target.
      // Runs of the others yield nothing.
      return (await page.call("automation:list")).flatMap(({ name, notificationTargets = [], runHistory }) =>
        notificationTargets.some(({ enabled }) => enabled)
          ? runHistory.flatMap(({ runId }) =>
              runId ? [{ id: runId, automationName: name, status: retried.has(runId) ? "queued" : "uncertain" }] : [],
            )
          : [],
      );
    },
    notification_retry({ id }: Asked) {
      // Makes outbox report this run as queued from now on. The set lives in memory, so a restart
      // forgets it, and repeating the call changes nothing.
      retried.add(id);
      return null;
    },
  };
}
