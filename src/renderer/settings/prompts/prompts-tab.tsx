import { useAtomValue } from "jotai";
import { useState } from "react";
import { PromptEditor } from "../../controls/prompts/prompt-editor";
import { chosenPrompt, systemPromptConfigAtom } from "../../state/prompts/prompt-state";

export function PromptsTab() {
  const [selectedId, setSelectedId] = useState("");
  const selected = chosenPrompt(useAtomValue(systemPromptConfigAtom), selectedId);
  return (
    <div className="flex h-full min-h-120 flex-col rounded-lg border border-border bg-card">
      <PromptEditor title="Chat 的系统提示词" selected={selected} onSelect={setSelectedId} />
    </div>
  );
}
