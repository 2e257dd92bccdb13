/** Files of deleted chats that a Core still has, until somebody lets them go. */
import { createHash } from "node:crypto";
import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import type { MemoryPage } from "@riziro/desktop/memory";
import type { CoreStoragePreview, StorageCleanupResult } from "@riziro/shared/messages";
import type { ChatRequests } from "./chat-requests";

export function createChatRemains(page: MemoryPage, attachmentsDir: string, requests: ChatRequests) {
  // Sorted, because the revision is a hash over the files in this order and must not depend on how
  // the folder was read.
  async function deletedOf(ids: Iterable<string>): Promise<string[]> {
    const existing = new Set((await page.call("chat:list-conversations", true)).map(({ id }) => id));
    return [...ids].filter((id) => !existing.has(id)).sort();
  }

  // Takes the folder names under attachmentsDir as conversation ids and keeps those that no longer
  // exist as chats. If attachmentsDir cannot be read, there are no remains. A chat is held while a
  // known request still refers to it.
  async function remains() {
    const held = requests.conversationIds();
    const deleted = await deletedOf(await readdir(attachmentsDir).catch((): string[] => []));
    return Promise.all(
      deleted.map(async (id) => {
        const files = (await readdir(join(attachmentsDir, id))).map(async (name) => {
          const path = join(attachmentsDir, id, name);
          return { path, bytes: (await stat(path)).size };
        });
        return { id, isHeld: held.has(id), files: await Promise.all(files) };
      }),
    );
  }

  async function look() {
    const all = await remains();
    // Files of held chats stay out of the count, the revision and the purge. With free files of 10
    // and 5 bytes the preview says 2 files and 15 bytes.
    const files = all.flatMap(({ isHeld, files }) => (isHeld ? [] : files));
    const underWay = requests.underWay();
    const preview: CoreStoragePreview = {
      complete: underWay.length === 0,
      eligibleCount: files.length,
      eligibleBytes: files.reduce((sum, { bytes }) => sum + bytes, 0),
      revision: createHash("sha256").update(JSON.stringify(files)).digest("hex"),
      blockers: underWay.map((id) => `对话 ${id} 正在生成`),
    };
    return { preview, files };
  }

  return {
    storageGcPreview: async () => (await look()).preview,
    async storageGcPrepareDeletedChats() {
      // Counted before the requests are forgotten, since afterwards these chats are no longer
      // held. Only requests of deleted chats are dropped, which makes their files eligible in the
      // next preview.
      const held = (await remains()).filter(({ isHeld }) => isHeld);
      const draftPins = held.reduce((sum, { files }) => sum + files.length, 0);
      return { admissions: requests.forget(new Set(await deletedOf(requests.conversationIds()))), draftPins };
    },
    async storageGcPurge(revision: string, confirmation: string): Promise<StorageCleanupResult> {
      // Looks afresh instead of relying on the preview. A file added, removed or changed in size
      // since then gives another revision, and both checks come before the first removal.
      const { preview, files } = await look();
      if (confirmation !== "permanent") throw new Error("永久回收需要确认");
      if (revision !== preview.revision) throw new Error("数据已变化，请重新预览");
      for (const { path } of files) await rm(path);
      return { freedBytes: preview.eligibleBytes, deletedCount: files.length, errors: [] };
    },
  };
}
