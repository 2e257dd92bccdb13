import { isMainReply, isNotedIn, promptTextOf, type SDKMessage } from "@riziro/shared/agent-messages";

/**
 * What the log shows as said, and the agent has never read: the turns that took it have ended too early. `messages` are
 * the last of the log; what was heard since has told the agent of all that was unheard before. After a crash only the
 * runtime's record can say what it was told.
 */
export async function unheardIn(
  messages: readonly SDKMessage[],
  readRecord: () => Promise<string>,
): Promise<SDKMessage[]> {
  const unheard = new Set<string | undefined>();
  const unsure = new Set<string | undefined>();
  let isUnknown = false;
  for (const message of messages.toReversed()) {
    const { _unheard: noted, uuid } = message;
    if (noted === "since-last-reply") isUnknown = true;
    else if (noted) noted.forEach((each) => unheard.add(each));
    else if (isMainReply(message)) break;
    else if (!isPrompt(message) || unheard.has(uuid)) continue;
    else if (isUnknown) unsure.add(uuid);
    else break;
  }
  const record = unsure.size > 0 ? await readRecord() : "";
  return messages.filter(
    (message) =>
      message.uuid && (unheard.has(message.uuid) || (unsure.has(message.uuid) && !isNotedIn(record, message))),
  );
}

/** A command to the runtime tells the agent nothing. */
const isPrompt = (message: SDKMessage) => (promptTextOf(message) ?? "/compact").trim() !== "/compact";
