/*
 * Passes what the page asks about system prompts on to the store, which does the checking and
 * throws for unknown ids.
 */
import type { PageMessages } from "@riziro/desktop";
import type { SystemPrompts } from ".";

export function registerSystemPromptHandlers(messages: PageMessages, prompts: SystemPrompts): void {
  messages.handle("system-prompt:get-config", () => prompts.read());
  messages.handle("system-prompt:create", (_, text) => prompts.create(text));
  messages.handle("system-prompt:update", (_, id, changes) => prompts.update(id, changes));
  messages.handle("system-prompt:delete", (_, id) => prompts.remove(id));
  messages.handle("system-prompt:set-default", (_, id) => prompts.setDefault(id));
  // Anything but a real `true` from the page switches the setting off.
  messages.handle("system-prompt:update-append-setting", (_, isOn) =>
    prompts.setAppendsDateTimeAndUserName(isOn === true),
  );
}
