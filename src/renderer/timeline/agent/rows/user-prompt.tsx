/*
 * Draws a prompt with its files and quotes, and either its words with a footer of controls or,
 * while it is being edited, the editor in place of both. The controls and the id of the edited
 * prompt come from the surrounding view through context.
 */
import type { SDKUserMessage } from "@riziro/shared/agent-messages";
import { useAtomValue } from "jotai";
import { use, useMemo } from "react";
import { wholeTextsOf } from "../../../state/agents";
import { MessagePlugins } from "../../../controls/plugins/message-plugins";
import { MessageCopyButton } from "../../message/copy-button";
import { messageFooter, QuestionBody, shownOnHover } from "../../message/message-frame";
import { parseUserPromptParts } from "../model/prompt-parts";
import { ExternalizedContentNotice } from "./externalized-notice";
import { MessageControlsContext } from "./message-controls";

/** The agent has got all of a longer prompt, and copying takes all of it. */
const mostShown = 100_000;

export function AgentUserMessage({ id, message }: { id: string; message: SDKUserMessage }) {
  const { files, quotes, text } = useMemo(() => parseUserPromptParts(message), [message]);
  const { sessionId, Prompt, PromptEditor, editedUuid } = use(MessageControlsContext);
  const { uuid } = message;
  // Prompt and PromptEditor need a uuid, so a message without one gets neither. The spread puts
  // the checked uuid back, which satisfies their type.
  const own = uuid ? { sessionId, message: { ...message, uuid } } : undefined;
  // Fetching waits until this function is called. The whole message is parsed again, so that only
  // the words are returned, without files or quotes.
  const wholeText = message._riziroBlobs?.length
    ? async () => parseUserPromptParts((await wholeTextsOf(sessionId, message)) as SDKUserMessage).text
    : undefined;
  const shown = { id: `${id}:question`, time: message._createdAt, attachments: files, quotes };
  // If nothing is being edited and this message has no uuid, both sides are undefined and equal;
  // the check of own keeps the editor away then.
  if (useAtomValue(editedUuid) === uuid && own) {
    return (
      <QuestionBody {...shown} text="">
        <PromptEditor {...own} />
      </QuestionBody>
    );
  }
  // A text of 120,000 characters is cut to 100,000 and gets the note, while one of exactly 100,000
  // is shown whole without it.
  return (
    <QuestionBody {...shown} text={text.slice(0, mostShown)}>
      {text.length > mostShown && (
        <p className="mt-1.5 text-caption text-muted-foreground">
          只显示前 {mostShown.toLocaleString()} 个字符，Agent 收到的是全文
        </p>
      )}
      <ExternalizedContentNotice messages={[message]} />
      <footer className={`mt-1.5 ${messageFooter} ${shownOnHover}`}>
        <div className="flex items-center gap-0.5">
          {uuid && <MessagePlugins reference={{ kind: "agent", sessionId, messageId: uuid }} />}
          {text && <MessageCopyButton text={text} isTyped wholeText={wholeText} />}
          {own && <Prompt {...own} />}
        </div>
      </footer>
    </QuestionBody>
  );
}
