/** How the file in which a runtime keeps a conversation is compared with the log, and cut: one JSON record a line. */
import type { SDKAssistantMessage } from "@riziro/shared/agent-messages";
import type { AgentQueryRequest } from "./query";

export interface TranscriptLine {
  text: string;
  record: Record<string, unknown>;
}

/** What a line means for the conversation. */
export interface LineMeaning {
  /** It holds a reply of the model, under this name. */
  reply?: string | undefined;
  /** It holds what was said to the model, in these messages of the log. Without a name it may still be one of them. */
  prompts?: string[];
  /** The calls whose results it holds. */
  results?: string[];
  /** With it a compaction is whole. */
  endsCompaction?: boolean;
}

export type TranscriptPlace = Pick<AgentQueryRequest, "cwd" | "stateDirectories">;

export interface TranscriptForm {
  find(place: TranscriptPlace, runtimeSessionId: string, knownFile?: string): Promise<string | undefined>;
  /** Where the runtime will look for a new session of this id. */
  pathFor(place: TranscriptPlace, runtimeSessionId: string): Promise<string>;
  /** The folders in which the runtime keeps more of a session. */
  besides(place: TranscriptPlace, runtimeSessionId: string): string[];
  replyIdOf(reply: SDKAssistantMessage): string | undefined;
  meaningOf(record: TranscriptLine["record"]): LineMeaning;
  /** What the runtime needs to go on after the line with this index. Throws for a file that it does not understand. */
  through(lines: readonly TranscriptLine[], last: number): TranscriptLine[];
  /** The record as another session would have written it. */
  renamed(record: TranscriptLine["record"], runtimeSessionId: string): TranscriptLine["record"];
}
