/*
 * Shows the open file of `files` as a Markdown preview, as a textarea, or as a notice when it is
 * not text. Edits go straight to `files.edit`, which makes `files` the one holder of text, mode
 * and save state; this component keeps no copy. Saving starts from the button or the keyboard
 * through `saveAloud`, while the guard for unsaved edits uses `save`, and discards by putting
 * `file.stored` back. A conflict counts as saving for that guard and opens the question of whose
 * text stays.
 */
import { sizeText } from "@riziro/shared";
import { splitFrontmatter } from "@riziro/shared/skills";
import { Save } from "lucide-react";
import { useRef, type KeyboardEvent, type ReactNode } from "react";
import { UnsavedEditsGuard } from "../../controls/unsaved-edits-guard";
import { IsFileContext, Markdown } from "../../timeline";
import { Button } from "../../ui/button";
import { EmptyState } from "../../ui/empty-state";
import { ScrollRegion } from "../../ui/scroll-region";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { ConflictQuestion } from "./conflict-question";
import type { OpenTextFile, TextFiles } from "./use-text-files";

interface TextFileEditorProps {
  files: TextFiles;
  /** Stands here while no file is open. */
  empty?: ReactNode;
  /** More buttons for the open file. */
  actions?: ReactNode;
  /**
   * Takes away the Save button, locks the textarea and labels the edit mode as source text. The
   * preview stays as it is.
   */
  isReadOnly?: boolean;
  /** Shows Markdown where a page knows more of it, links between notes for example. */
  renderMarkdown?(text: string): ReactNode;
}

/**
 * Goes by the ending alone, in any case: "Notes.MD" passes, "notes.mdx" and "md" do not.
 */
const isMarkdown = (path: string) => /\.(md|markdown)$/i.test(path);

/** Reads and edits the open file: Markdown as it is meant or as it is written, other text as it is written. */
export function TextFileEditor({ files, empty, actions, isReadOnly = false, renderMarkdown }: TextFileEditorProps) {
  const { file, isDirty } = files;
  const place = useRef<HTMLDivElement>(null);
  // Has to stay below the hooks, since React needs the same hooks in each render, with or without
  // a file.
  if (!file) return empty;
  const canPreview = isMarkdown(file.path);
  // Text without a preview is shown in the textarea whatever mode the file carries, since the
  // switch between the modes is hidden for it.
  const mode = canPreview ? file.mode : "edit";

  // Sits on the outer div, so the shortcut works from the textarea and from the preview alike.
  function onKeyDown(event: KeyboardEvent): void {
    // Ctrl+S or Cmd+S and nothing more. Lower case is compared because Caps Lock turns the key
    // into "S"; with Shift or Alt held the event goes on to others.
    if (event.key.toLowerCase() !== "s" || !(event.ctrlKey || event.metaKey) || event.shiftKey || event.altKey) return;
    // Keeps the browser's own save command from running; stopping the event below keeps it from
    // handlers further out.
    event.preventDefault();
    event.stopPropagation();
    // Checked only after the key was taken, so on a read-only file the shortcut does nothing at
    // all and does not fall back to the browser.
    if (!isReadOnly) files.saveAloud();
  }
  return (
    <div ref={place} onKeyDown={onKeyDown} className="flex min-h-0 min-w-0 flex-1 flex-col">
      <header className="flex min-h-12 shrink-0 flex-wrap items-center gap-2 border-b border-border py-2 pr-2 pl-4">
        <h3 className="min-w-0 flex-1 text-control">
          <span className="one-line font-medium">{file.path}</span>
        </h3>
        <span className="text-caption text-muted-foreground tabular-nums" role="status">
          {isDirty ? "未保存" : file.isSaved ? "已保存" : sizeText(file.size, "exact")}
        </span>
        {canPreview && file.isText && (
          <SegmentedChoice<OpenTextFile["mode"]>
            aria-label="显示方式"
            value={mode}
            onChange={files.setMode}
            options={[
              { value: "preview", label: "预览" },
              { value: "edit", label: isReadOnly ? "原文" : "编辑" },
            ]}
          />
        )}
        {actions}
        {!isReadOnly && file.isText && (
          <Button
            icon={<Save />}
            kind={isDirty ? "primary" : "ordinary"}
            disabled={!isDirty}
            isBusy={files.isSaving}
            onClick={files.saveAloud}
          >
            保存
          </Button>
        )}
      </header>
      {!file.isText && (
        <EmptyState title="这个文件不是文本" description="它会随文件夹一起保留，但不能在这里查看或编辑。" />
      )}
      {file.isText && mode === "preview" && (
        <ScrollRegion key={file.path} tabIndex={0} className="min-h-0 flex-1 px-6 py-5 -outline-offset-2">
          <Preview text={file.text} render={renderMarkdown} />
        </ScrollRegion>
      )}
      {file.isText && mode === "edit" && (
        <textarea
          // A field of its own for each file: undoing must not bring in the text of another one.
          key={file.path}
          aria-label={`编辑 ${file.path}`}
          spellCheck={false}
          readOnly={isReadOnly}
          value={file.text.replaceAll("\r\n", "\n")}
          onChange={(event) => files.edit(event.target.value)}
          className="min-h-0 w-full flex-1 resize-none bg-transparent px-6 py-5 font-mono text-control outline-none select-text [tab-size:4]"
        />
      )}
      <UnsavedEditsGuard
        isDirty={isDirty}
        isSaving={files.isSaving || files.isInConflict}
        save={files.save}
        discard={() => files.edit(file.stored)}
      />
      <ConflictQuestion
        isOpen={files.isInConflict}
        name={file.path}
        mine={file.text}
        readTheirs={async () => (await files.folder.read(file.path)).content ?? ""}
        isBusy={files.isSaving}
        onOverwrite={files.overwrite}
        onRevert={() => void files.revert()}
        onCancel={files.keepEditing}
      />
    </div>
  );
}

/**
 * Shows the front matter as plain text above the body, so that the Markdown renderer never gets
 * it. The page's own renderer comes first; the common one steps in when there is none or when it
 * returns null or undefined. A body of nothing but white space counts as empty, even below front
 * matter.
 */
function Preview({ text, render }: { text: string; render: TextFileEditorProps["renderMarkdown"] }) {
  const { frontmatter, body } = splitFrontmatter(text);
  return (
    <div className="max-w-180">
      {frontmatter && (
        <pre className="mb-4 rounded-md bg-muted px-3 py-2 font-mono text-caption wrap-anywhere whitespace-pre-wrap text-muted-foreground select-text">
          {frontmatter}
        </pre>
      )}
      {body.trim() ? (
        <IsFileContext value>{render?.(body) ?? <Markdown>{body}</Markdown>}</IsFileContext>
      ) : (
        <p className="text-control text-muted-foreground">还没有内容。</p>
      )}
    </div>
  );
}
