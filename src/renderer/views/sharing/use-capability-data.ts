import { useStore } from "jotai";
import { useEffect } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";
import { capabilityRevisionAtom } from "../../state";

export interface CapabilityData<Value> {
  /** Null until it has been read. */
  value: Value | null;
  failure: string | null;
  reload(): void;
}

/**
 * Skills, presets or MCP servers as the host has them, read again whenever this page, an agent or another program has
 * changed some. `load` must stay the same function.
 */
export function useCapabilityData<Value>(name: string, load: () => Promise<Value>) {
  const data = useHostData(name, load);
  const store = useStore();
  const { reload } = data;
  useEffect(() => {
    const ends = [store.sub(capabilityRevisionAtom, reload), desktopAPI.onCapabilitiesChanged(reload)];
    return () => ends.forEach((end) => end());
  }, [store, reload]);
  return data;
}
