/*
 * Draws the picture of a plugin page, with a puzzle mark while it loads or when there is none to
 * show. Reads are kept as promises at module level, because `use` needs the same promise on each
 * render; a new one every time would suspend again and again.
 */
import type { InstalledPlugin } from "@riziro/shared/messages";
import type { PluginPageContribution } from "@riziro/shared/plugins";
import { Puzzle } from "lucide-react";
import { Suspense, use, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";

interface PluginPageIconProps {
  plugin: InstalledPlugin;
  page: PluginPageContribution;
  className?: string;
}

/** Each page's picture is read once, and once more when the plugin is another version. */
const addresses = new Map<string, Promise<string | null>>();

/** The page's own picture, or the mark of all plugins. */
export function PluginPageIcon(props: PluginPageIconProps) {
  const mark = <Puzzle aria-hidden className={props.className} />;
  if (!props.page.icon) return mark;
  return (
    <Suspense fallback={mark}>
      <Picture {...props} />
    </Suspense>
  );
}

function Picture({ plugin: { manifest, updatedAt }, page, className }: PluginPageIconProps) {
  const address = use(addressOf(manifest.id, page.id, updatedAt));
  // Holds the address that failed, not a flag, so a different address gets its own try.
  const [broken, setBroken] = useState<string | null>(null);
  if (address === null || address === broken) return <Puzzle aria-hidden className={className} />;
  return <img src={address} alt="" className={className} onError={() => setBroken(address)} />;
}

/**
 * A failed read becomes null and stays in the map under its key, so it is not repeated until
 * `updatedAt` changes.
 */
function addressOf(pluginId: string, pageId: string, updatedAt: number): Promise<string | null> {
  const key = `${pluginId}:${pageId}:${updatedAt}`;
  const known = addresses.get(key);
  if (known) return known;
  const read = desktopAPI.getPluginPageIcon(pluginId, pageId).then(
    (icon) => icon && `data:${icon.mime};base64,${icon.dataBase64}`,
    () => null,
  );
  addresses.set(key, read);
  return read;
}
