import { createListeners } from "../listeners";
import type { Appearance } from "../runtime";

interface ReportedAppearance extends Appearance {
  /** A page sees which colours the system prefers. */
  report(isDark: boolean): void;
}

/** Pages know best. Until the first one reports, the system's own answer counts. */
export function createAppearance(systemPrefersDark: Promise<boolean>): ReportedAppearance {
  const changed = createListeners<[isDark: boolean]>();
  let isDark = false;
  let isReported = false;

  function become(now: boolean): void {
    if (now === isDark) return;
    isDark = now;
    changed.call(isDark);
  }

  void systemPrefersDark.then((answer) => {
    if (!isReported) become(answer);
  });
  return {
    get isDark() {
      return isDark;
    },
    onChanged: changed.add,
    report(now) {
      isReported = true;
      become(now);
    },
  };
}
