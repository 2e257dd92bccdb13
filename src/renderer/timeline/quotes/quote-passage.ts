import { quoteFrom, type Quote } from "@riziro/shared/quotes";
import { previewAround, type Store } from "../../state";
import { addToComposer } from "../../state/agents";

const elementAt = (node: Node) => (node instanceof Element ? node : node.parentElement);

/** Whose composer takes a passage from here, and where the passage comes from: an agent's messages, or a file. */
function sourceAt(store: Store, node: Node): { sessionId: string; source: Omit<Quote, "text"> } | undefined {
  const element = elementAt(node);
  const preview = previewAround(store, element);
  if (preview) return { sessionId: preview.sessionId, source: { sourceType: "file", path: preview.filePath } };
  const message = element?.closest<HTMLElement>("[data-message-id]");
  const sessionId = message?.closest<HTMLElement>("[data-agent-session-id]")?.dataset.agentSessionId;
  if (!message || !sessionId) return undefined;
  const role = element!.closest<HTMLElement>("[data-message-role]")?.dataset.messageRole;
  const messageRole = role === "user" || role === "assistant" ? role : "system";
  return { sessionId, source: { sourceType: "agent-history", messageId: message.dataset.messageId, messageRole } };
}

export const canQuoteAt = (store: Store, node: Node | null | undefined) => Boolean(node && sourceAt(store, node));

/** The passage that begins at `start`, for whichever composer. */
export function quoteAt(store: Store, start: Node, text: string): Quote | undefined {
  const found = sourceAt(store, start);
  return found && quoteFrom(found.source, text);
}

/** Gives the composer a passage that begins at `start`. */
export function quotePassage(store: Store, start: Node, text: string): void {
  const found = sourceAt(store, start);
  if (found) addQuote(store, found.sessionId, found.source, text);
}

/** Quotes from a file that is shown where no node of ours can be asked. */
export const quoteFile = (store: Store, sessionId: string, path: string, text: string) =>
  addQuote(store, sessionId, { sourceType: "file", path }, text);

function addQuote(store: Store, sessionId: string, source: Omit<Quote, "text">, text: string): void {
  if (text.trim()) addToComposer(store, sessionId, { quote: quoteFrom(source, text) });
}
