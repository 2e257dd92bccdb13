/*
 * Looks up an icon by platform string. A local target takes that string from the desktop API,
 * another kind of target from its own field, and a missing or unlisted value ends at the
 * decorative chip icon.
 */
import type { CoreTarget } from "@riziro/shared";
import { Apple, Bird, Cpu, Grid2x2, type LucideIcon } from "lucide-react";
import { desktopAPI } from "../../lib/desktop-api";
import { systemNames } from "../../lib/platform";

const icons: Readonly<Record<string, LucideIcon>> = {
  darwin: Apple,
  win32: Grid2x2,
  linux: Bird,
};

/** The mark of the system on which it runs. */
export function CoreSystemIcon({ target }: { target: CoreTarget }) {
  const { platform = "" } = target.kind === "local" ? desktopAPI.getPlatformInfo() : target;
  const System = icons[platform];
  if (!System) return <Cpu aria-hidden />;
  return <System role="img" aria-label={systemNames[platform]} data-core-system={platform} />;
}
