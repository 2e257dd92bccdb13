/*
 * Lets agents make and send pictures with the service set up for Chat, and lets pages list, retry
 * and stop them. Each changed record is sent out as an event of its session. Forking a session
 * passes its pictures on.
 */
import { callIdsOf } from "@riziro/shared/agent-messages";
import { createAgentPictures } from "../models/pictures/agent";
import type { Areas } from "./areas";

/** Agents order pictures of the service that the person has set up for Chat. */
export function wirePictures({ desktop, chat, sessions, files, runs, pictureViewers }: Areas): void {
  const pictures = createAgentPictures({
    isReady: chat.canMakePictures,
    pictures: chat.pictures,
    storageDirOf: (sessionId) => sessions.foldersOf(sessionId).storageDir,
    // A set of the call ids found in the whole log, against which pictures can be matched.
    callsOf: async (sessionId) => new Set((await sessions.readMessages(sessionId)).flatMap(callIdsOf)),
    readPicture: files.readPicture,
    // The viewers are asked at the same time. The first defined answer in the order of
    // registration is returned, not the fastest, and one rejection fails the whole call.
    async showElsewhere(...sent) {
      const shown = await Promise.all(pictureViewers.map((show) => show(...sent)));
      return shown.find((one) => one !== undefined);
    },
    changed: (record) =>
      runs.emitEvent(record.sessionId, { type: "image_generation_updated", sessionId: record.sessionId, record }),
  });
  desktop.messages.handle("agent:list-image-generations", (_, sessionId) => pictures.list(sessionId));
  desktop.messages.handle("agent:retry-image-generation", (_, sessionId, generationId) =>
    pictures.retry({ sessionId, cwd: sessions.foldersOf(sessionId).cwd }, generationId),
  );
  desktop.messages.handle("agent:stop-image-retry", (_, sessionId, generationId) =>
    pictures.stopRetry(sessionId, generationId),
  );
  runs.addTools(
    { name: "agent-image-output", group: "image", toolsFor: (turn) => [pictures.sendingToolFor(turn)] },
    { name: "agent-gpt-image", group: "image", toolsFor: pictures.toolsFor },
  );
  // Pictures lie in the session's folder, and are listed by the calls that its log holds.
  sessions.addSessionData({
    kind: "图片",
    onMove: "stays",
    // The cut goes along, since a fork may hold only part of the source's calls.
    onFork: ({ sourceSessionId, newSessionId, cutAt }) => pictures.passOn(sourceSessionId, newSessionId, cutAt),
    comesFrom: "the log",
  });
}
