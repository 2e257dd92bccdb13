import type { Editor } from "@tiptap/core";
import { CellSelection } from "@tiptap/pm/tables";
import {
  BetweenHorizontalEnd,
  BetweenHorizontalStart,
  BetweenVerticalEnd,
  BetweenVerticalStart,
  Columns2,
  Rows2,
  Trash2,
} from "lucide-react";
import { useLayoutEffect, useRef } from "react";
import { floatingSurface } from "../../ui/floating";
import { IconButton } from "../../ui/icon-button";
import { ToolSeparator } from "./tool-separator";
import { useEditorState } from "./use-editor-state";

const commands = [
  ["上方插入行", BetweenHorizontalEnd, "addRowBefore"],
  ["下方插入行", BetweenHorizontalStart, "addRowAfter"],
  ["左侧插入列", BetweenVerticalEnd, "addColumnBefore"],
  ["右侧插入列", BetweenVerticalStart, "addColumnAfter"],
  null,
  ["删除行", Rows2, "deleteRow"],
  ["删除列", Columns2, "deleteColumn"],
  null,
  ["删除表格", Trash2, "deleteTable"],
] as const;

/** The table in which the caret stands. None while several cells are chosen. */
function tableAtCaret({ state, view, isEditable }: Editor): HTMLElement | null {
  const { selection } = state;
  if (!isEditable || selection instanceof CellSelection) return null;
  for (const place of [selection.$from, selection.$to]) {
    for (let depth = place.depth; depth > 0; depth--) {
      if (place.node(depth).type.name === "table") return view.nodeDOM(place.before(depth)) as HTMLElement | null;
    }
  }
  return null;
}

/** Adds and removes rows and columns of the table that someone writes in. It scrolls with the text. */
export function TableBubbleMenu({ editor }: { editor: Editor }) {
  const table = useEditorState(editor, tableAtCaret);
  const menu = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const surface = menu.current?.offsetParent;
    if (!menu.current || !surface || !table) return;
    const place = table.getBoundingClientRect();
    const around = surface.getBoundingClientRect();
    const top = place.top - around.top + surface.scrollTop - menu.current.offsetHeight - 6;
    const bottom = place.bottom - around.top + surface.scrollTop + 6;
    menu.current.style.top = `${top < 0 ? bottom : top}px`;
    menu.current.style.left = `${Math.max(8, place.left - around.left)}px`;
  });
  if (!table) return null;
  return (
    <div
      ref={menu}
      role="toolbar"
      aria-label="表格"
      onMouseDown={(event) => event.preventDefault()}
      className={`${floatingSurface} absolute z-10 flex items-center gap-0.5 p-1`}
    >
      {commands.map((command, index) => {
        if (!command) return <ToolSeparator key={index} />;
        const [label, Icon, name] = command;
        return (
          <IconButton
            key={name}
            label={label}
            tooltipSide="bottom"
            tone={name.startsWith("delete") ? "danger" : undefined}
            icon={<Icon />}
            onClick={() => editor.chain().focus()[name]().run()}
          />
        );
      })}
    </div>
  );
}
