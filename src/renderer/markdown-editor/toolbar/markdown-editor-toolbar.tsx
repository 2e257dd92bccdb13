/*
 * Draws the formatting buttons from a fixed table of tools and keeps them in step with the editor.
 * On the way in, the editor state is boiled down to two lists of labels, one for pressed buttons
 * and one for disabled ones. On the way out, a click runs the tool's command chain, which focuses
 * the editor first. The tests for whether a tool fits are dry runs of ProseMirror commands and
 * change nothing.
 */
import type { Editor } from "@tiptap/core";
import { setBlockType, wrapIn } from "@tiptap/pm/commands";
import {
  Bold,
  Code,
  Heading1,
  Heading2,
  Heading3,
  Italic,
  List,
  ListChecks,
  ListOrdered,
  Minus,
  Quote,
  SquareCode,
  Strikethrough,
  Underline,
  type LucideIcon,
} from "lucide-react";
import { IconButton } from "../../ui/icon-button";
import { keyText } from "../../lib/key-text";
import { moveFocus } from "../../ui/move-focus";
import { LinkPopover } from "./link-popover";
import { TableSizePicker } from "./table-size-picker";
import { ToolSeparator } from "./tool-separator";
import { useEditorState } from "./use-editor-state";

interface Tool {
  /**
   * Doubles as the identity of the tool: it is the React key and is looked up in the lists from
   * useTools. It has to be unique and free of commas.
   */
  label: string;
  /**
   * Only shown in the tooltip. The key itself is bound elsewhere, as createRichEditor does for
   * Mod-Shift-x, so both have to be changed together.
   */
  keys?: string;
  icon: LucideIcon;
  /** The kind of node or mark that it makes. */
  makes?: [name: string, attributes?: { level: 1 | 2 | 3 }];
  /** Whether Markdown has it where the caret stands: no table holds a list, and no task begins with a heading. */
  fits?(editor: Editor): boolean;
  run(editor: Editor): void;
}

/**
 * Called without a dispatch function, a ProseMirror command only answers whether it could apply.
 * It also says no when the block already has this type with its default attributes.
 */
const fitsText =
  (name: "heading" | "codeBlock") =>
  ({ state, schema }: Editor) =>
    setBlockType(schema.nodes[name]!)(state);
const fitsAround =
  (name: "blockquote" | "bulletList") =>
  ({ state, schema }: Editor) =>
    wrapIn(schema.nodes[name]!)(state);
/**
 * Inside a list all three kinds stay available, so that one can be turned into another even where
 * wrapping once more is refused. Elsewhere the test for a bullet list answers for all three.
 */
const fitsList = (editor: Editor) =>
  ["bulletList", "orderedList", "taskList"].some((name) => editor.isActive(name)) || fitsAround("bulletList")(editor);

const heading = (level: 1 | 2 | 3, icon: LucideIcon): Tool => ({
  label: `标题 ${level}`,
  icon,
  makes: ["heading", { level }],
  // The first test is needed because setBlockType refuses a heading that already has the default
  // attributes, which would disable the buttons for the other levels there.
  fits: (editor) => editor.isActive("heading") || fitsText("heading")(editor),
  run: (editor) => editor.chain().focus().toggleHeading({ level }).run(),
});

/**
 * Each inner array is set off by a separator. The very first tool is the tab stop of the table,
 * and having no `fits` it is never disabled here.
 */
const groups: readonly (readonly Tool[])[] = [
  [
    {
      label: "加粗",
      keys: "Mod+B",
      icon: Bold,
      makes: ["bold"],
      run: (editor) => editor.chain().focus().toggleBold().run(),
    },
    {
      label: "斜体",
      keys: "Mod+I",
      icon: Italic,
      makes: ["italic"],
      run: (editor) => editor.chain().focus().toggleItalic().run(),
    },
    {
      label: "下划线",
      keys: "Mod+U",
      icon: Underline,
      makes: ["underline"],
      run: (editor) => editor.chain().focus().toggleUnderline().run(),
    },
    {
      label: "删除线",
      keys: "Mod+Shift+X",
      icon: Strikethrough,
      makes: ["strike"],
      run: (editor) => editor.chain().focus().toggleStrike().run(),
    },
    {
      label: "行内代码",
      keys: "Mod+E",
      icon: Code,
      makes: ["code"],
      run: (editor) => editor.chain().focus().toggleCode().run(),
    },
  ],
  [heading(1, Heading1), heading(2, Heading2), heading(3, Heading3)],
  [
    {
      label: "无序列表",
      icon: List,
      makes: ["bulletList"],
      fits: fitsList,
      run: (editor) => editor.chain().focus().toggleBulletList().run(),
    },
    {
      label: "有序列表",
      icon: ListOrdered,
      makes: ["orderedList"],
      fits: fitsList,
      run: (editor) => editor.chain().focus().toggleOrderedList().run(),
    },
    {
      label: "任务列表",
      icon: ListChecks,
      makes: ["taskList"],
      fits: fitsList,
      run: (editor) => editor.chain().focus().toggleTaskList().run(),
    },
  ],
  [
    {
      label: "引用",
      icon: Quote,
      makes: ["blockquote"],
      fits: fitsAround("blockquote"),
      run: (editor) => editor.chain().focus().toggleBlockquote().run(),
    },
    {
      label: "代码块",
      icon: SquareCode,
      makes: ["codeBlock"],
      fits: fitsText("codeBlock"),
      run: (editor) => editor.chain().focus().toggleCodeBlock().run(),
    },
    { label: "分隔线", icon: Minus, run: (editor) => editor.chain().focus().setHorizontalRule().run() },
  ],
];

/**
 * Attributes count as well: in a heading of level 2 only that heading button is pressed. A tool
 * without `makes`, such as the rule, never is.
 */
const isActive = (editor: Editor, { makes }: Tool) => makes !== undefined && editor.isActive(...makes);

interface ToolbarProps {
  editor: Editor;
  isLinkOpen: boolean;
  onLinkOpenChange(isOpen: boolean): void;
}

/**
 * The labels are joined so that the selected state is a plain string, which compares by value,
 * where a new array would differ each time. With no match, splitting the empty string gives one
 * empty entry, which equals no label.
 */
const useTools = (editor: Editor, isMeant: (tool: Tool) => boolean) =>
  useEditorState(editor, () =>
    groups
      .flat()
      .filter(isMeant)
      .map(({ label }) => label)
      .join(),
  ).split(",");

/** What formats the text. The text keeps the focus. */
export function MarkdownEditorToolbar({ editor, isLinkOpen, onLinkOpenChange }: ToolbarProps) {
  const active = useTools(editor, (tool) => isActive(editor, tool));
  // An active tool is never disabled, so it can still be switched off: in a code block the dry run
  // may find nothing to change. Tools without `fits` yield undefined, not false, and stay enabled.
  const unfit = useTools(editor, (tool) => !isActive(editor, tool) && tool.fits?.(editor) === false);

  return (
    <div
      role="toolbar"
      aria-label="格式"
      onMouseDown={(event) => {
        // Fields that float above the toolbar may take the focus.
        if (event.currentTarget.contains(event.target as Element)) event.preventDefault();
      }}
      // Keys in something that floats above the toolbar are not for it.
      onKeyDown={(event) => event.currentTarget.contains(event.target as Element) && moveFocus(event)}
      className="flex min-w-0 flex-wrap items-center gap-0.5"
    >
      {groups.map((tools, index) => (
        <div key={index} className="contents">
          {index > 0 && <ToolSeparator />}
          {tools.map((tool, place) => (
            <IconButton
              key={tool.label}
              label={tool.label}
              tooltip={tool.keys && `${tool.label} ${keyText(tool.keys)}`}
              tooltipSide="bottom"
              tabIndex={index + place === 0 ? 0 : -1}
              icon={<tool.icon />}
              aria-pressed={active.includes(tool.label)}
              disabled={unfit.includes(tool.label)}
              onClick={() => tool.run(editor)}
            />
          ))}
        </div>
      ))}
      <ToolSeparator />
      <LinkPopover editor={editor} isOpen={isLinkOpen} onOpenChange={onLinkOpenChange} />
      <TableSizePicker editor={editor} />
    </div>
  );
}
