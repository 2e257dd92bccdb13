import { keyText } from "../lib/key-text";

/** A shortcut such as "Mod+Shift+P" beside the thing that it does. */
export function KeyHint({ keys }: { keys: string }) {
  return <kbd className="shrink-0 font-sans text-caption text-muted-foreground tabular-nums">{keyText(keys)}</kbd>;
}
