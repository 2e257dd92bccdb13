/*
 * Lists what a person has to type into the phone when it can't scan: host, port and, if present,
 * token and certificate fingerprint. ManualConnection picks one set of values from the service
 * status, for the home network or for outside, and both the rows and the button that copies
 * everything are built from that same set. CopyRow shows one value with its own copy button.
 * Replacing the token goes through replaceToken, which runs after the person has confirmed.
 */
import type { RemoteServiceStatus } from "@riziro/shared/messages";
import { CONNECTED_BY_HAND } from "@riziro/shared/phone";
import { Copy } from "lucide-react";
import { useState, type ReactNode } from "react";
import { copyText } from "../../../lib/copy-text";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { AskingFirst } from "../../../ui/asking-first";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { SegmentedChoice } from "../../../ui/segmented-choice";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";

/**
 * Revoking the binding of the phones connected by hand is what changes the token. A rejected call
 * leaves this function before the toast, so success is not announced for a token that is still the
 * old one.
 */
async function replaceToken(): Promise<void> {
  await desktopAPI.revokeRemoteBinding(CONNECTED_BY_HAND);
  toast.success("Token 已更换，用旧 Token 的手机已断开");
}

/** For a phone that cannot scan. */
export function ManualConnection({ service }: { service: RemoteServiceStatus }) {
  const { manual, manualOutside, token } = service;
  const [isOutside, setIsOutside] = useState(false);
  // Falls back to the home values when manualOutside is gone, even if the person had chosen
  // outside before. With neither present the whole group is left out.
  const shown = (isOutside && manualOutside) || manual;
  if (!shown) return null;
  const { host, port, pin } = shown;
  // The token and fingerprint lines are dropped when their values are empty, in step with the rows
  // below, so the copied text has no label without a value.
  const all = [
    "Riziro 手动连接信息",
    `地址：${host}`,
    `端口：${port}`,
    ...(token ? [`Token：${token}`] : []),
    ...(pin ? [`证书指纹：${pin}`] : []),
  ].join("\n");
  return (
    <SettingGroup
      title="手动连接"
      description="无法扫码时，在手机的「手动连接」里逐项填写。Token 相当于这台电脑的钥匙，不要发给别人。"
      actions={
        <Button
          size="small"
          icon={<Copy />}
          onClick={() => void copyText(all, "连接信息已复制，可在手机「手动连接」里逐项填写")}
        >
          全部复制
        </Button>
      }
    >
      {manualOutside && (
        <SettingRow label="手机在哪里">
          <SegmentedChoice
            options={[
              { value: "home", label: "同一个 Wi-Fi" },
              { value: "outside", label: "外面" },
            ]}
            value={isOutside ? "outside" : "home"}
            onChange={(next) => setIsOutside(next === "outside")}
          />
        </SettingRow>
      )}
      <CopyRow label="地址" value={host} />
      <CopyRow label="端口" value={String(port)} />
      {token && (
        <CopyRow label="Token" value={token} secret description={service.isManualOnline && "有设备正用它连接"}>
          <AskingFirst
            title="更换 Token？"
            description="手动连接的手机会立刻断开，要填入新的 Token 才能再次连接。扫码配对的手机不受影响。"
            confirmLabel="更换 Token"
            tone="danger"
            failure="没能更换 Token"
            action={replaceToken}
          >
            {(ask) => <Button onClick={ask}>更换</Button>}
          </AskingFirst>
        </CopyRow>
      )}
      {pin && <CopyRow label="证书指纹" value={pin} />}
    </SettingGroup>
  );
}

interface CopyRowProps {
  label: string;
  value: string;
  secret?: boolean;
  description?: ReactNode;
  children?: ReactNode;
}

/**
 * A secret is masked on screen but copied in full: "abcd1234" shows eight dots and then 1234. The
 * number of dots is fixed and says nothing about the length.
 */
function CopyRow({ label, value, secret = false, description, children }: CopyRowProps) {
  return (
    <SettingRow label={label} description={description}>
      <code className="max-w-80 min-w-0 text-caption wrap-anywhere select-all">
        {secret ? `••••••••${value.slice(-4)}` : value}
      </code>
      <IconButton
        label={`复制${label}`}
        tooltip="复制"
        icon={<Copy />}
        onClick={() => void copyText(value, `${label}已复制`)}
      />
      {children}
    </SettingRow>
  );
}
