import type { CoreTargetSnapshot } from "@riziro/shared";
import type { WindowCoreRef } from "@riziro/shared/messages";
import { atom, type createStore } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost, readWhatIsMissing } from "../../lib/follow-host";
import { coreKey, currentTarget, isCoreReady, isSameCore, unknownCoreTarget } from "./core-rules";

export type Store = ReturnType<typeof createStore>;

/** What serves conversations and sessions, this desktop or a Core, as the host last said. */
export const coreTargetStateAtom = atom<CoreTargetSnapshot>(unknownCoreTarget);

/** Whose the conversations, sessions and plans in this window are. */
export const ownerAtom = atom((get) => coreKey(get(coreTargetStateAtom)));

/** Another one for each connection to whoever serves the window, null while they are away. */
export const connectionAtom = atom((get) => {
  const state = get(coreTargetStateAtom);
  return isCoreReady(state) ? state.generation : null;
});

/** False for the moment in which a Core on this machine that was killed is started again. */
export const isLocalThereAtom = atom((get) => {
  const target = currentTarget(get(coreTargetStateAtom));
  return target?.kind !== "local" || target.status === "connected";
});

/** The Core on another machine with which this window works. One on this machine has this desktop's own data. */
export const coreNameAtom = atom((get) => {
  const target = currentTarget(get(coreTargetStateAtom));
  return target?.kind === "remote" ? target.name : undefined;
});

/** The name of the window's Core, while that cannot be asked. */
export const missingCoreAtom = atom((get) => (get(connectionAtom) === null ? get(coreNameAtom) : undefined));

/** An older Core lets people change the Skills that it has brought along; this desktop does not. */
export const changesMasterSkillsAtom = atom((get) => {
  const target = currentTarget(get(coreTargetStateAtom));
  return target?.kind === "remote" && target.capabilities?.includes("resource:saveMasterSkill") === true;
});

export function followCoreTarget(store: Store): () => void {
  return followHost<CoreTargetSnapshot>({
    name: "内核目标",
    load: desktopAPI.listCoreTargets,
    subscribe: desktopAPI.onCoreTargetChanged,
    take(state) {
      const before = store.get(coreTargetStateAtom);
      store.set(coreTargetStateAtom, state);
      if (isCoreReady(state) && !isSameCore(before, state)) {
        readWhatIsMissing({ hasSameSessions: coreKey(before) === coreKey(state) });
      }
    },
  });
}

/** Taken before a wait, it tells afterwards whether the same Core still serves the window. */
export function markCore(store: Store): () => boolean {
  const marked = store.get(coreTargetStateAtom);
  return () => isSameCore(marked, store.get(coreTargetStateAtom));
}

/** Whether the host speaks of the Core that this window works with, and that Core can be asked. */
export function isCurrentCoreScope(store: Store, scope: WindowCoreRef): boolean {
  const state = store.get(coreTargetStateAtom);
  return (
    isCoreReady(state) &&
    state.currentId === scope.targetId &&
    (scope.generation === undefined || state.generation === scope.generation) &&
    (scope.coreId === undefined || currentTarget(state)?.coreId === scope.coreId)
  );
}
