import type { FileAccess } from "@riziro/shared/messages";
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type MouseEvent, type ReactNode } from "react";
import { failureText } from "../lib/failure-text";
import type { ReadingPlace } from "../lib/reading-place";
import { toast } from "../lib/toast";
import { ShownEditorViews } from "./editor-views";
import { insertFiles } from "./insert-files";
import { IsEditingContext } from "./is-editing";
import "../timeline/markdown/reading.css";
import "./markdown-editor.css";
import { openLinkAt } from "./open-link";
import { createRichEditor, type RichEditor } from "./rich-editor";
import { ScreenshotButtons } from "./toolbar/screenshot-buttons";
import { TableBubbleMenu } from "./toolbar/table-bubble-menu";
import { MarkdownEditorToolbar } from "./toolbar/markdown-editor-toolbar";

export interface MarkdownRichEditorProps {
  /** Markdown. A part that nobody changes is given back as it was. */
  value: string;
  editing: boolean;
  disabled?: boolean;
  /** For screen readers. */
  label?: string;
  placeholder?: string;
  /** It begins with the focus, unless someone moves about with the keyboard. */
  takesFocus?: boolean;
  /** Stands at the end of the tools, and alone above a text that is read. */
  actions?: ReactNode;
  /** It begins where the reader has been in another view of the text. */
  readingPlace?: ReadingPlace;
  /** How the files that the text names are found. */
  fileAccess?: FileAccess;
  onChange(markdown: string): void;
  /** Asked for by keys: Command or Control with Enter. */
  onSave?(): void;
  /** Asked for by Escape. */
  onCancel?(): void;
  /** A double click on the text that is read. */
  onRequestEdit?(): void;
}

/** Markdown as a page to read or to write on. */
export function MarkdownRichEditor(props: MarkdownRichEditorProps) {
  const { value, editing, disabled = false, label = "文本", placeholder = "", readingPlace, onRequestEdit } = props;
  const isEditable = editing && !disabled;
  const place = useRef<HTMLDivElement>(null);
  const scroller = useRef<HTMLDivElement>(null);
  const [mounted, setMounted] = useState<RichEditor>();
  const [isLinkOpen, setIsLinkOpen] = useState(false);
  const wanted = useRef<number>(undefined);

  const changed = useEffectEvent(props.onChange);
  const press = useEffectEvent((key: "onSave" | "onCancel") => {
    props[key]?.();
    return props[key] !== undefined;
  });
  const access = useEffectEvent(() => props.fileAccess);
  const mount = useEffectEvent((element: HTMLElement) =>
    createRichEditor({
      element,
      label,
      placeholder,
      isEditable,
      fileAccess: access,
      onChange: changed,
      onWritingFailure(error) {
        console.error("[MarkdownRichEditor] 写出文档失败:", error);
        // One notice, however many keys follow.
        toast.warning("有一处格式无法保存", { id: "writing-failure", description: "文字都会保留，请检查它的格式。" });
      },
      onSave: () => press("onSave"),
      onCancel: () => press("onCancel"),
      onLink: () => setIsLinkOpen(true),
      onFiles(editor, files, position) {
        insertFiles(editor, files, position).catch((error: unknown) =>
          toast.error("无法插入文件", { description: failureText(error) }),
        );
      },
    }),
  );
  const show = useEffectEvent((rich: RichEditor) => rich.show(value));
  const takeFocus = useEffectEvent(({ editor }: RichEditor) => {
    // A panel has the focus only as long as nothing in it was there to take it.
    if (props.takesFocus && !document.querySelector(":focus-visible:not([role=tabpanel])")) editor.view.focus();
  });

  useEffect(() => {
    const created = mount(place.current!);
    show(created);
    takeFocus(created);
    setMounted(created);
    return () => created.editor.destroy();
  }, []);
  useLayoutEffect(() => mounted?.show(value), [mounted, value]);
  useLayoutEffect(() => {
    if (mounted) return readingPlace?.enter(mounted.drawnIn(scroller.current!));
  }, [mounted, readingPlace]);
  useEffect(() => {
    if (!mounted) return;
    const { editor } = mounted;
    editor.setEditable(isEditable, false);
    if (!isEditable) mounted.drawFormulas();
    if (!isEditable || wanted.current === undefined) return;
    const position = Math.min(wanted.current, editor.state.doc.content.size);
    wanted.current = undefined;
    const turn = setTimeout(() => editor.commands.focus(position));
    return () => clearTimeout(turn);
  }, [mounted, isEditable]);

  function onMouseDown(event: MouseEvent): void {
    if (!isEditable || event.button !== 0 || event.target !== event.currentTarget) return;
    event.preventDefault();
    mounted?.editor.commands.focus("end");
  }
  /** While someone writes, a click sets the caret. */
  function onClick({ target, ctrlKey, metaKey }: MouseEvent): void {
    if (!isEditable || ctrlKey || metaKey) openLinkAt(target as Element, props.fileAccess);
  }
  function onDoubleClick({ clientX: left, clientY: top }: MouseEvent): void {
    if (editing || disabled || !onRequestEdit) return;
    wanted.current = mounted?.editor.view.posAtCoords({ left, top })?.pos ?? 0;
    onRequestEdit();
  }

  return (
    <IsEditingContext value={isEditable}>
      <div className="flex h-full min-h-0 flex-col">
        <div className="flex shrink-0 items-start border-b border-border px-3 py-1 not-has-[button]:hidden">
          {isEditable && mounted && (
            <MarkdownEditorToolbar editor={mounted.editor} isLinkOpen={isLinkOpen} onLinkOpenChange={setIsLinkOpen} />
          )}
          <div className="ml-auto flex shrink-0 items-center gap-0.5 empty:hidden">
            {isEditable && mounted && <ScreenshotButtons editor={mounted.editor} />}
            {props.actions}
          </div>
        </div>
        <div
          ref={scroller}
          className="riziro-scroll-region relative min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]"
        >
          <div
            ref={place}
            onMouseDown={onMouseDown}
            onDoubleClick={onDoubleClick}
            onClick={onClick}
            className="flex min-h-full flex-col"
          />
          {isEditable && mounted && <TableBubbleMenu editor={mounted.editor} />}
        </div>
        {mounted && <ShownEditorViews views={mounted.views} />}
      </div>
    </IsEditingContext>
  );
}
