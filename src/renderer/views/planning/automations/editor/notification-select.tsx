import type { AutomationNotificationTarget, ImChatBinding } from "@riziro/shared/messages";
import { desktopAPI } from "../../../../lib/desktop-api";
import { useHostData } from "../../../../lib/use-host-data";
import { Select } from "../../../../ui/select";

type Destination = Pick<ImChatBinding, "chatId" | "chatType" | "groupName"> & { botId: string };

const NOWHERE = "";
const keyOf = ({ botId, chatId }: Pick<Destination, "botId" | "chatId">) => `${botId}::${chatId}`;
const labelOf = ({ botId, chatType, groupName }: Destination) =>
  `${chatType === "group" ? groupName || "未命名群聊" : "飞书单聊"} · ${botId.slice(0, 8)}`;

async function loadDestinations(): Promise<Destination[]> {
  const { result } = await desktopAPI.automationMaintenance({ operation: "feishu_destinations" });
  return result as Destination[];
}

interface NotificationSelectProps {
  targets: AutomationNotificationTarget[];
  onChange(targets: AutomationNotificationTarget[]): void;
}

/** In which chat of Feishu the person hears how it went. */
export function NotificationSelect({ targets, onChange }: NotificationSelectProps) {
  const destinations = useHostData("飞书聊天", loadDestinations).value ?? [];
  const chosen = targets.find(({ type }) => type === "feishu");
  const key = chosen ? keyOf(chosen) : NOWHERE;
  const isGone = chosen && !destinations.some((one) => keyOf(one) === key);
  // Without a chat there is nothing to choose.
  if (destinations.length === 0 && !chosen) return null;

  function choose(next: string): void {
    const others = targets.filter((target) => target !== chosen);
    const found = destinations.find((one) => keyOf(one) === next);
    if (next === NOWHERE) onChange(others);
    else if (found) {
      const { botId, chatId } = found;
      onChange([{ type: "feishu", enabled: true, trigger: "always", botId, chatId }, ...others]);
    }
  }
  return (
    <Select
      label="结果发到飞书"
      options={[
        { value: NOWHERE, label: "不发送" },
        ...destinations.map((one) => ({ value: keyOf(one), label: labelOf(one) })),
        ...(isGone ? [{ value: key, label: `已解除绑定的聊天 · ${chosen.botId.slice(0, 8)}` }] : []),
      ]}
      value={key}
      onChange={choose}
    />
  );
}
