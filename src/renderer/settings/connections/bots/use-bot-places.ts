import type { BotPlaces } from "@riziro/shared/messages";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";

const NONE: BotPlaces = { workspaces: [], sessions: [] };

/** The window may show what lies on another machine. Bots work on this one. */
export function useBotPlaces() {
  const { value, ...reading } = useHostData("机器人工作区", desktopAPI.listBotPlaces);
  return { ...(value ?? NONE), isRead: value !== null, ...reading };
}
