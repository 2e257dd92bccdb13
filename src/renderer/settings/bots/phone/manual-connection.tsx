/*
 * Shows the connection details for typing into a phone, each with its own copy button and one more
 * for all of them together. The token and the fingerprint are left out of both the rows and the
 * joint text when they are missing.
 */
import type { RemoteServiceStatus } from "@riziro/shared/messages";
import { Copy } from "lucide-react";
import { toast } from "sonner";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";

interface ManualConnectionProps {
  manual: NonNullable<RemoteServiceStatus["manual"]>;
  token: string | undefined;
}

/**
 * Catches a refused clipboard write itself and reports it as a toast, so callers can drop the
 * promise with void.
 */
async function copy(text: string, done: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
    toast.success(done);
  } catch {
    toast.error("复制失败，请手动复制");
  }
}

/** For a phone that cannot scan. */
export function ManualConnection({ manual: { host, port, pin }, token }: ManualConnectionProps) {
  // A missing value spreads an empty array and leaves no blank line: with neither token nor
  // fingerprint the text has three lines, with both it has five.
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
          onClick={() => void copy(all, "连接信息已复制，可在手机「手动连接」里逐项填写")}
        >
          全部复制
        </Button>
      }
    >
      <CopyRow label="地址" value={host} />
      <CopyRow label="端口" value={String(port)} />
      {token && <CopyRow label="Token" value={token} secret />}
      {pin && <CopyRow label="证书指纹" value={pin} />}
    </SettingGroup>
  );
}

/**
 * Being secret affects only the display: a value ending in 1234 shows as eight dots and 1234,
 * while the button copies it whole.
 */
function CopyRow({ label, value, secret = false }: { label: string; value: string; secret?: boolean }) {
  return (
    <SettingRow label={label}>
      <code className="max-w-80 min-w-0 text-caption wrap-anywhere select-all">
        {secret ? `••••••••${value.slice(-4)}` : value}
      </code>
      <IconButton
        label={`复制${label}`}
        tooltip="复制"
        icon={<Copy />}
        onClick={() => void copy(value, `${label}已复制`)}
      />
    </SettingRow>
  );
}
