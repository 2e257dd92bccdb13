import type { ProxySettings } from "@riziro/shared/messages";
import { readProxyAddress } from "@riziro/shared/providers";
import { useState } from "react";
import { useOnLeaving } from "../../lib/use-on-leaving";
import { SettingRow } from "../../ui/setting-row";
import { TextField } from "../../ui/text-field";

interface ProxyAddressFieldProps {
  settings: ProxySettings;
  /** The user has just asked for it, and is about to type. */
  isNew: boolean;
  onChange(address: string): void;
}

/** Saves an address that can be used as soon as the field, the tab or the window is left. */
export function ProxyAddressField({ settings, isNew, onChange }: ProxyAddressFieldProps) {
  const [shown, setShown] = useState(settings);
  const [typed, setTyped] = useState(settings.manualUrl);
  const [fault, setFault] = useState<string>();

  // A saved address comes back in full and without its password. What is still being typed stays.
  if (settings !== shown) {
    setShown(settings);
    if (typed === shown.manualUrl) setTyped(settings.manualUrl);
  }

  function commit() {
    if (typed.trim() === settings.manualUrl) return;
    const read = readProxyAddress(typed);
    if ("fault" in read) return setFault(read.fault);
    setShown({ ...settings, manualUrl: typed });
    onChange(read.address);
  }
  useOnLeaving(commit);

  return (
    <SettingRow
      label="代理地址"
      description={settings.hasPassword ? "密码已加密保存，不再显示" : "需要登录时写成 http://用户名:密码@地址:端口"}
    >
      <TextField
        value={typed}
        onChange={(text) => {
          setTyped(text);
          setFault(undefined);
        }}
        error={fault}
        placeholder="http://127.0.0.1:7890"
        inputMode="url"
        autoFocus={isNew}
        onSave={commit}
      />
    </SettingRow>
  );
}
