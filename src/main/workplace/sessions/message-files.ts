/** The stores of messages, told where each session's log and long texts lie at the moment. */
import { createAgentPayloadCodec, readBlob, writeBlob } from "@riziro/storage/blobs";
import type { SessionStorePaths } from "@riziro/storage/root";
import { createMessageStore, type SessionIndexStore } from "@riziro/storage/sessions";
import type { SessionPlace } from "./interface";
import { projectPath, type LogFiles } from "./log-files";
import type { Workspaces } from "./workspaces";

interface MessageFileParts {
  index: SessionIndexStore;
  logFiles: LogFiles;
  workspaces: Pick<Workspaces, "list">;
}

export function createMessageFiles(paths: SessionStorePaths, { index, logFiles, workspaces }: MessageFileParts) {
  /** Trouble with the list must not send a running turn's messages to another place, nor must a deletion. */
  const lastPlaces = new Map<string, SessionPlace>();

  function sessionPlaceOf(id: string): SessionPlace {
    try {
      const session = index.get(id);
      if (session) {
        const { workspaceId = null, storageLayout = "managed" } = session;
        lastPlaces.set(id, { id, workspaceId, storageLayout });
      }
    } catch {
      // A list that cannot be read is reported by those who show it.
    }
    return lastPlaces.get(id) ?? { id };
  }

  const messagePath = (id: string) => logFiles.logOf(sessionPlaceOf(id));
  const blobsOf = (id: string) => logFiles.blobsOf(sessionPlaceOf(id));

  /** A text is named by its content, so any store that has it will do; a page asks without naming the session. */
  async function readAnywhere(sessionId: string, hash: string): Promise<string | undefined> {
    const own = await readBlob(sessionId ? blobsOf(sessionId) : paths.blobsDir, hash);
    if (own !== undefined) return own;
    if (sessionId) return readBlob(paths.blobsDir, hash);
    for (const { rootPath } of workspaces.list()) {
      try {
        const text = rootPath && (await readBlob(projectPath(rootPath, "blobs"), hash));
        if (text) return text;
      } catch {
        // a project that is away, or not to be trusted
      }
    }
    return undefined;
  }

  const payloadCodec = createAgentPayloadCodec({
    write: ({ id }, text) => writeBlob(blobsOf(id), text),
    read: ({ id }, { hash }) => readAnywhere(id, hash),
  });

  return {
    store: createMessageStore(paths, { messagePath, payloadCodec }),
    messagePath,
    payloadCodec,
    /** False while its project is away: what looks through all sessions passes it over. */
    isAtHand(id: string): boolean {
      try {
        return Boolean(messagePath(id));
      } catch {
        return false;
      }
    },
  };
}
