/*
 * Turns a connection status into a coloured dot with a spoken label, for a single connection or
 * for a whole messaging platform. PlatformDot reads the platform's bots through a hook, folds them
 * into one status and hands that to ConnectionDot, which takes colour and text from the shared
 * table.
 */
import type { MessagingPlatform } from "@riziro/shared/bots";
import type { BotConnection, PlatformBots } from "@riziro/shared/messages";
import { Tooltip } from "../../ui/tooltip";
import { usePlatformBots } from "./bots/use-platform-bots";

const looks: Record<BotConnection, { label: string; dot: string }> = {
  connected: { label: "已连接", dot: "bg-success" },
  connecting: { label: "正在连接", dot: "bg-warning" },
  error: { label: "连接异常", dot: "bg-danger" },
  disconnected: { label: "未连接", dot: "bg-muted-foreground/50" },
};

export const labelOfConnection = (status: BotConnection) => looks[status].label;

export function ConnectionDot({ status }: { status: BotConnection }) {
  const { label, dot } = looks[status];
  return (
    <Tooltip text={label}>
      <span role="img" aria-label={`连接状态：${label}`} className={`size-2 shrink-0 rounded-full ${dot}`} />
    </Tooltip>
  );
}

/** Of all bots of a platform together. */
export function PlatformDot({ platform }: { platform: MessagingPlatform }) {
  // Until the hook has a value, an empty list stands in, which gives "disconnected".
  return <ConnectionDot status={connectionOf(usePlatformBots(platform).value ?? { bots: [] })} />;
}

/** What somebody has to look at comes first. */
function connectionOf({ bots, scan }: PlatformBots): BotConnection {
  // A scan outranks the bots: without a failure it shows as connecting even while some bot reports
  // an error.
  if (scan) return scan.failure === undefined ? "connecting" : "error";
  const order: BotConnection[] = ["error", "connecting", "connected"];
  // The first status in this order that at least one bot has wins, so connected, error, connected
  // gives "error". No bots, or only disconnected ones, fall through to the default.
  return order.find((status) => bots.some((one) => one.status === status)) ?? "disconnected";
}
