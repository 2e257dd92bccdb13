import type { RunsPorts } from "../agents/runs";
import type { With } from "./areas";

/** The windows that work with one target, this desktop or a Core, for those who tell of its sessions. */
export function windowsOfTarget(targetId: string, { core, shell }: With<"shell">): RunsPorts["windows"] {
  const { targets } = core;
  const all = () => targets.windowsOf(targetId);
  const has: RunsPorts["windows"]["has"] = (window) => all().includes(window);
  return {
    has,
    sendToAll: (name, ...payload) => all().forEach((window) => window.send(name, ...payload)),
    sendToOthers: (except, name, ...payload) =>
      all().forEach((window) => window === except || window.send(name, ...payload)),
    primary: () =>
      [shell.appWindows.primary(), ...shell.appWindows.all()].find((each) => each && has(each.window))?.window,
    showing: (sessionId) =>
      shell.appWindows
        .showing({ type: "agent", sessionId })
        .map(({ window }) => window)
        .filter(has),
  };
}
