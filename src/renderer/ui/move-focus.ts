import type { KeyboardEvent } from "react";

/** A toolbar is one stop for Tab; the arrow keys move within it. In a mere group screen readers would keep them. */
export function moveFocus({ key, currentTarget, target }: KeyboardEvent<HTMLElement>) {
  const step = key === "ArrowRight" ? 1 : key === "ArrowLeft" ? -1 : 0;
  const buttons = [...currentTarget.querySelectorAll("button")];
  const place = buttons.indexOf(target as HTMLButtonElement) + step;
  if (step !== 0) buttons.at(place % buttons.length)?.focus();
}
