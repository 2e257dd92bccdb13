/*
 * Warns in the conversation that the person's prompts could not be read, shows the failure text
 * and offers a retry, which raises the refresh trigger by one.
 */
import { builtinPrompt } from "@riziro/shared/system-prompts";
import { useAtomValue, useSetAtom } from "jotai";
import { missingPromptsAtom, promptRefreshTriggerAtom } from "../../../state/prompts/prompt-state";
import { StatusNotice } from "../../../ui/status-notice";
import { promptChoiceOf } from "./prompt-choice";

/** Says that the conversation's questions go out with another prompt than the person has chosen. */
export function MissingPromptsNotice({ conversationId }: { conversationId: string }) {
  const failure = useAtomValue(missingPromptsAtom);
  const choice = useAtomValue(promptChoiceOf(conversationId));
  const readAgain = useSetAtom(promptRefreshTriggerAtom);
  // A conversation set to the built-in prompt loses nothing by the failure. A blank choice, which
  // follows the default, still gets the notice.
  if (failure === null || choice === builtinPrompt.id) return null;
  return (
    <StatusNotice
      message={`没能读取你的提示词，现在发送的消息使用内置提示词：${failure}`}
      onRetry={() => readAgain((count) => count + 1)}
    />
  );
}
