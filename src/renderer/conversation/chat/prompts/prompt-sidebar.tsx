/*
 * Shows the prompt editor in an aside while the shared open flag is set. Selecting a prompt there
 * writes the same per-conversation choice as the menu, and closing by button or Escape hands the
 * focus back to the menu's trigger.
 */
import { useAtomValue, useStore } from "jotai";
import { X } from "lucide-react";
import type { KeyboardEvent } from "react";
import { PromptEditor } from "../../../controls/prompts/prompt-editor";
import { IconButton } from "../../../ui/icon-button";
import { focusPromptSelector, promptChoiceOf, promptSidebarOpenAtom, useChosenPrompt } from "./prompt-choice";

/** Where prompts are written: beside the conversation, or over it where there is no room for both. */
export function PromptSidebar({ conversationId }: { conversationId: string }) {
  // The open part is a component of its own, so its hooks run only while the sidebar is shown.
  return useAtomValue(promptSidebarOpenAtom) && <OpenSidebar conversationId={conversationId} />;
}

function OpenSidebar({ conversationId }: { conversationId: string }) {
  const store = useStore();
  const selected = useChosenPrompt(conversationId);

  function close(): void {
    store.set(promptSidebarOpenAtom, false);
    focusPromptSelector();
  }
  // Escape during text composition belongs to the input method, which uses it to drop the
  // unfinished word, so it must not close the sidebar.
  function onKeyDown(event: KeyboardEvent): void {
    // Keys in the dialog come by here too, and are the dialog's.
    if (event.key !== "Escape" || event.nativeEvent.isComposing || !event.currentTarget.contains(event.target as Node))
      return;
    event.preventDefault();
    close();
  }

  return (
    <aside
      data-prompt-sidebar
      onKeyDown={onKeyDown}
      aria-label="提示词"
      className="flex w-80 max-w-full shrink-0 animate-appear flex-col border-l border-border solid-card @max-3xl/chat:absolute @max-3xl/chat:inset-y-0 @max-3xl/chat:right-0 @max-3xl/chat:z-20 @max-3xl/chat:shadow-floating"
    >
      <PromptEditor title="提示词" selected={selected} onSelect={(id) => store.set(promptChoiceOf(conversationId), id)}>
        <IconButton label="关闭" tooltipSide="bottom" icon={<X />} onClick={close} />
      </PromptEditor>
    </aside>
  );
}
