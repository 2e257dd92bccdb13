/*
 * Asks for a name in a dialog and creates a managed workspace with it. Opening clears the former
 * name and error through `write`; success closes the dialog, while a failure keeps it open with
 * the name and shows the reason at the field.
 */
import { useStore } from "jotai";
import { FolderPlus } from "lucide-react";
import { useState } from "react";
import { failureText } from "../../../lib/failure-text";
import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { IconButton } from "../../../ui/icon-button";
import { TextField } from "../../../ui/text-field";
import { createWorkspace } from "./workspace-actions";

/** The button that asks for a new workspace's name, with its dialog. */
export function NewWorkspace() {
  const store = useStore();
  const [isOpen, setIsOpen] = useState(false);
  const [name, setName] = useState("");
  const [failure, setFailure] = useState<string>();
  // While true, a second `create` returns at once and the dialog refuses to close.
  const [isBusy, setIsBusy] = useState(false);

  function write(text: string) {
    setName(text);
    setFailure(undefined);
  }
  async function create() {
    if (isBusy || !name.trim()) return;
    setIsBusy(true);
    try {
      await createWorkspace(store, name.trim());
      // Reached only when creation succeeded; a rejection skips it.
      setIsOpen(false);
    } catch (error) {
      setFailure(failureText(error));
    }
    // Runs after success and failure alike, so the person can try again.
    setIsBusy(false);
  }

  return (
    <>
      <IconButton
        label="新建项目"
        icon={<FolderPlus />}
        onClick={() => {
          write("");
          setIsOpen(true);
        }}
      />
      <Dialog
        isOpen={isOpen}
        size="small"
        title="新建项目"
        description="在本机 Riziro 数据目录里新建托管工作区"
        onClose={() => !isBusy && setIsOpen(false)}
        onSubmit={() => void create()}
        actions={
          <Button type="submit" kind="primary" disabled={!name.trim()} isBusy={isBusy}>
            创建
          </Button>
        }
      >
        <TextField
          label="托管项目名称"
          placeholder="项目名称..."
          maxLength={100}
          value={name}
          error={failure}
          onChange={write}
        />
      </Dialog>
    </>
  );
}
