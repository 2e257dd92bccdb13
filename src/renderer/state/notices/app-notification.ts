import type { NotificationSoundEvent } from "@riziro/shared/settings";
import { desktopAPI } from "../../lib/desktop-api";
import type { Store } from "../core-target/core-target-atoms";
import { appSettingsAtom } from "../settings/app-settings";
import { DEFAULT_NOTIFICATION_SOUNDS, playSound } from "./sounds";

interface AppNotification {
  title: string;
  body: string;
  /** What a click on it opens. */
  sessionId: string;
  sound?: NotificationSoundEvent;
}

/** Tells the person of something that happens while they may look elsewhere. Who looks at the window only hears it. */
export function showAppNotification(store: Store, { title, body, sessionId, sound }: AppNotification): void {
  const settings = store.get(appSettingsAtom);
  const { notificationsEnabled, notificationSoundEnabled = true, notificationSounds = {} } = settings;
  if (!notificationsEnabled) return;
  if (sound && notificationSoundEnabled) {
    playSound(notificationSounds[sound] ?? DEFAULT_NOTIFICATION_SOUNDS[sound], settings.customNotificationSounds);
  }
  if (document.hasFocus()) return;
  desktopAPI
    .showDesktopNotification(title, body, sessionId)
    .catch((error: unknown) => console.error("[通知] 显示桌面通知失败:", error));
}
