import type { Automation } from "@riziro/shared/messages";
import { atom } from "jotai";
import { desktopAPI } from "../lib/desktop-api";
import { failureText } from "../lib/failure-text";
import { followHost } from "../lib/follow-host";
import { toast } from "../lib/toast";
import type { Store } from "./core-target/core-target-atoms";
import { followOwner } from "./core-target/follow-owner";
import { activeMainViewAtom } from "./main-view/main-view";

/** In the order in which they were made; null until they have been read. */
export const automationsAtom = atom<readonly Automation[] | null>(null);

/** Keeps them as whoever runs them has them; returns the end of it. */
export const followAutomations = (store: Store): (() => void) =>
  followOwner(
    store,
    () => follow(store),
    () => store.set(automationsAtom, null),
  );

function follow(store: Store): () => void {
  return followHost<Automation[]>({
    name: "定时任务",
    load: () => desktopAPI.listAutomations(),
    subscribe: (_, reload) => desktopAPI.onAutomationChanged(reload),
    take: (automations) => store.set(automationsAtom, automations),
    failed(error) {
      console.error("[定时任务] 列表加载失败:", error);
      toast.error("定时任务加载失败", { id: "automations", description: failureText(error) });
    },
  });
}

/** What is edited: a stored automation by its id, or a new one. */
export const automationEditorAtom = atom<{ id: string } | { newName: string } | null>(null);

/** For who speaks of an automation elsewhere, a message that it has sent for example. */
export const showAutomationAtom = atom(null, (_, set, id: string) => {
  set(automationEditorAtom, { id });
  set(activeMainViewAtom, "planning-automations");
});
