/*
 * Gives one badge for each runtime that chosenRuntimes finds for the channel. The experiment state
 * is read once for the channel, so its badges share one tone and one suffix.
 */
import type { Channel } from "@riziro/shared/messages";
import { agentRuntimeLabel } from "@riziro/shared/sessions";
import { Badge } from "../../../ui/badge";
import { chosenRuntimes, experimentOf } from "../../../state/channels/agent-use";

const marks = { on: " 实验", off: " 实验未启用" };

/** The agent engines that a channel serves. */
export function RuntimeBadges({ channel }: { channel: Channel }) {
  const experiment = experimentOf(channel);
  return chosenRuntimes(channel).map((runtime) => (
    <Badge key={runtime} tone={experiment ? "warning" : "neutral"}>
      {agentRuntimeLabel(runtime) + (experiment ? marks[experiment] : "")}
    </Badge>
  ));
}
