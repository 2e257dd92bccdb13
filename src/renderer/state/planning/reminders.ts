import type { DuePlanningReminder } from "@riziro/shared/messages";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import type { Store } from "../core-target/core-target-atoms";
import { followOwner } from "../core-target/follow-owner";
import { playNotificationSound } from "../notices/app-notification";
import { isMainWindowAtom } from "../window/window-atoms";

/** Due and not dealt with, the newest first: whoever ignores a few still sees the next one. */
export const planningRemindersAtom = atom<readonly DuePlanningReminder[]>([]);

/** Keeps them as the selected Core has them; returns the end of it. */
export const followPlanningReminders = (store: Store): (() => void) =>
  followOwner(
    store,
    () => follow(store),
    () => store.set(planningRemindersAtom, []),
  );

function follow(store: Store): () => void {
  return followHost<DuePlanningReminder[]>({
    name: "任务/日程",
    load: () => desktopAPI.listActivePlanningReminders(),
    subscribe(_, reload) {
      const releases = [
        desktopAPI.onPlanningRemindersDue((due) => {
          if (due.length === 0) return;
          reload();
          // All windows show them, and one of them sounds.
          if (store.get(isMainWindowAtom)) playNotificationSound(store, "planningReminder");
        }),
        desktopAPI.onPlanningChanged(({ resources }) => {
          if (!resources || resources.includes("reminders")) reload();
        }),
      ];
      return () => releases.forEach((release) => release());
    },
    take: (reminders) => store.set(planningRemindersAtom, reminders.toReversed()),
    failed: (error) => console.error("[任务/日程] 加载常驻提醒失败:", error),
  });
}
