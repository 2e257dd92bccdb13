import type { Store } from "../../../state";
import { chosenPrompt, promptConfigFailureAtom, systemPromptConfigAtom } from "../../../state/prompts/prompt-state";
import { userProfileAtom } from "../../../state/user-profile/user-profile";
import { promptChoiceOf } from "./prompt-choice";

/** What the model is told before a conversation's messages; nothing when there is nothing to tell. */
export function systemMessageFor(store: Store, conversationId: string): string | undefined {
  const config = store.get(systemPromptConfigAtom);
  const { content } = chosenPrompt(config, store.get(promptChoiceOf(conversationId)));
  const { userName } = store.get(userProfileAtom);
  // Without the time: whatever changes here makes the provider read, and the person pay for, the whole history anew.
  const now = config.appendDateTimeAndUserName && `当前日期：${describeDay(new Date())}`;
  const name = config.appendDateTimeAndUserName && userName && `用户名：${userName}`;
  return [content.trim(), [name, now].filter(Boolean).join("\n")].filter(Boolean).join("\n\n") || undefined;
}

/** A conversation that has begun keeps its prompt when another one becomes the default. */
export function keepPromptChoice(store: Store, conversationId: string): void {
  const choice = promptChoiceOf(conversationId);
  if (store.get(choice) || store.get(promptConfigFailureAtom) !== null) return;
  store.set(choice, store.get(systemPromptConfigAtom).defaultPromptId);
}

/** Written out by hand: the first use of `Intl` would cost the first question a frame or more. */
function describeDay(now: Date): string {
  const clock = (minutes: number) =>
    [Math.floor(minutes / 60), minutes % 60].map((part) => String(part).padStart(2, "0")).join(":");
  const offset = -now.getTimezoneOffset();
  const day = `${now.getFullYear()}年${now.getMonth() + 1}月${now.getDate()}日 星期${"日一二三四五六"[now.getDay()]}`;
  return `${day}（UTC${offset < 0 ? "-" : "+"}${clock(Math.abs(offset))}）`;
}
