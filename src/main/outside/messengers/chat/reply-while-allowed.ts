import type { TurnReply } from "../platform";

/** Who is shut out while the agent works hears nothing more of it. */
export const replyWhileAllowed = (mayHear: () => boolean, reply: TurnReply): TurnReply => ({
  ...reply,
  hear: (payload) => mayHear() && reply.hear(payload),
  end: async (completion) => (mayHear() ? reply.end(completion) : reply.stopped()),
});
