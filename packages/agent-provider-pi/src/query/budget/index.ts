/**
 * What a long run sends of its old tool results. The session keeps them whole. Both steps work from the oldest on and
 * cut in leaps, so that most requests begin as the one before did, and the provider's cache of it holds.
 */
import type { AgentSession } from "@earendil-works/pi-coding-agent";
import { createImageBudget, type TranscodeImage } from "./images";
import { createResultTrimming, type PersistToolResult } from "./tool-results";

export { createImageTranscoder } from "./images";
export { createToolResultPersist } from "./tool-results";

export type ContextMessage = AgentSession["messages"][number];

/** The budget never changes the list or the messages that it is given. */
export function createContextBudget(ports: { transcode: TranscodeImage; persist: PersistToolResult }) {
  const trimOldToolResults = createResultTrimming(ports.persist);
  const fitImages = createImageBudget(ports.transcode);
  return async (messages: ContextMessage[]): Promise<ContextMessage[]> => fitImages(await trimOldToolResults(messages));
}
