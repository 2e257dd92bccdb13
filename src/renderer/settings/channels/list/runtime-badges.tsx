import type { Channel } from "@riziro/shared/messages";
import { channelSupportsAgentRuntime } from "@riziro/shared/providers";
import { Badge } from "../../../ui/badge";
import { offeredRuntimes, piStatusOf } from "../../../state/channels/agent-use";

const piNames = { active: "Pi", "experimental-active": "Pi 实验", "experimental-inactive": "Pi 实验未启用" };

/** The agent engines that a channel serves. */
export function RuntimeBadges({ channel }: { channel: Channel }) {
  const offered = offeredRuntimes(channel.provider);
  const serves = (runtime: "claude" | "pi") =>
    offered.includes(runtime) && channelSupportsAgentRuntime(channel, runtime);
  const piStatus = piStatusOf(channel);
  return (
    <>
      {serves("claude") && <Badge>Claude</Badge>}
      {serves("pi") && <Badge tone={piStatus === "active" ? "neutral" : "warning"}>{piNames[piStatus]}</Badge>}
    </>
  );
}
