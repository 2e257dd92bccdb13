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

/**
 * The last of them from a reply of this model on, when they are enough to tell what it has not read: nothing was refused
 * since, and nothing from before is said to be unheard.
 */
export function sinceReplyOf(modelId: string, messages: readonly SDKMessage[]): SDKMessage[] | undefined {
  const reply = messages.findLastIndex((message) => isMainReply(message) && message._channelModelId === modelId);
  if (reply < 0) return undefined;
  const since = messages.slice(reply);
  const known = new Set(since.map(({ uuid }) => uuid));
  const isEnough = since.every(
    ({ _errorCode, _unheard }) =>
      _errorCode !== "content_refused" && (!Array.isArray(_unheard) || _unheard.every((uuid) => known.has(uuid))),
  );
  return isEnough ? since : undefined;
}

/** A command to the runtime tells the agent nothing. */
const isPrompt = (message: SDKMessage) => (promptTextOf(message) ?? "/compact").trim() !== "/compact";
