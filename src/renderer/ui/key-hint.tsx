const macNames: Record<string, string> = { Mod: "⌘", Cmd: "⌘", Ctrl: "⌃", Alt: "⌥", Shift: "⇧", Enter: "↩" };
const otherNames: Record<string, string> = { Mod: "Ctrl", Cmd: "Ctrl" };

/** A shortcut such as "Mod+Shift+P", written as people of this system know it. */
export function KeyHint({ keys }: { keys: string }) {
  const isMac = document.documentElement.dataset.platform === "darwin";
  const names = keys.split("+").map((key) => (isMac ? macNames : otherNames)[key] ?? key);
  return (
    <kbd className="shrink-0 font-sans text-caption text-muted-foreground tabular-nums">
      {names.join(isMac ? "" : "+")}
    </kbd>
  );
}
