import type { RemoteBinding, RemoteServiceStatus } from "@riziro/shared/messages";
import { atom } from "jotai";

/** As the settings have read them last; null before that. */
export const phoneServiceAtom = atom<RemoteServiceStatus | null>(null);
export const pairedPhonesAtom = atom<readonly RemoteBinding[] | null>(null);
