import type { NotificationSoundEvent } from "@riziro/shared/settings";
import { desktopAPI } from "../../lib/desktop-api";
import type { Store } from "../core-target/core-target-atoms";
import { appSettingsAtom } from "../settings/app-settings";
import { playSound } from "./sounds";

interface AppNotification {
  title: string;
  body: string;
  /** What a click on it opens. */
  sessionId: string;
  sound?: NotificationSoundEvent;
}

/** Tells the person of something that happens while they may look elsewhere. Who looks at the window only hears it. */
export function showAppNotification(store: Store, { title, body, sessionId, sound }: AppNotification): void {
  const { notificationsEnabled, notificationSoundEnabled = true, notificationSounds } = store.get(appSettingsAtom);
  if (!notificationsEnabled) return;
  if (sound && notificationSoundEnabled) playSound(sound, notificationSounds?.[sound]);
  if (document.hasFocus()) return;
  desktopAPI
    .showDesktopNotification(title, body, sessionId)
    .catch((error: unknown) => console.error("[通知] 显示桌面通知失败:", error));
}
