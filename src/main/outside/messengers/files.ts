/** Who reads their agent's replies in a chat opens no file on this computer, so files are sent there. */
import { defineAgentTool, textOutcome, type AgentTool } from "@riziro/agent-core/contract";
import { messageOf } from "@riziro/shared";
import * as z from "zod";
import type { Bots } from "./bots";
import type { PlatformBot, SentFile } from "./platform";
import type { AgentPlace, MessengersPorts } from "./ports";

const NOBODY = "现在没有人在聊天里看这个会话，文件没有发出。对方在电脑上可以直接打开它。";

export function createFileSending(platforms: readonly Bots[], readFile: MessengersPorts["readFile"]) {
  /** To who follows the session in a chat. Gives what its agent is told; undefined when nobody does. */
  async function send(sessionId: string, file: SentFile): Promise<{ told: string; hasArrived: boolean } | undefined> {
    const what = file.kind === "image" ? "图片" : "文件";
    // The first platform with a follower decides. Each path below the `continue` returns, so a
    // failed send is not tried on the next platform.
    for (const bots of platforms) {
      const chat = bots.followedIn(sessionId);
      if (!chat) continue;
      const place: PlatformBot | undefined = bots.voiceOf(chat.botId);
      // Ends both failure answers, so that the agent puts the main points into its reply as text.
      const left = `${what}只在电脑上的会话里，请把要点写进回复。`;
      // Covers two cases: the bot has no place now, or its platform has no `sendFile`.
      if (!place?.sendFile) return { told: `对方在${bots.label}里，那里收不到${what}。${left}`, hasArrived: false };
      try {
        await place.sendFile(chat.chatId, file);
        return { told: `${what}已附加到本轮回复，并已发到对方的${bots.label}聊天。`, hasArrived: true };
      } catch (error) {
        // A failed delivery becomes words for the agent instead of a rejection, and `hasArrived`
        // tells callers the difference.
        return { told: `${what}没能发到对方的${bots.label}聊天：${messageOf(error)}。${left}`, hasArrived: false };
      }
    }
    return undefined;
  }

  const toolFor = (turn: AgentPlace): AgentTool =>
    defineAgentTool({
      server: "messenger",
      name: "send_file",
      effect: { reads: "path" },
      description:
        "Send the user a file that already exists, up to 30 MB, in the session's folders. They read your replies in a chat and cannot open files on this computer, so send what they have asked for once it is finished. For pictures use send_local_image.",
      input: () =>
        z.object({ path: z.string().min(1).max(4096).describe("Relative paths resolve from the working directory.") }),
      async run({ path }) {
        // Read outside of any `try`: a path that is refused rejects the whole run before anything
        // is sent.
        const file = await readFile(path, turn);
        const sent = await send(turn.sessionId, { kind: "file", ...file });
        // `left` names the file only after it has arrived. With no follower or a failed send it is
        // undefined, though the text still explains why.
        return { ...textOutcome(sent?.told ?? NOBODY), left: sent?.hasArrived ? { name: file.name } : undefined };
      },
    });

  return {
    send,
    // Whether the tool is offered depends on `chatsOf`, while `send` asks `followedIn` at the
    // moment of sending. A session that has the tool can therefore still get `NOBODY`.
    toolsFor: (turn: AgentPlace): AgentTool[] =>
      platforms.some((bots) => bots.chatsOf(turn.sessionId).length > 0) ? [toolFor(turn)] : [],
  };
}
