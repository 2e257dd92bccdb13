import { useAtomValue, useStore } from "jotai";
import { useEffect, useState } from "react";
import { creditsAtom, refreshAccountCredits } from "../../state/account/credits";

/** What the account has left, read anew when a tab opens. */
export function useBalance() {
  const store = useStore();
  const credits = useAtomValue(creditsAtom);
  const [isReading, setIsReading] = useState(true);
  const [reads, setReads] = useState(0);
  useEffect(() => {
    void refreshAccountCredits(store).then(() => setIsReading(false));
  }, [store, reads]);
  function read(): void {
    setIsReading(true);
    setReads((count) => count + 1);
  }
  return { credits, isReading, read };
}
