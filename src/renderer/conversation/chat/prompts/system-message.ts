import type { ChatSendRequest } from "@riziro/shared/messages";
import type { Store } from "../../../state";
import { chosenPrompt, promptConfigFailureAtom, systemPromptConfigAtom } from "../../../state/prompts/prompt-state";
import { userProfileAtom } from "../../../state/user-profile";
import { promptChoiceOf } from "./prompt-choice";

/** What the model is told before a conversation's messages, and whether it learns when each of them was written. */
export function systemMessageFor(
  store: Store,
  conversationId: string,
): Pick<ChatSendRequest, "systemMessage" | "tellsTime"> {
  const config = store.get(systemPromptConfigAtom);
  const { content } = chosenPrompt(config, store.get(promptChoiceOf(conversationId)));
  const { userName } = store.get(userProfileAtom);
  const isPersonal = config.appendDateTimeAndUserName;
  const systemMessage = [content.trim(), isPersonal && userName && `用户名：${userName}`].filter(Boolean).join("\n\n");
  return { ...(systemMessage && { systemMessage }), ...(isPersonal && { tellsTime: true }) };
}

/** A conversation that has begun keeps its prompt when another one becomes the default. */
export function keepPromptChoice(store: Store, conversationId: string): void {
  const choice = promptChoiceOf(conversationId);
  if (store.get(choice) || store.get(promptConfigFailureAtom) !== null) return;
  store.set(choice, store.get(systemPromptConfigAtom).defaultPromptId);
}
