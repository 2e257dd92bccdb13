/*
 * Shows a suggested message as a card with two buttons, one that sends it at once and one that
 * dismisses it. The card keeps no state: it reads the draft atom and leaves sending and dismissing
 * to its caller, so it vanishes when the draft gets text and returns if that is cleared while the
 * suggestion still stands.
 */
import { useAtomValue } from "jotai";
import { Lightbulb, X } from "lucide-react";
import { IconButton } from "../../ui/icon-button";
import type { DraftAtom } from "../composer/draft";

interface SuggestionCardProps {
  suggestion: string | null;
  draft: DraftAtom;
  onSend(text: string): void;
  onDismiss(): void;
}

/** The suggestion of the empty field, for whoever has a hand on the mouse. Somebody who writes wants to say something else. */
export function SuggestionCard({ suggestion, draft, onSend, onDismiss }: SuggestionCardProps) {
  // The draft is not trimmed, so a single space already counts as writing.
  const isWriting = useAtomValue(draft) !== "";
  if (!suggestion || isWriting) return null;
  return (
    <div className="mx-2 mt-2 flex items-start gap-1 rounded-md bg-muted p-1 text-control">
      <button
        type="button"
        aria-label={`发送建议：${suggestion}`}
        title="点击发送"
        onClick={() => onSend(suggestion)}
        className="flex min-w-0 flex-1 gap-2 rounded-sm px-2 py-0.5 text-start transition-colors hover:bg-foreground/5"
      >
        <Lightbulb aria-hidden className="mt-1 size-3.5 shrink-0 text-muted-foreground" />
        <span className="line-clamp-3 min-w-0 wrap-anywhere">{suggestion}</span>
      </button>
      <IconButton size="small" label="关闭建议" icon={<X />} onClick={onDismiss} />
    </div>
  );
}
