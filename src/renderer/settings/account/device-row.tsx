/*
 * Draws one signed-in device as a setting row: name, optional badge for this machine, and a line
 * of facts. It keeps no state, and the caller supplies the actions as children.
 */
import type { TeamDevice } from "@riziro/shared/messages";
import type { ReactNode } from "react";
import { systemNames } from "../../lib/platform";
import { Badge } from "../../ui/badge";
import { SettingRow } from "../../ui/setting-row";

interface DeviceRowProps {
  device: TeamDevice;
  isThisOne: boolean;
  children: ReactNode;
}

/** A machine on which the account is signed in. */
export function DeviceRow({ device, isThisOne, children }: DeviceRowProps) {
  const { deviceName, platform, appVersion, lastUsedAt } = device;
  // Missing facts drop out before joining, leaving no stray separator. A lastUsedAt of 0 still
  // counts as a number and is shown.
  const facts = [
    systemNames[platform] ?? platform,
    appVersion && `v${appVersion}`,
    typeof lastUsedAt === "number" && `最近活跃 ${new Date(lastUsedAt).toLocaleString()}`,
  ];
  return (
    <SettingRow
      label={
        <span className="flex items-center gap-2">
          {deviceName}
          {isThisOne && <Badge tone="primary">本机</Badge>}
        </span>
      }
      description={facts.filter(Boolean).join(" · ")}
    >
      {children}
    </SettingRow>
  );
}
