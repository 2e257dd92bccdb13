import { createSuggestions } from "../suggestions";
import type { Base } from "./base";
import type { Services } from "./services";
import type { SessionsArea } from "./sessions";
import type { ShellArea } from "./shell";

export function wireSuggestions(base: Base, shell: ShellArea, { channels }: Services, sessions: SessionsArea) {
  const suggestions = createSuggestions({
    folder: base.layout.turnSuggestionsDir,
    sessions,
    askModel: channels.askModel,
    isEnabled: () => base.settings.get().turnSuggestionsEnabled,
    isShown: (sessionId) => shell.appWindows.showing({ type: "agent", sessionId }).length > 0,
  });
  sessions.addSessionData({ kind: "输入建议", onMove: "runtime", remove: ({ id }) => suggestions.clear(id) });
  suggestions.registerHandlers(base.desktop.messages);
  return suggestions.companion;
}
