import { atom, useStore } from "jotai";
import { useEffect, useEffectEvent, useState } from "react";
import { aloud } from "../../lib/aloud";
import { useOnLeaving } from "../../lib/use-on-leaving";
import { leaveEditsAtom } from "../main-view/unsaved-edits";
import { ownerAtom, type Store } from "./core-target-atoms";

/** Answers whether nothing is left to save. */
type LastSave = () => Promise<boolean>;

const lastSaves = new Set<LastSave>();

/** Whoever does not answer for so long is not waited for: they may be left for that. */
const LONGEST_SAVE_MS = 5000;

/**
 * For what saves itself with whoever serves the window: it also does when its view or the window goes, and before the
 * window turns to another Core. That one never gets it.
 */
export function useLastSave(save: LastSave): void {
  const store = useStore();
  const [owner] = useState(() => store.get(ownerAtom));
  const saveLast = useEffectEvent(async () => store.get(ownerAtom) !== owner || save());
  useOnLeaving(() => void (store.get(ownerAtom) === owner && save()));
  useEffect(() => {
    const last = () => saveLast();
    lastSaves.add(last);
    return () => void lastSaves.delete(last);
  }, []);
}

async function saveAll(): Promise<boolean> {
  // Some fields save when they are left.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  const saves = Promise.all([...lastSaves].map((save) => save().catch(() => false)));
  const late = new Promise<boolean>((resolve) => setTimeout(() => resolve(false), LONGEST_SAVE_MS));
  return Promise.race([saves.then((all) => all.every(Boolean)), late]);
}

/** The window is turning to another Core: what would be typed into its page now has nowhere to go. */
export const isTurningAtom = atom(false);

/** What the person wanted when something could not be saved. */
export const heldTurnAtom = atom<{ goOn(): void } | null>(null);

/**
 * Whatever turns this window to another Core does so here, after all that was typed has been saved or given up.
 * `select` says itself when it fails.
 */
export function leaveTarget(store: Store, select: () => Promise<unknown>): void {
  async function turn(mayLose: boolean): Promise<void> {
    store.set(isTurningAtom, true);
    try {
      if (mayLose || (await saveAll())) await select();
      else store.set(heldTurnAtom, { goOn: () => void turn(true) });
    } finally {
      store.set(isTurningAtom, false);
    }
  }
  store.set(leaveEditsAtom, () => void turn(false));
}

/** For a control that turns the window to another Core. */
export function useTurn<Arguments extends unknown[]>(
  failure: string,
  select: (...args: Arguments) => Promise<unknown>,
): { run: (...args: Arguments) => void; isBusy: boolean } {
  const store = useStore();
  const [isBusy, setIsBusy] = useState(false);
  async function turn(args: Arguments): Promise<void> {
    setIsBusy(true);
    await aloud(failure, select(...args));
    setIsBusy(false);
  }
  return { isBusy, run: (...args) => leaveTarget(store, () => turn(args)) };
}
