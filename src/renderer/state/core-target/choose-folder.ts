import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { currentTarget } from "./core-rules";
import { coreTargetStateAtom, type Store } from "./core-target-atoms";

export const isOnRemoteCoreAtom = atom((get) => currentTarget(get(coreTargetStateAtom))?.kind === "remote");

export interface FolderQuestion {
  title: string;
  /** Where to look first. */
  startIn?: string;
  confirmLabel?: string;
  /** The folder is a new one, or one of this name, in the folder that is chosen. */
  needsName?: boolean;
}

/** A question for a folder on the machine of a Core. */
export interface CoreFolderRequest extends FolderQuestion {
  id: string;
  /** Nothing when the person has cancelled. */
  choose(path: string | undefined): void;
}
export const coreFolderRequestAtom = atom<CoreFolderRequest | null>(null);

/** On the machine on which the window's agents work. For this one `askHere` can be another dialog than the usual. */
export function chooseFolder(
  store: Store,
  question: FolderQuestion,
  askHere: () => Promise<string | null> = () => askUsually(question),
): Promise<string | null> {
  if (!store.get(isOnRemoteCoreAtom)) return askHere();
  return new Promise((resolve) => {
    store.set(coreFolderRequestAtom, {
      ...question,
      id: crypto.randomUUID(),
      choose(path) {
        store.set(coreFolderRequestAtom, null);
        resolve(path ?? null);
      },
    });
  });
}

async function askUsually({ title, startIn }: FolderQuestion): Promise<string | null> {
  const chosen = await desktopAPI.openFolderDialog(startIn === undefined ? undefined : { title, startIn });
  return chosen?.path ?? null;
}
