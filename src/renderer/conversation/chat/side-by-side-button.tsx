/*
 * Switches side-by-side mode on and off; the atom starts as false in each store and nothing here
 * stores it beyond that.
 */
import { atom, useAtom } from "jotai";
import { Columns2 } from "lucide-react";
import { IconButton } from "../../ui/icon-button";

/** Holds for all conversations of the window. */
export const sideBySideAtom = atom(false);

export function SideBySideButton() {
  const [isOn, setIsOn] = useAtom(sideBySideAtom);
  return (
    <IconButton
      label={isOn ? "关闭并排模式" : "并排模式"}
      tooltipSide="bottom"
      aria-pressed={isOn}
      icon={<Columns2 />}
      onClick={() => setIsOn(!isOn)}
    />
  );
}
