import type { RunsPorts } from "../agents/runs";
import { parseCoreSessionId } from "@riziro/shared/core-target";
import type { Areas, With } from "./areas";

/** Who has the session. Undefined when the person has taken that Core off this desktop. */
export function targetOfSession({ targets }: Areas["core"], sessionId: string): string | undefined {
  const coreId = parseCoreSessionId(sessionId)?.coreId;
  return coreId === undefined ? "local" : targets.targetOf(coreId);
}

/** A Core's own answer, for notices that name the session. Null when it has none or cannot be reached. */
export const askForSession = ({ coreOf }: Areas["core"], sessionId: string) =>
  coreOf(sessionId)
    .ask("agent:get-session-meta", sessionId)
    .catch(() => null);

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
