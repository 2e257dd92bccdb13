/** When a reply is told what its turn tells. */
import type { TurnReply } from "../platform";

/** For turns that do not wait until their reply is open in the chat: what they tell until then, it is told then. */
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

/** Who is shut out while the agent works hears nothing more of it. */
export const replyWhileAllowed = (mayHear: () => boolean, reply: TurnReply): TurnReply => ({
  ...reply,
  hear: (payload) => mayHear() && reply.hear(payload),
  end: async (completion) => (mayHear() ? reply.end(completion) : reply.stopped()),
});
