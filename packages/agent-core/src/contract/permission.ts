import type { PermissionMode } from "@riziro/shared/permissions";

export type ToolInput = Record<string, unknown>;

export type PermissionDecision =
  | {
      behavior: "allow";
      /** The tool runs with this. The answers to a question come back in it. */
      updatedInput: ToolInput;
      /** The mode that an approved plan goes on in. */
      targetMode?: PermissionMode;
    }
  /** `message` is what the agent reads. */
  | { behavior: "deny"; message: string };

/**
 * The host's verdict on one tool call. A runtime asks before every call, in every mode, and waits as long as it takes.
 * Tools and their inputs have the names of the stream's vocabulary: `Read` with `file_path`, `Bash` with `command`.
 */
export type CanUseTool = (
  toolName: string,
  input: ToolInput,
  call: {
    toolUseId: string;
    signal: AbortSignal;
    subagentId?: string | undefined;
    /** When it resolves, the runtime waits for the person, whom nobody asks before. It never does when the call is dropped. */
    beforeAsking?(): Promise<void>;
  },
) => Promise<PermissionDecision>;
