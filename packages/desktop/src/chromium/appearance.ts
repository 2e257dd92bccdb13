import { createListeners } from "../listeners";
import type { Appearance } from "../runtime";

export interface ReportedAppearance extends Appearance {
  /** A page has seen which colours the system prefers. */
  report(isDark: boolean): void;
}

export function createAppearance(): ReportedAppearance {
  const changed = createListeners<[isDark: boolean]>();
  let isDark = false;
  return {
    get isDark() {
      return isDark;
    },
    onChanged: changed.add,
    report(now) {
      if (now === isDark) return;
      isDark = now;
      changed.call(isDark);
    },
  };
}
