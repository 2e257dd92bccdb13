/*
 * Lists the remote Cores from the shared target state and offers two ways to a further one, by
 * invitation or by address and token. The panel's own state is merely which dialog is open; the
 * desktop calls are made by the children. SavedCore asks for the form through onEdit, which sets
 * the same mode as the button for a new Core, so a single CoreForm serves them all.
 */
import { useAtomValue } from "jotai";
import { Link2, Plus } from "lucide-react";
import { useState } from "react";
import { coreTargetStateAtom } from "../../../state/core-target/core-target-atoms";
import { Button } from "../../../ui/button";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { CoreForm, type CoreFormMode } from "./core-form";
import { PairingForm } from "./pairing-form";
import { SavedCore } from "./saved-core";
import { SharingPanel } from "./sharing-panel";

/** The Cores on other machines with which windows of this desktop can work. */
export function CorePanel() {
  const { targets, currentId } = useAtomValue(coreTargetStateAtom);
  // Null means closed. The form is mounted only while a mode is set, so its fields start afresh
  // from the mode at each opening.
  const [mode, setMode] = useState<CoreFormMode | null>(null);
  const [isPairing, setIsPairing] = useState(false);
  // Drops the local target and at the same time narrows the type to the remote kind that SavedCore
  // requires.
  const cores = targets.flatMap((target) => (target.kind === "remote" ? [target] : []));
  return (
    <div className="flex flex-col gap-6">
      <SettingGroup
        title="其他设备上的内核"
        description="会话、对话和计划可以保存在另一台设备上，并在那里运行。在侧边栏底部切换。"
      >
        <SettingRow label="收到了邀请" description="由那台设备的主人发给你">
          <Button icon={<Link2 />} onClick={() => setIsPairing(true)}>
            用邀请连接
          </Button>
        </SettingRow>
        <SettingRow label="知道地址和 Token" description="内核启动时会显示它们">
          <Button icon={<Plus />} onClick={() => setMode({ kind: "core" })}>
            添加内核
          </Button>
        </SettingRow>
      </SettingGroup>
      {cores.map((core) => (
        <SavedCore key={core.id} core={core} isCurrent={core.id === currentId} onEdit={setMode} />
      ))}
      {isPairing && <PairingForm onClose={() => setIsPairing(false)} />}
      <SharingPanel />
      {mode && <CoreForm mode={mode} onClose={() => setMode(null)} />}
    </div>
  );
}
