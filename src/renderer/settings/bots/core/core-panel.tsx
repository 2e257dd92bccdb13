import { useAtomValue } from "jotai";
import { Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { coreTargetStateAtom } from "../../../state/core-target/core-target-atoms";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { NewCoreForm } from "./new-core-form";

/** The Cores on other machines with which windows of this desktop can work. */
export function CorePanel() {
  const { targets } = useAtomValue(coreTargetStateAtom);
  const [isAdding, setIsAdding] = useState(false);
  const remove = useAction("连接没能移除", async (id: string) => void (await desktopAPI.removeCoreTarget(id)));
  const cores = targets.flatMap((target) => (target.kind === "remote" ? [target] : []));
  return (
    <SettingGroup
      title="其他设备上的内核"
      description="会话、对话和计划可以保存在另一台设备上，并在那里运行。在侧边栏底部切换。"
      actions={
        <Button size="small" icon={<Plus />} onClick={() => setIsAdding(true)}>
          添加内核
        </Button>
      }
    >
      {cores.length === 0 && <SettingRow label="还没有添加内核" />}
      {cores.map(({ id, name, baseUrl }) => (
        <SettingRow key={id} label={name} description={baseUrl}>
          <IconButton label={`移除「${name}」`} icon={<Trash2 />} tone="danger" onClick={() => remove.run(id)} />
        </SettingRow>
      ))}
      {isAdding && (
        <NewCoreForm
          onClose={() => setIsAdding(false)}
          onSaved={() => {
            setIsAdding(false);
            toast.success("已验证并保存，未切换内核。");
          }}
        />
      )}
    </SettingGroup>
  );
}
