/*
 * Opens the settings on the shortcut and renders nothing until their code has arrived.
 */
import { useAtom, useSetAtom } from "jotai";
import { useEffect, useState, type ComponentType } from "react";
import { toast } from "../../lib/toast";
import { useShortcut } from "../../state/keys";
import { openSettingsAtom, settingsOpenAtom } from "../../state/settings/settings-dialog";

/** The settings of a window. Their code is loaded when they are opened for the first time. */
export function Settings() {
  const [isOpen, setIsOpen] = useAtom(settingsOpenAtom);
  const open = useSetAtom(openSettingsAtom);
  const [Dialog, setDialog] = useState<ComponentType | null>(null);

  useEffect(() => {
    // Once loaded, the dialog stays mounted, open or not, so the import is not repeated.
    if (!isOpen || Dialog) return;
    // React calls a function passed to a state setter; the wrapper makes it store the component
    // instead.
    import("./settings-dialog").then(
      ({ SettingsDialog }) => setDialog(() => SettingsDialog),
      (error: unknown) => {
        console.error("[设置] 加载失败:", error);
        toast.error("设置没能打开，请重试");
        // Closing lets the next opening run this effect again.
        setIsOpen(false);
      },
    );
  }, [isOpen, Dialog, setIsOpen]);

  useShortcut("open-settings", () => open());

  return Dialog && <Dialog />;
}
