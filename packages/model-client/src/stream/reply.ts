/** What a model says, in the order in which it says it and whatever its protocol is. */
export type ReplyEvent =
  | { type: "text"; delta: string }
  /** `field`: where it stood, for a protocol in which every service has its own place for thoughts. */
  | { type: "reasoning"; delta: string; field?: string }
  | { type: "reasoning-signature"; signature: string }
  | { type: "reasoning-start" | "reasoning-stop" }
  | { type: "tool-start"; id: string; name: string; index?: number | undefined; metadata?: ToolCallMetadata }
  | {
      type: "tool-arguments";
      id?: string;
      index?: number | undefined;
      delta?: string;
      /** Takes the place of everything before. */
      whole?: string;
    }
  /** The model has ended its reply. */
  | { type: "end"; reason: EndReason }
  /** Nothing follows any more. */
  | { type: "closed" };

/** "broken": the service gave up, or for a reason that nobody knows. */
export type EndReason = "complete" | "length" | "filter" | "broken";

/** What the protocol wants to see again together with the result. */
interface ToolCallMetadata {
  thoughtSignature?: string;
}

export interface ModelToolCall {
  id: string;
  name: string;
  arguments: Record<string, unknown>;
  metadata: ToolCallMetadata;
}

export interface ThinkingBlock {
  thinking: string;
  signature?: string;
}

/** One answer of the model: the whole reply, or what it said before it called tools. */
export interface ReplyStep {
  content: string;
  reasoning: string;
  reasoningField?: string | undefined;
  thinkingBlocks: ThinkingBlock[];
  toolCalls: ModelToolCall[];
  endReason: EndReason;
}

/** The provider says, in its protocol or by breaking it, that the reply has failed. */
export class ReplyFailure extends Error {
  override name = "ReplyFailure";
}
