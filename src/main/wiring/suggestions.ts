/*
 * Builds the suggestions from the sessions, a folder and a model call, then joins them to the
 * session data, the runs and the desktop's messages.
 */
import { createSuggestions } from "../agents/suggestions";
import type { Areas } from "./areas";

export function wireSuggestions({ layout, settings, desktop, shell, services, sessions, runs }: Areas): void {
  const suggestions = createSuggestions({
    folder: layout.turnSuggestionsDir,
    sessions,
    askModel: services.channels.askModel,
    isEnabled: () => settings.get().turnSuggestionsEnabled,
    // Asked anew at each call, so a window opened or closed later counts.
    isShown: (sessionId) => shell.appWindows.showing({ type: "agent", sessionId }).length > 0,
  });
  sessions.addSessionData({
    kind: "输入建议",
    onMove: "runtime",
    remove: ({ id }) => suggestions.clear(id),
    onFork: "nothing",
    comesFrom: "the log",
  });
  runs.addCompanion(suggestions.companion);
  suggestions.registerHandlers(desktop.messages);
}
