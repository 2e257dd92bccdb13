import type { AccountStatus } from "@riziro/shared/messages";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import { onCatalogChanged } from "../catalog-changes";
import type { Store } from "../core-target/core-target-atoms";

interface ShownAccount extends AccountStatus {
  /** Its models are paid for with credits. */
  hasCredits: boolean;
}

/** The team account. Nothing of it is shown while there is no service for it. */
export const accountAtom = atom<ShownAccount>({ isAvailable: false, isLoggedIn: false, hasCredits: false });

export async function readAccount(): Promise<ShownAccount> {
  const [status, hasCredits] = await Promise.all([desktopAPI.auth.getAuthStatus(), desktopAPI.getCommercialMode()]);
  return { ...status, hasCredits: status.isLoggedIn && hasCredits };
}

export function followAccount(store: Store): () => void {
  return followHost({
    name: "团队账号",
    load: readAccount,
    subscribe: (_, reload) => onCatalogChanged("account", reload),
    take: (account) => store.set(accountAtom, account),
  });
}
