import { useCallback, useEffect, useState } from "react";
import { readAccountData } from "../../state/account/requests";

/** Undefined while it is read, null when the service has not answered. */
export function useAccountData(path: string): { data: unknown; reload(): void } {
  const [data, setData] = useState<unknown>(undefined);
  const [reads, setReads] = useState(0);
  useEffect(() => {
    let isGone = false;
    void readAccountData(path).then((answer) => !isGone && setData(answer));
    return () => void (isGone = true);
  }, [path, reads]);
  const reload = useCallback(() => setReads((count) => count + 1), []);
  return { data, reload };
}
