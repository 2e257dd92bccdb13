/** A picture that an agent has ordered, as the session's log keeps it and the timeline shows it. */
export interface ImageGenerationRecord {
  version: 1;
  id: string;
  sessionId: string;
  /** The call that ordered it. */
  toolCallId: string;
  status: "requesting" | "saving" | "succeeded" | "failed";
  prompt: string;
  size: string;
  quality: string;
  reference: {
    kind: "none" | "paths" | "last_generated";
    generationId?: string | undefined;
    /** As the agent has named them. */
    paths?: string[] | undefined;
  };
  /** Present when it has succeeded. */
  image?: { localPath: string; relativePath: string; filename: string; mediaType: string } | undefined;
  revisedPrompt?: string | undefined;
  mode?: "official" | "byok" | undefined;
  chargedCredits?: 5 | undefined;
  error?: string | undefined;
  createdAt: number;
  updatedAt: number;
  completedAt?: number | undefined;
  /** The failed one that this one repeats. */
  retryOf?: string | undefined;
}
