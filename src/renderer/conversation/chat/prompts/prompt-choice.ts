import type { SystemPrompt } from "@riziro/shared/messages";
import { atom, useAtomValue } from "jotai";
import { remembered } from "../../../lib/remembered";
import { chosenPrompt, systemPromptConfigAtom } from "../../../state/prompts/prompt-state";

export const promptSidebarOpenAtom = atom(false);

// The focus passes between the two when the sidebar opens and closes; they stand far apart in the page.
export const focusPromptSelector = () => document.querySelector<HTMLElement>("[data-prompt-selector]")?.focus();
export const focusSelectedPrompt = () =>
  document.querySelector<HTMLElement>("[data-prompt-sidebar] [aria-current=true]")?.focus();

const choices = new Map<string, ReturnType<typeof remembered<string>>>();

/** The id of the prompt that a conversation uses; blank as long as it follows the default. */
export function promptChoiceOf(conversationId: string) {
  let choice = choices.get(conversationId);
  if (!choice) choices.set(conversationId, (choice = remembered(`riziro-chat-prompt:${conversationId}`, "")));
  return choice;
}

export const useChosenPrompt = (conversationId: string): SystemPrompt =>
  chosenPrompt(useAtomValue(systemPromptConfigAtom), useAtomValue(promptChoiceOf(conversationId)));
