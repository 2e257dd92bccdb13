/*
 * Shows the name as a button that turns into a text field when pressed. Whether it is being edited
 * hangs on `typed`: null shows the button, a string shows the field. Enter and leaving the field
 * both commit, Escape and the cancel button drop the text, and all of these end the editing
 * through `end`.
 */
import { Pencil, X } from "lucide-react";
import { useRef, useState } from "react";
import { toast } from "../../lib/toast";
import { IconButton } from "../../ui/icon-button";
import { TextField } from "../../ui/text-field";

interface NameEditorProps {
  name: string;
  isSaving: boolean;
  onSave(name: string): void;
}

const MOST_CHARACTERS_OF_NAME = 40;

export function ProfileNameEditor({ name, isSaving, onSave }: NameEditorProps) {
  /** Null while nobody edits it. */
  const [typed, setTyped] = useState<string | null>(null);
  // A ref and not state, because the blur that comes as the field goes may still call the `commit`
  // of an older render, where `typed` holds text. The ref tells it at once that editing is over,
  // so nothing is saved twice or after a cancel.
  const hasEnded = useRef(false);
  const shown = name || "我的画像";

  function start(): void {
    hasEnded.current = false;
    setTyped(name);
  }
  function end(): void {
    // The field says once more that it loses the focus, as it goes.
    hasEnded.current = true;
    setTyped(null);
  }
  function commit(): void {
    if (isSaving || hasEnded.current || typed === null) return;
    // With the name "Ann", typing " Ann " trims to the same name and saves nothing; blanks alone
    // bring the error and leave the old name.
    const next = typed.trim();
    end();
    if (!next) toast.error("名字不能为空");
    else if (next !== name) onSave(next);
  }
  if (typed === null) {
    return (
      <button
        type="button"
        aria-label={`编辑显示名称，当前为 ${shown}`}
        disabled={isSaving}
        onClick={start}
        className="group/name -mx-1.5 flex max-w-full items-center gap-2 rounded-sm px-1.5 text-title font-semibold hover:bg-hover"
      >
        <span className="truncate">{shown}</span>
        <Pencil aria-hidden className="size-3.5 shrink-0 text-muted-foreground" />
      </button>
    );
  }
  // Pressing the cancel button would move the focus and so commit by blur. Its `preventDefault` on
  // mouse down keeps the focus in the field until the click has run `end`.
  return (
    <div className="max-w-80">
      <TextField
        aria-label="显示名称"
        autoFocus
        maxLength={MOST_CHARACTERS_OF_NAME}
        value={typed}
        onChange={setTyped}
        readOnly={isSaving}
        onFocus={(event) => event.target.select()}
        onBlur={commit}
        onKeyDown={(event) => {
          // While an input method is composing, Enter and Escape belong to its candidates, not to
          // this field.
          if (event.nativeEvent.isComposing) return;
          if (event.key === "Enter") commit();
          if (event.key === "Escape") {
            // Keeps Escape from handlers further up, which could otherwise close more than the
            // field.
            event.stopPropagation();
            end();
          }
        }}
        trailing={
          <IconButton
            size="small"
            label="取消编辑名字"
            icon={<X />}
            onMouseDown={(event) => event.preventDefault()}
            onClick={end}
          />
        }
      />
    </div>
  );
}
