/*
 * Connects three page messages to the environment's own methods; whatever a page sends along with
 * them is not passed on.
 */
import type { PageMessages } from "@riziro/desktop";
import type { LocalEnvironment } from ".";

export function registerEnvironmentHandlers(messages: PageMessages, environment: LocalEnvironment): void {
  messages.handle("runtime:get-status", () => environment.getRuntimeStatus());
  messages.handle("runtime:reinit", () => environment.reinitRuntime());
  messages.handle("environment:check", () => environment.check());
}
