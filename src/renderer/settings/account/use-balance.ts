import { useAtomValue, useStore } from "jotai";
import { useEffect, useState } from "react";
import { accountAtom } from "../../state/account/account";
import { creditsAtom, refreshAccountCredits, refreshAccountRights } from "../../state/account/credits";

/** What the account has, read anew when a tab opens: a plan may have been paid for since. */
export function useBalance() {
  const store = useStore();
  const credits = useAtomValue(creditsAtom);
  const [isReading, setIsReading] = useState(true);
  const [reads, setReads] = useState(0);
  useEffect(() => {
    const refresh = store.get(accountAtom).hasCredits ? refreshAccountCredits : refreshAccountRights;
    void refresh(store).then(() => setIsReading(false));
  }, [store, reads]);
  function read(): void {
    setIsReading(true);
    setReads((count) => count + 1);
  }
  return { credits, isReading, read };
}
