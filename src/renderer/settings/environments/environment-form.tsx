/*
 * Creates an environment or edits an existing one in a dialog, depending on whether `initial` is
 * given. The fields start from `initial` and are then kept as local drafts, with folders and
 * variables as plain text of one entry per line. Saving turns the drafts back into data, sends
 * them to the desktop and tells the parent through onSaved, which is left to close the form and
 * refresh the list.
 */
import type { ExecutionEnvironment } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { useState } from "react";
import { changesIn } from "../../lib/changes-in";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { coreTargetStateAtom } from "../../state/core-target/core-target-atoms";
import { FormDialog } from "../../ui/form-dialog";
import { Select } from "../../ui/select";
import { SettingRow } from "../../ui/setting-row";
import { Switch } from "../../ui/switch";
import { TextArea } from "../../ui/text-area";
import { TextField } from "../../ui/text-field";
import { kindLabels } from "./kinds";
import { parseVariables, writeVariables } from "./variables";

type Kind = ExecutionEnvironment["kind"];

interface EnvironmentFormProps {
  initial: ExecutionEnvironment | undefined;
  hasSsh: boolean;
  onSaved(): void;
  onClose(): void;
}

export function EnvironmentForm({ initial, hasSsh, onSaved, onClose }: EnvironmentFormProps) {
  const { targets } = useAtomValue(coreTargetStateAtom);
  // Only remote targets can be linked; flatMap filters and maps in one go.
  const remotes = targets.flatMap(({ id, name, kind }) => (kind === "remote" ? [{ value: id, label: name }] : []));
  // SSH is offered where it can be used, but an environment that is already of this kind keeps it
  // in the list, or the disabled select would have no option for its value.
  const kinds = (Object.keys(kindLabels) as Kind[]).filter(
    (kind) => kind !== "ssh" || hasSsh || initial?.kind === kind,
  );
  const [name, setName] = useState(initial?.name ?? "");
  const [kind, setKind] = useState<Kind>(initial?.kind ?? "local");
  // The target "local" is no paired Core and not among the options, so it counts as no link. The
  // field then starts with the first remote, or with an empty string if there is none, which the
  // select receives as null.
  const linked = initial?.targetId === "local" ? undefined : initial?.targetId;
  const [targetId, setTargetId] = useState(linked ?? remotes[0]?.value ?? "");
  const [sshHost, setSshHost] = useState(initial?.sshHost ?? "");
  const [folders, setFolders] = useState(initial?.folders.join("\n") ?? "");
  const [worktreeDefault, setWorktreeDefault] = useState(initial?.worktreeDefault === true);
  const [variables, setVariables] = useState(writeVariables(initial?.envVars ?? {}));

  // parseVariables throws on a malformed line while the input is being built, so neither request
  // is sent and onSaved is not called.
  const save = useAction("环境没能保存", async () => {
    const input = {
      name,
      folders: folders.split(/\r?\n/),
      worktreeDefault,
      envVars: parseVariables(variables),
      ...(kind === "paired" && { targetId }),
      ...(kind === "ssh" && { sshHost }),
    };
    // An update carries what changesIn finds between the old and the new values. The id comes last
    // in the object, so it is there whatever the changes are. The kind is sent only on creation,
    // which is why its select is disabled while editing.
    if (initial) await desktopAPI.updateEnvironment({ ...changesIn(initial, input), id: initial.id });
    else await desktopAPI.createEnvironment({ ...input, kind });
    toast.success(initial ? "环境已更新" : "环境已创建");
    onSaved();
  });
  return (
    <FormDialog
      isOpen
      title={initial ? "编辑环境" : "新建环境"}
      onClose={onClose}
      submitLabel={initial ? "保存修改" : "创建环境"}
      isBusy={save.isBusy}
      onSubmit={save.run}
    >
      <div className="flex flex-col gap-4">
        <TextField label="名称" placeholder="例如：这台电脑 / 备用内核 / 构建机" value={name} onChange={setName} />
        <Select<Kind>
          label="类型"
          options={kinds.map((value) => ({ value, label: kindLabels[value] }))}
          value={kind}
          onChange={setKind}
          disabled={initial !== undefined}
        />
        {kind === "paired" && (
          <Select
            label="关联内核"
            placeholder="选择内核"
            options={remotes}
            value={targetId || null}
            onChange={setTargetId}
          />
        )}
        {kind === "ssh" && (
          <TextField
            label="SSH 主机"
            placeholder="~/.ssh/config 中的 Host 名"
            description="当前仅支持与桌面同平台同架构的远端（macOS ⇄ macOS、Linux ⇄ Linux）；Windows 桌面暂不支持 SSH 环境。"
            value={sshHost}
            onChange={setSshHost}
          />
        )}
        <TextArea
          label="文件夹（每行一个，绝对路径或 ~/ 开头）"
          placeholder="/Users/you/work"
          description="当前版本仅保存此配置；会话执行接入后生效。"
          minHeight={72}
          value={folders}
          onChange={setFolders}
        />
        <div className="-mx-4">
          <SettingRow
            label="每会话使用独立 git worktree"
            description="默认关闭；仅对 git 仓库中的文件夹生效，执行接入后启用。"
          >
            <Switch checked={worktreeDefault} onChange={setWorktreeDefault} />
          </SettingRow>
        </div>
        <TextArea
          label="环境变量（每行 KEY=VALUE）"
          placeholder="PATH=/opt/tools/bin"
          description="当前版本仅保存此配置；会话执行接入后注入。"
          minHeight={72}
          value={variables}
          onChange={setVariables}
        />
      </div>
    </FormDialog>
  );
}
