import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { FormDialog } from "../../../ui/form-dialog";
import { SecretInput } from "../../../ui/secret-input";
import { TextField } from "../../../ui/text-field";

/** Whoever answers at the address is asked who it is before anything is stored. */
export function NewCoreForm({ onSaved, onClose }: { onSaved(): void; onClose(): void }) {
  const [name, setName] = useState("");
  const [baseUrl, setBaseUrl] = useState("");
  const [token, setToken] = useState("");
  const isComplete = [name, baseUrl, token].every((text) => text.trim() !== "");
  const save = useAction("内核没能添加", async () => {
    const input = { name: name.trim(), baseUrl: baseUrl.trim(), token: token.trim() };
    const { coreId } = await desktopAPI.testCoreTarget(input);
    await desktopAPI.addCoreTarget({ ...input, expectedCoreId: coreId });
    onSaved();
  });
  return (
    <FormDialog
      isOpen
      title="添加内核"
      description="填写另一台设备上内核的地址和它的 Token。"
      onClose={onClose}
      submitLabel="验证并保存"
      canSubmit={isComplete}
      isBusy={save.isBusy}
      onSubmit={save.run}
    >
      <div className="flex flex-col gap-4">
        <TextField label="名称" value={name} onChange={setName} />
        <TextField label="地址" placeholder="https://" value={baseUrl} onChange={setBaseUrl} />
        <SecretInput label="Token" value={token} onChange={setToken} />
      </div>
    </FormDialog>
  );
}
