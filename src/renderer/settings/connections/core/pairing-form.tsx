/*
 * Dialog that takes an invitation and, if wanted, the address of a tunnel, then pairs with that
 * Core and selects it in one desktop call. The input stays in local state until submit. On success
 * the dialog closes itself; when the call fails, the lines after it do not run, so it stays open
 * with what was typed.
 */
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useTurn } from "../../../state/core-target/leave-target";
import { FormDialog } from "../../../ui/form-dialog";
import { SettingRow } from "../../../ui/setting-row";
import { Switch } from "../../../ui/switch";
import { TextArea } from "../../../ui/text-area";
import { TextField } from "../../../ui/text-field";

/** With an invitation from the owner of a Core. From then on this window works with it. */
export function PairingForm({ onClose }: { onClose(): void }) {
  const [invitation, setInvitation] = useState("");
  // Kept apart from the address, so that switching the tunnel off and on again brings back what
  // was typed.
  const [hasTunnel, setHasTunnel] = useState(false);
  const [tunnelUrl, setTunnelUrl] = useState("");
  // Goes through useTurn, like the switch in SavedCore, because success changes the Core this
  // window works with.
  const pair = useTurn("没能连接", async () => {
    // An address typed before the switch was turned off is ignored.
    const tunnel = hasTunnel ? tunnelUrl.trim() : "";
    // Without a tunnel the second argument is omitted altogether instead of being passed as an
    // empty string.
    await desktopAPI.pairAndSelectCoreInvitation(invitation.trim(), ...(tunnel ? [tunnel] : []));
    toast.success("已连接并使用此设备。");
    onClose();
  });
  return (
    <FormDialog
      isOpen
      title="用邀请连接"
      description="之后的会话、消息和附件会发送到对方的内核；在那里工作的 Agent 要使用这台电脑的剪贴板和 Riziro 浏览器时，会先问你。只使用你信任的人给你的邀请。"
      onClose={onClose}
      submitLabel="连接并使用"
      canSubmit={invitation.trim() !== "" && (!hasTunnel || tunnelUrl.trim() !== "")}
      isBusy={pair.isBusy}
      onSubmit={pair.run}
    >
      <div className="flex flex-col gap-4">
        <TextArea label="邀请" placeholder="riziro://…" value={invitation} onChange={setInvitation} />
        <div className="-mx-4">
          <SettingRow label="通过隧道连接" description="两台设备不在同一个网络时使用">
            <Switch checked={hasTunnel} onChange={setHasTunnel} disabled={pair.isBusy} />
          </SettingRow>
        </div>
        {hasTunnel && (
          <TextField
            label="隧道地址"
            placeholder="https://127.0.0.1:8443"
            description="转发到对方共享端口，保留 Core 原始 TLS 证书。"
            disabled={pair.isBusy}
            value={tunnelUrl}
            onChange={setTunnelUrl}
          />
        )}
      </div>
    </FormDialog>
  );
}
