/*
 * Lists the people a bot has turned away and lets the user allow or decline each. Neither action
 * edits the list here; a row goes when the `bot` passed in no longer holds that sender.
 */
import type { MessagingPlatform } from "@riziro/shared/bots";
import type { MessengerBot, RefusedSender } from "@riziro/shared/messages";
import { UserCheck, UserX } from "lucide-react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";
import { SettingRow } from "../../../ui/setting-row";

interface RefusedSendersProps {
  platform: MessagingPlatform;
  bot: MessengerBot;
}

/**
 * Takes milliseconds since the epoch and gives hour and minute in the computer's time zone, such
 * as "09:05", without the date.
 */
const timeOf = (at: number) => new Date(at).toLocaleTimeString("zh-CN", { hour: "2-digit", minute: "2-digit" });

/** Who has written to a bot although nobody has allowed them to. */
export function RefusedSenders({ platform, bot }: RefusedSendersProps) {
  const allow = useAction("没能允许", async ({ userId }: RefusedSender) => {
    await desktopAPI.allowBotSender(platform, bot.id, userId);
  });
  const decline = useAction("没能拒绝", async ({ userId }: RefusedSender) => {
    await desktopAPI.declineBotSender(platform, bot.id, userId);
  });
  // Both actions are shared by the rows, so their busy state shows on each of them. Without a list
  // the result is undefined.
  return bot.refusedSenders?.map((sender) => (
    <SettingRow
      key={sender.userId}
      label={`${sender.name ?? "有人"}想使用「${bot.name}」`}
      description={`${sender.userId} · ${timeOf(sender.at)} · 允许后，对方可以通过它指挥这台电脑。`}
    >
      <Button icon={<UserX />} isBusy={decline.isBusy} onClick={() => decline.run(sender)}>
        拒绝
      </Button>
      <Button icon={<UserCheck />} isBusy={allow.isBusy} onClick={() => allow.run(sender)}>
        允许
      </Button>
    </SettingRow>
  ));
}
