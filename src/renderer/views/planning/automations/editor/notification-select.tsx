/*
 * Lets the person pick the chat that gets an automation's results. The possible chats are loaded
 * from the host, labelled by namesOfChats and identified by bot and chat together. Only the first
 * notification target is shown and edited here; those after it are handed back untouched.
 */
import { messagingPlatforms } from "@riziro/shared/bots";
import type { AutomationNotificationTarget, ImChatBinding } from "@riziro/shared/messages";
import { desktopAPI } from "../../../../lib/desktop-api";
import { useHostData } from "../../../../lib/use-host-data";
import { Select } from "../../../../ui/select";
import { namesOfChats } from "./chat-names";

/** A Core may only know those of Feishu, and says no more of them than the four. */
type Destination = Pick<ImChatBinding, "chatId" | "chatType" | "groupName" | "botName" | "userName"> & {
  type?: AutomationNotificationTarget["type"];
  botId: string;
};

const NOWHERE = "";
/**
 * The same chat can be reached through different bots, so the chat id alone would not identify an
 * option.
 */
const keyOf = ({ botId, chatId }: Pick<Destination, "botId" | "chatId">) => `${botId}::${chatId}`;

async function loadDestinations(): Promise<Destination[]> {
  const { result } = await desktopAPI.automationMaintenance({ operation: "feishu_destinations" });
  return result as Destination[];
}

interface NotificationSelectProps {
  targets: AutomationNotificationTarget[];
  onChange(targets: AutomationNotificationTarget[]): void;
}

/** In which chat somebody hears how it went. */
export function NotificationSelect({ targets, onChange }: NotificationSelectProps) {
  const destinations = useHostData("聊天", loadDestinations).value ?? [];
  const [chosen] = targets;
  const key = chosen ? keyOf(chosen) : NOWHERE;
  // A stored target that is not among the loaded chats gets an option of its own further down, so
  // that the select still has an entry for its current value.
  const isGone = chosen && !destinations.some((one) => keyOf(one) === key);
  // Without a chat there is nothing to choose.
  if (destinations.length === 0 && !chosen) return null;

  function choose(next: string): void {
    const others = targets.slice(1);
    // Choosing the entry of a chat that is gone finds nothing here, so onChange is not called and
    // the stored target stays as it is.
    const found = destinations.find((one) => keyOf(one) === next);
    if (next === NOWHERE) onChange(others);
    else if (found) {
      const { type = "feishu", botId, chatId } = found;
      onChange([{ type, enabled: true, trigger: "always", botId, chatId }, ...others]);
    }
  }
  // Names come back in the order of the destinations, so the options can pick them by position.
  const names = namesOfChats(destinations);
  return (
    <Select
      label="结果发到聊天"
      options={[
        { value: NOWHERE, label: "不发送" },
        ...destinations.map((one, place) => ({ value: keyOf(one), label: names[place]! })),
        ...(isGone ? [{ value: key, label: `已解除绑定的${messagingPlatforms[chosen.type]}聊天` }] : []),
      ]}
      value={key}
      onChange={choose}
    />
  );
}
