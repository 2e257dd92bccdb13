import { useAtomValue } from "jotai";
import { tabDropAtom } from "./tab-drop";

/** Shows on which half of the main surface a held tab would land. */
export function TabDropPreview() {
  const place = useAtomValue(tabDropAtom);
  if (place !== "left" && place !== "right") return null;
  return (
    <div
      className={`pointer-events-none absolute inset-y-2 z-30 w-[calc(50%-12px)] animate-appear rounded-md border border-dashed border-primary bg-primary/10 ${place === "left" ? "left-2" : "right-2"}`}
    />
  );
}
