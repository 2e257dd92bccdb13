/**
 * Files for an agent stay with the host until their message is sent: what lies in the session's folder the agent can read,
 * and the person may still take a file back.
 */
import { isCoreSessionId } from "@riziro/shared/core-target";
import { heldFileAt, heldPathOf, isHeld } from "@riziro/shared/waiting-messages";
import { legibleName } from "../lib/paths";
import { desktopAPI } from "../lib/desktop-api";
import { base64Of } from "../lib/base64";
import { toast } from "../lib/toast";
import { emptyDatabase } from "../state/drafts/earlier-drafts";
import type { FileKeeper } from "./file-keeper";
import { uploadFolder } from "./upload-folder";

/** The bytes as they are now: a `File` only points at the disk. */
const hold = async (localPath: string, file: Blob) =>
  desktopAPI.holdFile(heldFileAt(localPath), new Uint8Array(await file.arrayBuffer()));

/** The id of a large file says whether the session was given it for this message, or has had it before. */
const NEWLY_ATTACHED = "attached:";

export const sessionKeeper = (sessionId: string): FileKeeper => ({
  async save(file, mediaType) {
    const id = crypto.randomUUID();
    const localPath = heldPathOf({ sessionId, id });
    await hold(localPath, file);
    return { id, filename: file.name, mediaType, localPath, size: file.size };
  },
  async delete({ id, localPath }) {
    if (id.startsWith(NEWLY_ATTACHED)) await desktopAPI.detachFile({ sessionId, filePath: localPath });
    else await forgetHeldFile(localPath);
  },
  forAgent: isCoreSessionId(sessionId) ? farAgent(sessionId) : agentHere(sessionId),
});

const farAgent = (sessionId: string): FileKeeper["forAgent"] => ({
  async takeFolder(folder) {
    const path = await pathOf(folder);
    return path ? uploadFolder({ to: { sessionId }, path }) : undefined;
  },
});

const agentHere = (sessionId: string): FileKeeper["forAgent"] => ({
  async referTo(file) {
    const filePath = await pathOf(file);
    if (!filePath) return undefined;
    const before = (await desktopAPI.getAgentSessionMeta(sessionId))?.attachedFiles ?? [];
    // The host knows it by its real path.
    const added = (await desktopAPI.attachFile({ sessionId, filePath })).find((path) => !before.includes(path));
    const id = (added ? NEWLY_ATTACHED : "") + crypto.randomUUID();
    // Of no type, for nobody is to read it into the page, be it a picture.
    const mediaType = "application/octet-stream";
    return { id, filename: file.name, mediaType, localPath: added ?? filePath, size: file.size };
  },
  async takeFolder(folder) {
    const directoryPath = await pathOf(folder);
    if (directoryPath) await attachFolder(sessionId, directoryPath);
    return directoryPath || undefined;
  },
});

/** Empty for what was pasted, or dragged out of another program. */
const pathOf = (file: File) => desktopAPI.getPathForFile(file).catch(() => "");

/** The session's agent may read and change it from its next turn on. */
export async function attachFolder(sessionId: string, directoryPath: string): Promise<void> {
  await desktopAPI.attachDirectory({ sessionId, directoryPath });
  toast.success(`已附加目录: ${legibleName(directoryPath)}`);
}

let takeover: Promise<void> | undefined;

/** Takes over the files of an earlier version, once. */
export const takeEarlierFiles = () =>
  (takeover ??= emptyDatabase("held-files", "files", async (files) => {
    for (const [localPath, file] of files) await hold(localPath, file as Blob);
  }));

/** As base64. */
export async function readHeldFile(localPath: string): Promise<string> {
  const read = () => desktopAPI.readHeldFile(heldFileAt(localPath));
  const bytes = (await read()) ?? (await takeEarlierFiles().then(read));
  if (!bytes) throw new Error("附件已丢失，请移除后重新添加");
  return base64Of(new Blob([bytes as Uint8Array<ArrayBuffer>]));
}

export async function forgetHeldFile(localPath: string): Promise<void> {
  if (isHeld(localPath)) await desktopAPI.forgetHeldFile(heldFileAt(localPath));
}

export const forgetHeldFiles = (sessionId: string): Promise<void> => desktopAPI.forgetHeldFiles(sessionId);
