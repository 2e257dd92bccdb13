import type { CoreTarget } from "@riziro/shared";
import { Apple, Bird, Cpu, Grid2x2, type LucideIcon } from "lucide-react";
import { desktopAPI } from "../../lib/desktop-api";

const systems: Readonly<Record<string, { label: string; Icon: LucideIcon }>> = {
  darwin: { label: "macOS", Icon: Apple },
  win32: { label: "Windows", Icon: Grid2x2 },
  linux: { label: "Linux", Icon: Bird },
};

/** The mark of the system on which it runs. */
export function CoreSystemIcon({ target }: { target: CoreTarget }) {
  const key = target.kind === "local" ? desktopAPI.getPlatformInfo().platform : target.platform;
  const system = key === undefined ? undefined : systems[key];
  if (!system) return <Cpu aria-hidden />;
  return <system.Icon role="img" aria-label={system.label} data-core-system={key} />;
}
