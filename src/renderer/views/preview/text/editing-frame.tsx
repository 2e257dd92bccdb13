/*
 * Puts saving, reverting and the question of a conflict around an editor, all working on the one
 * `edited` object. While there are unsaved changes, the buttons are drawn into the header through
 * `PreviewTools`. The conflict dialog gets both texts and passes the choice back to `edited`.
 */
import { Save } from "lucide-react";
import type { KeyboardEvent, ReactNode } from "react";
import { Button } from "../../../ui/button";
import { ConflictQuestion } from "../../text-files";
import { PreviewTools } from "../preview-view";
import type { EditedText } from "./use-edited-text";

/** What a text that can be changed has around it: the way to save, and the question whose text stays. */
export function EditingFrame({ edited, children }: { edited: EditedText; children: ReactNode }) {
  const { isDirty, isOutdated, isSaving } = edited;
  // React passes events up its own tree, so keys pressed on the buttons in the header arrive here
  // as well, though those stand elsewhere in the document.
  function onKeyDown(event: KeyboardEvent): void {
    // Lower case, since with Caps Lock the key is "S". Combinations with Shift or Alt are left to
    // others.
    if (event.key.toLowerCase() !== "s" || !(event.ctrlKey || event.metaKey) || event.shiftKey || event.altKey) return;
    // Keeps the browser from offering to save the page, even when nothing has changed; stopping
    // the event keeps handlers further up from acting on it too.
    event.preventDefault();
    event.stopPropagation();
    edited.save();
  }
  return (
    <div data-preview-editing={isDirty} onKeyDown={onKeyDown} className="flex h-full flex-col">
      {isDirty && (
        <PreviewTools>
          <span role="status" className="text-caption whitespace-nowrap text-muted-foreground @max-lg:sr-only">
            未保存
          </span>
          <Button size="small" kind="quiet" onClick={edited.revert}>
            放弃修改
          </Button>
          <Button size="small" kind="primary" icon={<Save />} isBusy={isSaving} onClick={edited.save}>
            保存
          </Button>
        </PreviewTools>
      )}
      {isOutdated && (
        <p role="status" className="shrink-0 border-b border-border bg-warning-soft px-4 py-1.5 text-caption">
          这个文件已在别处改动，你看到的是自己还没保存的版本。保存时会尽量把两边的改动合在一起。
        </p>
      )}
      <div className="min-h-0 flex-1">{children}</div>
      <ConflictQuestion
        isOpen={edited.isInConflict}
        name={edited.name}
        mine={edited.text}
        readTheirs={edited.readAnew}
        isBusy={isSaving}
        onOverwrite={edited.overwrite}
        onRevert={edited.revert}
        onCancel={edited.keepEditing}
      />
    </div>
  );
}
