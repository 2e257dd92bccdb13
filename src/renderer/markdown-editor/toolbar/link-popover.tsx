/*
 * Ties a toolbar button to a small form that edits the address of a link in the editor. The caller
 * owns the open state, and the form only asks to be closed once a link is set or removed. Whether
 * the caret is in a link is read from the editor, and both the pressed look of the button and the
 * removing button follow it.
 */
import type { Editor } from "@tiptap/core";
import { Link, Unlink } from "lucide-react";
import { useState } from "react";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { keyText } from "../../lib/key-text";
import { Popover } from "../../ui/popover";
import { TextField } from "../../ui/text-field";
import { addressAtCaret, removeLink, setLink } from "./set-link";
import { useEditorState } from "./use-editor-state";

interface LinkPopoverProps {
  editor: Editor;
  isOpen: boolean;
  onOpenChange(isOpen: boolean): void;
}

/** Sets, changes and removes the link of the selected text. */
export function LinkPopover({ editor, isOpen, onOpenChange }: LinkPopoverProps) {
  const isLink = useEditorState(editor, () => editor.isActive("link"));
  return (
    <Popover
      label="链接"
      isForm
      isOpen={isOpen}
      onOpenChange={onOpenChange}
      takesFocus={() => editor.commands.focus()}
      trigger={
        <IconButton
          label="链接"
          tooltip={`链接 ${keyText("Mod+K")}`}
          tooltipSide="bottom"
          tabIndex={-1}
          icon={<Link />}
          aria-pressed={isLink}
        />
      }
    >
      <LinkForm editor={editor} isLink={isLink} onDone={() => onOpenChange(false)} />
    </Popover>
  );
}

function LinkForm({ editor, isLink, onDone }: { editor: Editor; isLink: boolean; onDone(): void }) {
  // The initializer runs once per mount, so the field starts with the address at the caret and
  // later changes in the editor don't overwrite what is being typed.
  const [address, setAddress] = useState(() => addressAtCaret(editor));
  return (
    <form
      noValidate
      className="flex items-center gap-2"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault();
        // React events bubble along the component tree, even out of a portal, so a form around the
        // editor would otherwise receive this submit too.
        event.stopPropagation();
        setLink(editor, address.trim());
        onDone();
      }}
    >
      <div className="min-w-0 flex-1">
        <TextField
          type="url"
          inputMode="url"
          aria-label="链接地址"
          placeholder="https://..."
          value={address}
          onChange={setAddress}
        />
      </div>
      <Button type="submit" size="small">
        确认
      </Button>
      {isLink && (
        <IconButton label="移除链接" tone="danger" icon={<Unlink />} onClick={() => (removeLink(editor), onDone())} />
      )}
    </form>
  );
}
