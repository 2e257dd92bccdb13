/*
 * Pairs another program with the task service in two steps: a form for its name, then a view of
 * its token and an example call. Whether `paired` is set decides which step is shown. The parent
 * owns isOpen and the service state; it gets the new state through onPaired, while the token stays
 * in this component.
 */
import type { TaskServiceState } from "@riziro/shared/messages";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { CodeFrame } from "../../../timeline/code/code-frame";
import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { Notice } from "../../../ui/notice";
import { TextField } from "../../../ui/text-field";
import { ExampleCall } from "./example-call";

interface AddProgramDialogProps {
  isOpen: boolean;
  state: TaskServiceState;
  onPaired(state: TaskServiceState): void;
  onClose(): void;
}

/** Asks for a name, and then shows the program's token this one time, in the same dialog: another one would be seen to open. */
export function AddProgramDialog({ isOpen, state, onPaired, onClose }: AddProgramDialogProps) {
  const [name, setName] = useState("");
  // The token lives only here and is gone once forget() has run.
  const [paired, setPaired] = useState<{ name: string; token: string } | null>(null);
  const [failure, setFailure] = useState<string>();
  const [isBusy, setIsBusy] = useState(false);

  async function pair() {
    // A form can be submitted again before the busy button has rendered, and each submission would
    // ask for a pairing.
    if (isBusy) return;
    setIsBusy(true);
    try {
      // The token is split off so that the state handed to the parent doesn't contain it.
      const { token, ...next } = await desktopAPI.pairTaskClient(name);
      setPaired({ name: name.trim(), token });
      onPaired(next);
    } catch (error) {
      setFailure(failureText(error));
    } finally {
      setIsBusy(false);
    }
  }
  // Hung on onClosed and not on onClose: clearing `paired` while the dialog is still visible would
  // turn the token view back into the name form.
  function forget() {
    setName("");
    setPaired(null);
    setFailure(undefined);
  }

  // Both branches render a Dialog at the same place in the tree, so React keeps the one instance
  // and only changes its props.
  return paired ? (
    <Dialog
      isOpen={isOpen}
      size="large"
      title={`「${paired.name}」已添加`}
      onClose={onClose}
      onClosed={forget}
      actions={
        <Button kind="primary" onClick={onClose}>
          已保存令牌
        </Button>
      }
    >
      <div className="flex flex-col gap-4">
        <Notice tone="warning">令牌只显示这一次，请现在复制到程序的配置里。丢失后只能撤销，再重新添加。</Notice>
        <CodeFrame title="令牌" code={paired.token}>
          <pre className="overflow-x-auto px-3.5 py-2 font-mono text-control select-text">{paired.token}</pre>
        </CodeFrame>
        <ExampleCall state={state} client={paired} />
      </div>
    </Dialog>
  ) : (
    <Dialog
      isOpen={isOpen}
      size="small"
      title="添加程序"
      description="它会得到一个令牌，凭令牌可以提交任务，并查看、取消自己的任务。"
      onClose={onClose}
      onClosed={forget}
      onSubmit={() => void pair()}
      actions={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button type="submit" kind="primary" isBusy={isBusy} disabled={!name.trim()}>
            生成令牌
          </Button>
        </>
      }
    >
      <TextField
        label="名称"
        placeholder="例如：夜间检查脚本"
        value={name}
        error={failure}
        onChange={(next) => {
          // Typing also clears the failure, which belonged to the name as it was sent.
          setName(next);
          setFailure(undefined);
        }}
      />
    </Dialog>
  );
}
