/*
 * Asks in two steps how something of one workspace is to become global: which workspaces get it,
 * then whether the original is kept or deleted. The outer dialog holds the step and whether the
 * work is running, as its description and its closing depend on them; `Steps` holds the two
 * choices. Nothing is carried out before the last button, which hands both choices to `onConfirm`
 * together.
 */
import type { AgentWorkspace } from "@riziro/shared/messages";
import { Trash2 } from "lucide-react";
import { useState } from "react";
import { Button } from "../../ui/button";
import { Dialog } from "../../ui/dialog";
import { RadioChoice } from "../../ui/radio-choice";
import { WorkspaceMultiPicker } from "./workspace-multi-picker";

interface PromoteToGlobalDialogProps {
  isOpen: boolean;
  onClose(): void;
  title: string;
  description: string;
  workspaces: readonly AgentWorkspace[];
  /** Chosen from the start. */
  initialWorkspaceSlug?: string | undefined;
  /** Whoever owns the dialog closes it when that has worked, and otherwise says why not. */
  onConfirm(workspaceSlugs: string[], keepsWorkspaceCopy: boolean): Promise<void>;
}

/** Makes something of one workspace global: first for whom, then what becomes of the original. */
export function PromoteToGlobalDialog(props: PromoteToGlobalDialogProps) {
  const [isRunning, setIsRunning] = useState(false);
  const [isAtCopy, setIsAtCopy] = useState(false);
  // While the work is running, closing is ignored, whichever way it was asked for, so the dialog
  // stays until the outcome is known.
  const close = () => !isRunning && props.onClose();
  // `onClose` is passed after the spread so that the guarded `close` replaces the one from the
  // props. The step goes back to the first in `onClosed` and not in `close`, so the content
  // doesn't change while the dialog is still going away.
  return (
    <Dialog
      isOpen={props.isOpen}
      onClose={close}
      onClosed={() => setIsAtCopy(false)}
      title={props.title}
      description={isAtCopy ? "请选择是否保留当前工作区中的原能力。此选择会立即影响当前工作区。" : props.description}
    >
      <Steps
        {...props}
        isRunning={isRunning}
        setIsRunning={setIsRunning}
        isAtCopy={isAtCopy}
        setIsAtCopy={setIsAtCopy}
        onClose={close}
      />
    </Dialog>
  );
}

interface StepsProps extends PromoteToGlobalDialogProps {
  isRunning: boolean;
  setIsRunning(isRunning: boolean): void;
  isAtCopy: boolean;
  setIsAtCopy(isAtCopy: boolean): void;
}

/** Made anew whenever the dialog opens, and its choices with it. */
function Steps({ workspaces, initialWorkspaceSlug, onClose, onConfirm, ...steps }: StepsProps) {
  const { isRunning, setIsRunning, isAtCopy, setIsAtCopy } = steps;
  // Takes the initial slug once: "docs" starts as ["docs"], no slug as an empty choice. A later
  // change of the prop doesn't touch what has been chosen.
  const [chosen, setChosen] = useState(initialWorkspaceSlug ? [initialWorkspaceSlug] : []);
  // Keeping the copy is the default, so deleting takes a deliberate choice.
  const [keepsCopy, setKeepsCopy] = useState(true);

  async function confirm(): Promise<void> {
    setIsRunning(true);
    try {
      // This dialog doesn't close itself afterwards: the owner does that through `isOpen`, and
      // after a failure the choices are still here for another try.
      await onConfirm(chosen, keepsCopy);
    } finally {
      // Runs after a rejection as well; otherwise the buttons would stay blocked and the dialog
      // couldn't be closed.
      setIsRunning(false);
    }
  }

  // Both steps belong to the same component, so going back and forth keeps the chosen workspaces
  // and the choice about the copy.
  if (!isAtCopy) {
    return (
      <>
        <WorkspaceMultiPicker workspaces={workspaces} valueKey="slug" values={chosen} onChange={setChosen} />
        <footer className="mt-4 flex justify-end gap-2">
          <Button onClick={onClose}>取消</Button>
          <Button kind="primary" onClick={() => setIsAtCopy(true)}>
            下一步
          </Button>
        </footer>
      </>
    );
  }
  // The choice and the way back are locked while it runs, so what is shown stays what was sent.
  // Choosing "delete" turns the button to the danger tone, with an icon and a label that names the
  // deletion.
  return (
    <>
      <RadioChoice
        aria-label="原工作区能力"
        value={keepsCopy ? "keep" : "delete"}
        onChange={(choice) => setKeepsCopy(choice === "keep")}
        disabled={isRunning}
        options={[
          {
            value: "keep",
            label: "保留并关闭原工作区能力",
            description: "原条目保留在原排序位置，但立即变为关闭状态。",
          },
          {
            value: "delete",
            label: "删除原工作区能力",
            description: "删除后无法从当前工作区恢复；预设仍会执行引用保护。",
            tone: "danger",
          },
        ]}
      />
      <footer className="mt-4 flex justify-end gap-2">
        <Button disabled={isRunning} onClick={() => setIsAtCopy(false)}>
          返回
        </Button>
        <Button
          kind="primary"
          tone={keepsCopy ? "neutral" : "danger"}
          icon={keepsCopy ? undefined : <Trash2 />}
          isBusy={isRunning}
          onClick={() => void confirm()}
        >
          {isRunning ? "处理中…" : keepsCopy ? "提升并保留（关闭原能力）" : "提升并删除原能力"}
        </Button>
      </footer>
    </>
  );
}
