import { useSetAtom } from "jotai";
import { Settings2 } from "lucide-react";
import { openSettingsAtom, type SettingsTabId } from "../state/settings/settings-dialog";
import { Button } from "../ui/button";

interface SettingsFooterProps {
  tab: SettingsTabId;
  /** Closes the list that it stands under. */
  onLeave(): void;
  children: string;
}

/** Under a list of choices: the way to where they are set up. */
export function SettingsFooter({ tab, onLeave, children }: SettingsFooterProps) {
  const openSettings = useSetAtom(openSettingsAtom);
  return (
    <div className="border-t border-border p-1">
      <Button
        kind="quiet"
        size="small"
        icon={<Settings2 />}
        onClick={() => {
          onLeave();
          openSettings(tab);
        }}
      >
        {children}
      </Button>
    </div>
  );
}
