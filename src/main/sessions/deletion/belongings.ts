/** All that a session has on the disk. A feature that keeps something for each session adds its row here. */
import { readdir, rm, rmdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { errorCode, resolveInside } from "@riziro/session-store/files";
import type { ConfigLayout } from "@riziro/session-store/root";
import { assertSafePathSegment } from "@riziro/shared/paths";
import type { StoredAgentSession } from "../face";
import { piSessionsDirOf, type Folders } from "../folders";

type Owner = Pick<StoredAgentSession, "id" | "workspaceId" | "sdkSessionId">;

interface Belonging {
  /** As the log calls it. */
  kind: string;
  remove(owner: Owner): Promise<unknown> | undefined;
}

export interface BelongingPlaces {
  layout: ConfigLayout;
  folders: Folders;
  removeLog(sessionId: string): Promise<void>;
}

function belongingsIn({ layout, folders, removeLog }: BelongingPlaces): Belonging[] {
  const { sdkConfigDir } = layout;
  return [
    { kind: "消息文件", remove: ({ id }) => removeLog(id) },
    {
      kind: " session 工作目录",
      remove(owner) {
        const { workspaceRoot, storageDir } = folders.of(owner);
        return removeEntry(workspaceRoot, dirname(storageDir), basename(storageDir));
      },
    },
    { kind: "用户附件备份", remove: ({ id }) => removeEntry(layout.attachmentBackupsDir, ".", id) },
    { kind: " Shell 快照", remove: ({ id }) => removeEntry(layout.shellSnapshotsDir, ".", id) },
    { kind: " Pi session 文件", remove: ({ id }) => removeEntry(sdkConfigDir, piSessionsDirOf(layout), id) },
    {
      kind: " file-history",
      remove: ({ sdkSessionId: id }) => (id ? removeEntry(sdkConfigDir, "file-history", id) : undefined),
    },
    {
      kind: " SDK session 文件",
      remove: ({ sdkSessionId: id }) => (id ? removeTranscripts(sdkConfigDir, id) : undefined),
    },
  ];
}

/** What cannot be removed is logged and left: the session is gone all the same. */
export async function removeBelongings(owner: Owner, places: BelongingPlaces): Promise<void> {
  await Promise.all(
    belongingsIn(places).map(async ({ kind, remove }) => {
      try {
        await remove(owner);
      } catch (error) {
        if (errorCode(error) !== "ENOENT") console.warn(`[Agent 会话] 清理${kind}失败 (${owner.id}):`, error);
      }
    }),
  );
}

/** One plain name in a folder that really lies under the root. Of a link only the link goes. */
async function removeEntry(root: string, folder: string, name: string): Promise<void> {
  const path = join(resolveInside(root, folder), assertSafePathSegment(name, "名称"));
  await rm(path, { recursive: true, force: true, maxRetries: 2, retryDelay: 100 });
}

/** The Claude runtime files them under a name that it makes of the working folder; subagents' lie beside them. */
async function removeTranscripts(sdkConfigDir: string, sdkSessionId: string): Promise<void> {
  const names = [assertSafePathSegment(sdkSessionId, "sdkSessionId"), `${sdkSessionId}.jsonl`];
  const projects = join(sdkConfigDir, "projects");
  for (const entry of await readdir(projects, { withFileTypes: true })) {
    const folder = join(projects, entry.name);
    const found = entry.isDirectory() ? await readdir(folder).catch((): string[] => []) : [];
    const own = found.filter((name) => names.includes(name));
    for (const name of own) await removeEntry(sdkConfigDir, folder, name);
    if (own.length > 0 && own.length === found.length) await rmdir(folder);
  }
}
