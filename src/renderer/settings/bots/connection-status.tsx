import type { BotStatus } from "@riziro/shared/messages";
import { useEffect, useState } from "react";
import { followHost } from "../../lib/follow-host";
import { Tooltip } from "../../ui/tooltip";
import type { MessengerPlatform } from "./platforms";

export type Connection = BotStatus["status"];

const looks: Record<Connection, { label: string; dot: string }> = {
  connected: { label: "已连接", dot: "bg-success" },
  connecting: { label: "正在连接", dot: "bg-warning" },
  error: { label: "连接异常", dot: "bg-danger" },
  disconnected: { label: "未连接", dot: "bg-muted-foreground/50" },
};

export const labelOfConnection = (status: Connection) => looks[status].label;

export function ConnectionDot({ status }: { status: Connection }) {
  const { label, dot } = looks[status];
  return (
    <Tooltip text={label}>
      <span role="img" aria-label={`连接状态：${label}`} className={`size-2 shrink-0 rounded-full ${dot}`} />
    </Tooltip>
  );
}

/** Of all bots of a platform together. */
export function PlatformDot({ platform }: { platform: MessengerPlatform }) {
  return <ConnectionDot status={connectionOfAll(Object.values(useBotStatuses(platform)))} />;
}

/** What somebody has to look at comes first. */
function connectionOfAll(statuses: readonly BotStatus[]): Connection {
  const order: Connection[] = ["error", "connecting", "connected"];
  return order.find((status) => statuses.some((one) => one.status === status)) ?? "disconnected";
}

/** By bot, as it is now. */
export function useBotStatuses(platform: MessengerPlatform): Record<string, BotStatus> {
  const [statuses, setStatuses] = useState<Record<string, BotStatus>>({});
  useEffect(
    () =>
      followHost<Record<string, BotStatus>>({
        name: `${platform.label}状态`,
        load: platform.loadStatuses,
        subscribe: (_, reload) => platform.onStatusChanged(reload),
        take: setStatuses,
      }),
    [platform],
  );
  return statuses;
}
