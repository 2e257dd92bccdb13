/*
 * Keeps the suggestion for a session's next message in step with the host, and handles the keys
 * that accept or decline it. An effect loads the current suggestion and listens for new ones while
 * sending is possible and no run is busy. Accepting copies the text into the draft atom. Both
 * accepting and declining then clear it here and on the host.
 */
import { useAtomValue, useStore } from "jotai";
import { useEffect, useState, type KeyboardEvent } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import { sayAloud } from "../../lib/say-aloud";
import { agentStateOf } from "../../state/agents";
import { useAppSetting } from "../../state/settings/app-settings";
import type { DraftAtom } from "../composer/draft";

/** What the person may want to send next. It stands in the empty field, where Tab takes it and Escape declines. */
export function useTurnSuggestion(sessionId: string, draft: DraftAtom, canSend: boolean) {
  const store = useStore();
  const state = agentStateOf(sessionId);
  const historyEpoch = useAtomValue(state.historyEpoch);
  const isBusy = useAtomValue(state.isBusy);
  const isEnabled = useAppSetting("turnSuggestionsEnabled") !== false;
  const isWanted = isEnabled && canSend && !isBusy;
  const [suggestion, setSuggestion] = useState<string | null>(null);

  // `historyEpoch` is not read inside; it is a dependency so that a change of it drops the old
  // suggestion and loads afresh.
  useEffect(() => {
    if (!isWanted) return;
    const end = followHost({
      name: "输入建议",
      load: () => desktopAPI.getTurnSuggestion(sessionId),
      subscribe: (take) =>
        desktopAPI.onAgentStreamEvent(({ sessionId: id, payload }) => {
          // The stream event carries a session id, and those of other sessions must not reach this
          // field.
          if (id !== sessionId || payload.kind !== "riziro_event") return;
          if (payload.event.type === "turn_suggestion") take(payload.event.suggestion);
        }),
      take: setSuggestion,
    });
    // Without the reset a suggestion would outlive its session, or stay on show while a run is
    // busy.
    return () => {
      end();
      setSuggestion(null);
    };
  }, [sessionId, isWanted, historyEpoch]);

  const placeholder = suggestion && `${suggestion}（Tab 采用）`;
  useEffect(() => {
    // Whoever is in the field would take the suggestion with the key that leads out.
    if (placeholder && document.activeElement?.matches("[data-riziro-navigation-home]"))
      sayAloud(`建议：${placeholder}`);
  }, [placeholder]);

  // The field is cleared without waiting for the host, and a failed call is ignored.
  function dismiss(): void {
    setSuggestion(null);
    desktopAPI.clearTurnSuggestion(sessionId).catch(() => {});
  }

  function onKeyDown(event: KeyboardEvent): void {
    const field = event.target as Element;
    const isPlain = !event.shiftKey && !event.ctrlKey && !event.altKey && !event.metaKey;
    // While an input method is composing, Tab and Escape belong to it.
    const isOurs = isPlain && !event.nativeEvent.isComposing && (event.key === "Tab" || event.key === "Escape");
    // In the cases refused here the key keeps its normal effect, so Tab still moves the focus when
    // there is nothing to accept.
    if (!suggestion || !isOurs || !field.matches("[data-riziro-navigation-home]") || field.textContent) return;
    event.preventDefault();
    event.stopPropagation();
    if (event.key === "Tab") store.set(draft, suggestion);
    dismiss();
  }

  return { suggestion, placeholder, dismiss, onKeyDown };
}
