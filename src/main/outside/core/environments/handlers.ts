/*
 * Binds the page messages for environments to the matching methods. Opening alone hands over the
 * window; listing passes none, so the current environment is worked out without one.
 */
import type { PageMessages } from "@riziro/desktop";
import type { Environments } from "./index";

export function registerEnvironmentHandlers(messages: PageMessages, environments: Environments): void {
  messages.handle("execution-environment:list", () => environments.list());
  messages.handle("execution-environment:create", (_, input) => environments.create(input));
  messages.handle("execution-environment:update", (_, input) => environments.update(input));
  messages.handle("execution-environment:delete", (_, id) => environments.delete(id));
  messages.handle("execution-environment:open", ({ window }, id) => environments.open(id, window));
}
