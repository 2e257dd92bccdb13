/*
 * Draws one entry in a list of prompts: a wide button with the prompt's name and marks, which
 * selects it, then small buttons that act on it. It keeps no state of its own; the parent passes
 * the flags and gets the three callbacks. The default prompt has no star button and a built-in one
 * has no delete button, so a built-in default shows no actions.
 */
import type { SystemPrompt } from "@riziro/shared/messages";
import { Star, Trash2 } from "lucide-react";
import { useEffect, useRef } from "react";
import { IconButton } from "../../ui/icon-button";
import { Tooltip } from "../../ui/tooltip";
import { PromptMarks } from "./prompt-marks";
import { promptName } from "../../state/prompts/prompt-state";

interface PromptListRowProps {
  prompt: SystemPrompt;
  isSelected: boolean;
  isDefault: boolean;
  onSelect(): void;
  onSetDefault(): void;
  onDelete(): void;
}

/** Its actions show under the pointer, and when the keyboard comes to them. */
export function PromptListRow({ prompt, isSelected, isDefault, ...on }: PromptListRowProps) {
  const name = useRef<HTMLButtonElement>(null);
  // `nearest` leaves the list where it is when the row is already in view. The effect depends on
  // `isSelected` alone, so a later render does not pull the list back after the person has
  // scrolled away.
  useEffect(() => {
    if (isSelected) name.current?.scrollIntoView({ block: "nearest" });
  }, [isSelected]);

  return (
    <li
      className={`group/row flex shrink-0 items-center rounded-md pr-1 transition-colors ${isSelected ? "bg-selected" : "hover:bg-hover"}`}
    >
      <button
        ref={name}
        type="button"
        aria-current={isSelected}
        onClick={on.onSelect}
        className="flex h-8 min-w-0 flex-1 items-center gap-1.5 rounded-md px-2 text-start text-control -outline-offset-2"
      >
        <Tooltip>
          <span className="min-w-0 one-line">{promptName(prompt)}</span>
        </Tooltip>
        <PromptMarks isBuiltin={prompt.isBuiltin} isDefault={isDefault} />
      </button>
      <span className="flex opacity-0 transition-opacity group-hover/row:opacity-100 group-has-focus-visible/row:opacity-100">
        {!isDefault && (
          <IconButton
            label={`将${promptName(prompt)}设为默认`}
            tooltip="设为默认"
            size="small"
            icon={<Star />}
            onClick={() => {
              // The name button outlives the change. Without this, the focus would be lost with
              // the star once the parent passes `isDefault`.
              name.current?.focus(); // this button is about to go
              on.onSetDefault();
            }}
          />
        )}
        {!prompt.isBuiltin && (
          <IconButton
            label={`删除提示词${promptName(prompt)}`}
            tooltip="删除"
            size="small"
            tone="danger"
            icon={<Trash2 />}
            onClick={on.onDelete}
          />
        )}
      </span>
    </li>
  );
}
