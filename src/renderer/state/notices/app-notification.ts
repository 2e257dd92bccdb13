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

/** Unless the person wants to hear nothing. */
export function playNotificationSound(store: Store, event: NotificationSoundEvent): void {
  const settings = store.get(appSettingsAtom);
  const { notificationsEnabled, notificationSoundEnabled = true, notificationSounds = {} } = settings;
  if (!notificationsEnabled || !notificationSoundEnabled) return;
  playSound(notificationSounds[event] ?? DEFAULT_NOTIFICATION_SOUNDS[event], settings.customNotificationSounds);
}

/** Tells the person of something that happens while they may look elsewhere. Who looks at the window only hears it. */
export function showAppNotification(store: Store, { title, body, sessionId, sound }: AppNotification): void {
  if (!store.get(appSettingsAtom).notificationsEnabled) return;
  if (sound) playNotificationSound(store, sound);
  if (document.hasFocus()) return;
  desktopAPI
    .showDesktopNotification(title, body, sessionId)
    .catch((error: unknown) => console.error("[通知] 显示桌面通知失败:", error));
}
