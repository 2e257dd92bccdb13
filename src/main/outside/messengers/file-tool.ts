/*
 * Builds the `send_file` tool from two functions handed in: `read` turns the model's path into a
 * name and bytes, and `send` delivers them and gives back the words the model reads.
 */
import { defineAgentTool, textOutcome, type AgentTool } from "@riziro/agent-core/contract";
import * as z from "zod";
import type { SentFile } from "./platform";

interface FileToolParts {
  read(path: string): Promise<{ name: string; bytes: Uint8Array }>;
  /** Undefined when nobody follows the session in a chat now. */
  send(file: SentFile): Promise<string | undefined>;
}

const NOBODY = "现在没有人在聊天里看这个会话，文件没有发出。对方在电脑上可以直接打开它。";

export const createFileTool = ({ read, send }: FileToolParts): AgentTool =>
  defineAgentTool({
    server: "messenger",
    name: "send_file",
    effect: { reads: "path" },
    description:
      "Send the user a file that already exists, up to 30 MB, in the session's folders. They read your replies in a chat and cannot open files on this computer, so send what they have asked for once it is finished. For pictures use send_local_image.",
    input: () =>
      z.object({ path: z.string().min(1).max(4096).describe("Relative paths resolve from the working directory.") }),
    // Only an undefined answer becomes `NOBODY`. A rejection from `read` or `send` is not caught
    // here, and when `read` rejects, `send` is never called.
    run: async ({ path }) => textOutcome((await send({ kind: "file", ...(await read(path)) })) ?? NOBODY),
  });
