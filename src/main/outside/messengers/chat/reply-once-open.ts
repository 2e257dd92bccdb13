/** For turns that do not wait until their reply is open in the chat: what they tell until then, it is told then. */
import type { TurnReply } from "../platform";

export function replyOnceOpen(opening: Promise<TurnReply | undefined>, failed: (error: unknown) => void): TurnReply {
  const withReply = (step: (reply: TurnReply) => unknown) =>
    opening.then(async (reply) => void (reply && (await step(reply)))).catch(failed);
  return {
    hear: (payload) => void withReply((reply) => reply.hear(payload)),
    stopped: () => void withReply((reply) => reply.stopped()),
    end: (completion) => withReply((reply) => reply.end(completion)),
    refused: (why) => withReply((reply) => reply.refused(why)),
  };
}
