/*
 * Draws an icon button that hands its click to `toggleTerminal`, and whose tooltip gives the
 * reason whenever `noTerminalReasonAtom` holds one.
 */
import { useAtomValue, useStore } from "jotai";
import { SquareTerminal } from "lucide-react";
import { noTerminalReasonAtom, toggleTerminal } from "../../state";
import { shortcutOf } from "../../state/keys";
import { IconButton } from "../../ui/icon-button";

/** Leads to the terminal of the session that is shown. */
export function TerminalButton() {
  const store = useStore();
  // `text` may be empty; the tooltip then shows the name alone, without brackets.
  const { name, text } = shortcutOf("toggle-terminal");
  const reason = useAtomValue(noTerminalReasonAtom);
  return (
    <IconButton
      label={name}
      aria-disabled={reason !== undefined || undefined}
      tooltip={reason ?? (text ? `${name} (${text})` : name)}
      tooltipSide="bottom"
      icon={<SquareTerminal />}
      onClick={() => toggleTerminal(store)}
    />
  );
}
