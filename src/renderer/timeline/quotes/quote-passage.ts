import { quoteSourceLabel, type Quote } from "@riziro/shared/quotes";
import type { Store } from "../../state";
import { addToComposer } from "../../state/agents";

const elementAt = (node: Node) => (node instanceof Element ? node : node.parentElement);

/** The agent session in whose messages this stands. Only there can a passage be quoted. */
export const quotingSessionAt = (node: Node | null | undefined) =>
  node
    ? elementAt(node)?.closest("[data-message-id]")?.closest<HTMLElement>("[data-agent-session-id]")?.dataset
        .agentSessionId
    : undefined;

/** Gives the composer a passage that begins at `start`. */
export function quotePassage(store: Store, start: Node, text: string): void {
  const sessionId = quotingSessionAt(start);
  if (!sessionId || !text.trim()) return;
  const role = elementAt(start)!.closest<HTMLElement>("[data-message-role]")?.dataset.messageRole;
  const quote: Quote = {
    sourceType: "agent-history",
    messageId: elementAt(start)!.closest<HTMLElement>("[data-message-id]")!.dataset.messageId,
    messageRole: role === "user" || role === "assistant" ? role : "system",
    // The first line keeps its indentation.
    text: text.trimEnd().replace(/^\s*\n/, ""),
  };
  addToComposer(store, sessionId, { quote: { ...quote, label: quoteSourceLabel(quote) } });
}
