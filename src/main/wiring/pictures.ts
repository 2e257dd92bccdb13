import { callIdsOf } from "@riziro/shared/agent-messages";
import type { ToolServers } from "../agent-setup/tool-servers";
import { createAgentPictures } from "../pictures/agent";
import type { Runs } from "../runs";
import type { Base } from "./base";
import type { ChatArea } from "./chat";
import type { FilesArea } from "./files";
import type { SessionsArea } from "./sessions";

interface AreasBelow {
  chat: ChatArea;
  sessions: SessionsArea;
  files: FilesArea;
  runs(): Runs;
}

export type PicturesArea = ReturnType<typeof wirePictures>;

/** Agents order pictures of the service that the person has set up for Chat. */
export function wirePictures({ desktop }: Base, { chat, sessions, files, runs }: AreasBelow) {
  const pictures = createAgentPictures({
    isReady: chat.canMakePictures,
    pictures: chat.pictures,
    storageDirOf: (sessionId) => sessions.foldersOf(sessionId).storageDir,
    callsOf: async (sessionId) => new Set((await sessions.readMessages(sessionId)).flatMap(callIdsOf)),
    readPicture: files.readPicture,
    changed: (record) =>
      runs().emitEvent(record.sessionId, { type: "image_generation_updated", sessionId: record.sessionId, record }),
  });
  desktop.messages.handle("agent:list-image-generations", (_, sessionId) => pictures.list(sessionId));
  desktop.messages.handle("agent:retry-image-generation", (_, sessionId, generationId) =>
    pictures.retry({ sessionId, cwd: sessions.foldersOf(sessionId).cwd }, generationId),
  );
  const toolServers: ToolServers = {
    "agent-image-output": (turn) => [pictures.sendingToolFor(turn)],
    "agent-gpt-image": pictures.toolsFor,
  };
  return { toolServers, passOn: pictures.passOn };
}
