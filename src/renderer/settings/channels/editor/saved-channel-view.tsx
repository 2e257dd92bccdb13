/*
 * Shows the form of an existing channel and, beside its title, how saving stands. The editor does
 * the work: its state atom feeds both the frame and the status, and the callbacks here only pass
 * actions on to it. The title comes from the saved channel, so it changes once a new name is
 * saved, not while it is typed.
 */
import type { Channel } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { useEffect } from "react";
import { Button } from "../../../ui/button";
import { EditorFrame } from "./editor-frame";
import { describeObstacle, hasChanges, type EditorState } from "./editor-state";
import { createSavedChannelEditor } from "./saved-channel";
import { useEditor } from "./use-editor";

interface SavedChannelViewProps {
  channel: Channel;
  /** It has just been created, and its user wants to know that it works. */
  isNew: boolean;
  onBack(): void;
}

export function SavedChannelView({ channel, isNew, onBack }: SavedChannelViewProps) {
  // The editor is made on the first render and kept, so showing another channel takes a new mount.
  const editor = useEditor((store) => createSavedChannelEditor(store, channel));
  const state = useAtomValue(editor.stateAtom);
  useEffect(() => {
    if (isNew) void editor.test();
  }, [isNew, editor]);

  return (
    <EditorFrame
      editor={editor}
      title={state.saved!.channel.name}
      status={<SaveStatus state={state} onRetry={() => void editor.flush()} />}
      onBack={onBack}
      login={{ signIn: () => void editor.signIn(), signOut: editor.signOut }}
      onEnter={editor.leaveField}
    />
  );
}

function SaveStatus({ state, onRetry }: { state: EditorState; onRetry(): void }) {
  const { save, typing, values } = state;
  // Text still being typed is not judged yet: a half-written address draws no warning until its
  // field is left and typing is null.
  const obstacle = typing === null && hasChanges(state) ? describeObstacle(state, values) : null;
  if (obstacle) return <p className="ml-auto min-w-0 text-caption text-warning">尚未保存：{obstacle}</p>;
  if (save.error) {
    return (
      <p role="alert" className="ml-auto flex items-center gap-2 text-caption text-danger">
        没能保存：{save.error}
        <Button size="small" onClick={onRetry}>
          重试
        </Button>
      </p>
    );
  }
  // A running save hides the count of earlier ones; with a count of 0 nothing has been saved since
  // opening.
  const text = save.isRunning ? "正在保存…" : save.count > 0 ? "已保存" : "更改会自动保存";
  return (
    <p role="status" className="ml-auto shrink-0 text-caption text-muted-foreground">
      {text}
    </p>
  );
}
