/*
 * Recolours the bundled SVG drawing for the chosen icon variant and sets it as a data address on
 * the page's icon link, again whenever the setting yields another icon.
 */
import { appIconOf, APP_ICONS, type AppIcon } from "@riziro/shared/settings";
import { useEffect } from "react";
import drawing from "../icon.svg?raw";
import { useAppSetting } from "./settings/app-settings";

export function addressOfIcon({ ground, letter }: AppIcon): string {
  const [usual] = APP_ICONS;
  const colours = new Map<string, string>([
    [usual.ground, ground],
    [usual.letter, letter],
  ]);
  // One pass over the drawing, so a colour just put in is not replaced again. Colours other than
  // the usual two stay.
  const coloured = drawing.replace(/#[0-9a-f]{6}/g, (colour) => colours.get(colour) ?? colour);
  return `data:image/svg+xml,${encodeURIComponent(coloured)}`;
}

/** Shows nothing. The desktop takes a window's icon from its page. */
export function WindowIcon() {
  const icon = appIconOf(useAppSetting("appIconVariant"));
  useEffect(() => {
    const link = document.querySelector<HTMLLinkElement>("link[rel=icon]");
    if (link) link.href = addressOfIcon(icon);
  }, [icon]);
  return null;
}
