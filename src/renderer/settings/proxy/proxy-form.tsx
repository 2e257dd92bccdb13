import type { ProxySettings } from "@riziro/shared/messages";
import { useState, type ReactNode } from "react";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { DetectedProxy } from "./detected-proxy";
import { ProxyAddressField } from "./proxy-address-field";

type Use = "off" | "system" | "manual";

const uses: { value: Use; label: string }[] = [
  { value: "off", label: "不使用" },
  { value: "system", label: "跟随系统" },
  { value: "manual", label: "手动设置" },
];

const useOf = ({ enabled, mode }: ProxySettings): Use => (!enabled ? "off" : mode === "system" ? "system" : "manual");

interface ProxyFormProps {
  settings: ProxySettings;
  onChange(changes: Partial<ProxySettings>): void;
  /** Shown while a proxy is in force. */
  test: ReactNode;
}

export function ProxyForm({ settings, onChange, test }: ProxyFormProps) {
  const inForce = useOf(settings);
  /** Without an address a manual proxy is only being set up, and what was in force stays so. */
  const [isSettingUp, setIsSettingUp] = useState(false);
  const shown = isSettingUp ? "manual" : inForce;

  function choose(use: Use, typed?: string) {
    const isIncomplete = use === "manual" && (typed ?? settings.manualUrl).trim() === "";
    setIsSettingUp(isIncomplete);
    const isNewAddress = typed !== undefined && typed !== settings.manualUrl;
    if (isIncomplete || (use === inForce && !isNewAddress)) return;
    onChange({
      ...(use === "off" ? { enabled: false } : { enabled: true, mode: use }),
      ...(isNewAddress && { manualUrl: typed }),
    });
  }

  /** The field also saves when it goes because another window has chosen another use, which then stays. */
  function changeAddress(typed: string) {
    if (inForce === "manual" && typed.trim() !== "") onChange({ manualUrl: typed });
    else choose("manual", typed);
  }

  return (
    <SettingGroup>
      <SettingRow label="代理" description="Riziro 经过它连接模型供应商">
        <SegmentedChoice options={uses} value={shown} onChange={choose} />
      </SettingRow>
      {shown === "system" && <DetectedProxy />}
      {shown === "manual" && <ProxyAddressField settings={settings} isNew={isSettingUp} onChange={changeAddress} />}
      {inForce !== "off" && !isSettingUp && test}
    </SettingGroup>
  );
}
