import { useStore } from "jotai";
import { SquareTerminal } from "lucide-react";
import { toggleTerminal } from "../../state";
import { shortcutOf } from "../../state/keys";
import { IconButton } from "../../ui/icon-button";

/** Leads to the terminal of the session that is shown. */
export function TerminalButton() {
  const store = useStore();
  const { name, text } = shortcutOf("toggle-terminal");
  return (
    <IconButton
      label={name}
      tooltip={text ? `${name} (${text})` : name}
      tooltipSide="bottom"
      icon={<SquareTerminal />}
      onClick={() => toggleTerminal(store)}
    />
  );
}
