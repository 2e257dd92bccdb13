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

const GAP = 8;

/**
 * Beside the table, or upright in the margin of a page with a wide one. Where a narrow page has no room for either, it lies
 * slim on the table's upper edge, between the text above and that of the first row: it never covers what is read.
 */
function putBeside(menu: HTMLElement, table: HTMLElement): void {
  const surface = menu.offsetParent!;
  const around = surface.getBoundingClientRect();
  const place = table.getBoundingClientRect();
  // The table itself is as wide as the page.
  const end = table.querySelector("tr")!.getBoundingClientRect().right;
  const page = table.closest(".riziro-document")!;
  const margin = page.getBoundingClientRect().right - parseFloat(getComputedStyle(page).paddingRight);
  const top = place.top - around.top + surface.scrollTop;

  function fits(besides: number, form?: "upright" | "slim"): boolean {
    const left = besides - around.left + GAP;
    menu.toggleAttribute("data-upright", form === "upright");
    menu.toggleAttribute("data-slim", form === "slim");
    Object.assign(menu.style, { left: `${left}px`, top: `${top}px` });
    return left + menu.offsetWidth + GAP <= surface.clientWidth;
  }
  if (fits(end) || fits(Math.max(margin, end), "upright")) return;
  fits(Math.max(around.left, place.left - GAP), "slim");
  menu.style.top = `${top - menu.offsetHeight / 2}px`;
}

/** Adds and removes rows and columns of the table that someone writes in. It scrolls with the text. */
export function TableBubbleMenu({ editor }: { editor: Editor }) {
  const table = useEditorState(editor, tableAtCaret);
  const menu = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = menu.current;
    const around = element?.offsetParent;
    if (!element || !around || !table) return;
    const place = () => void (table.querySelector("tr") && putBeside(element, table));
    place();
    // The next click is for the same button, also when the table has grown.
    const watch = new ResizeObserver(() => element.matches(":hover") || place());
    for (const one of [around, table, ...table.querySelectorAll("tr")]) watch.observe(one);
    element.addEventListener("pointerleave", place);
    return () => {
      watch.disconnect();
      element.removeEventListener("pointerleave", place);
    };
  }, [table]);
  if (!table) return null;
  return (
    <div
      ref={menu}
      role="toolbar"
      aria-label="表格"
      onMouseDown={(event) => event.preventDefault()}
      className={`${floatingSurface} group absolute z-10 flex w-max items-center gap-0.5 p-1 data-slim:border data-slim:border-border data-slim:p-0 data-slim:shadow-none data-upright:flex-col data-slim:[&>button]:h-5`}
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
