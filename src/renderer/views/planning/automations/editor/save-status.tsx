/*
 * Shows how saving an automation stands, as an icon and a short text in a live status region that
 * screen readers announce.
 */
import { Check, CircleAlert } from "lucide-react";
import { Spinner } from "../../../../ui/spinner";

export type SaveState = "idle" | "dirty" | "saving" | "saved" | "error";

const texts = { dirty: "未保存", saving: "保存中…", saved: "已保存 · 刚刚", error: "保存失败" };

export function AutomationSaveStatus({ state, wasSaved }: { state: SaveState; wasSaved: boolean }) {
  // An idle form says something only if it was saved before, so a new automation shows neither
  // text nor icon. That is also why texts has no entry for idle.
  const text = state === "idle" ? (wasSaved ? "已保存" : "") : texts[state];
  return (
    <span
      role="status"
      className={`flex items-center gap-1.5 text-caption *:size-3.5 ${state === "error" ? "text-danger" : "text-muted-foreground"}`}
    >
      {state === "dirty" && <span aria-hidden className="size-1.5! rounded-full bg-warning" />}
      {state === "saving" && <Spinner />}
      {(state === "saved" || (state === "idle" && wasSaved)) && <Check aria-hidden />}
      {state === "error" && <CircleAlert aria-hidden />}
      {text && <span className="size-auto!">{text}</span>}
    </span>
  );
}
