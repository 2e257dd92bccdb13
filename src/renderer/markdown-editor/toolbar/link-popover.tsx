import type { Editor } from "@tiptap/core";
import { Link, Unlink } from "lucide-react";
import { useState } from "react";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { keyText } from "../../lib/key-text";
import { Popover } from "../../ui/popover";
import { TextField } from "../../ui/text-field";
import { isLinkAddress } from "../document/schema";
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
  const [address, setAddress] = useState((editor.getAttributes("link").href as string | undefined) ?? "");

  function remove() {
    editor.chain().extendMarkRange("link").unsetLink().run();
    onDone();
  }
  function apply() {
    const typed = address.trim();
    if (!typed) return remove();
    const href = isLinkAddress(typed) ? typed : `https://${typed}`;
    const chain = editor.chain().extendMarkRange("link");
    // Without a selection the address itself is what people click.
    if (editor.state.selection.empty && !isLink) {
      chain
        .insertContent({
          type: "text",
          text: typed,
          marks: [{ type: "link", attrs: { href, isBare: href === typed } }],
        })
        .run();
    } else chain.setMark("link", { href, title: null, reference: null, isBare: false }).run();
    onDone();
  }
  return (
    <form
      noValidate
      className="flex items-center gap-2"
      onSubmit={(event) => {
        event.preventDefault();
        event.stopPropagation();
        apply();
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
      {isLink && <IconButton label="移除链接" tone="danger" icon={<Unlink />} onClick={remove} />}
    </form>
  );
}
