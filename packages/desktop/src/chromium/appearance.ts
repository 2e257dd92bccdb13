import { createListeners } from "../listeners";
import { registry, runProcess } from "../processes";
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

const questions: Partial<Record<NodeJS.Platform, { command: string; args: string[]; dark: RegExp }>> = {
  linux: {
    command: "gdbus",
    args: [
      "call",
      "--session",
      "--timeout=1",
      "--dest=org.freedesktop.portal.Desktop",
      "--object-path=/org/freedesktop/portal/desktop",
      "--method=org.freedesktop.portal.Settings.Read",
      "org.freedesktop.appearance",
      "color-scheme",
    ],
    dark: /uint32 1\b/,
  },
  darwin: { command: "defaults", args: ["read", "-g", "AppleInterfaceStyle"], dark: /Dark/ },
};

const coloursOfWindows = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Themes\Personalize`;

/** Asks the system before any page can: light when it does not say. Pages correct it as soon as they load. */
export async function systemPrefersDark(): Promise<boolean> {
  const question = questions[process.platform];
  try {
    if (process.platform === "win32") return registry.read(coloursOfWindows, "AppsUseLightTheme") === 0;
    // Without a session bus the question would start one, which outlives us.
    if (!question || (process.platform === "linux" && !process.env["DBUS_SESSION_BUS_ADDRESS"])) return false;
    const { stdout } = await runProcess(question.command, question.args, { timeoutMs: 1_000 });
    return question.dark.test(stdout);
  } catch {
    return false;
  }
}
