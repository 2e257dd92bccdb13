/**
 * A session is shown by one window at a time. Before a page opens one, the host asks the other pages whether they show
 * it: their own lists lag behind what a person does in them.
 */
import type { DesktopWindow } from "@riziro/desktop";
import type { WindowNavigationRequest } from "@riziro/shared/messages";
import type { AppWindowRecord, AppWindows } from "./app-windows";
import { coreServing, sessionKey, type WindowCore } from "./window-core";
import type { WindowReplies } from "./window-replies";
import { normalizeWindowSessions } from "./window-tab";
import { watchPages } from "./watch-pages";

/** "blocked": nobody can say now who shows the session, so nothing was opened. */
type SessionPlace = "local" | "other" | "blocked";

interface SessionLocatorPorts {
  appWindows: AppWindows;
  replies: WindowReplies;
  coreOf(window: DesktopWindow): WindowCore;
  /** Keys of the sessions that are on their way between windows, or asked about. */
  sessionsInTransit: Set<string>;
}

/** Brings the window that shows the session to the front, or lets the asking page open it. */
export type LocateSession = (
  asking: DesktopWindow,
  session: unknown,
  intentId: unknown,
  focusOther: unknown,
) => Promise<SessionPlace>;

export function createSessionLocator(ports: SessionLocatorPorts): LocateSession {
  const { appWindows, replies, coreOf, sessionsInTransit } = ports;

  return async (asking, given, intentId, focusOther) => {
    if (!isIntentId(intentId) || typeof focusOther !== "boolean") throw new Error("无效的会话导航请求");
    const session = normalizeWindowSessions([given])[0]!;
    const asker = appWindows.recordOf(asking);
    const coreFor = (window: DesktopWindow) => coreServing(coreOf(window), session);
    const core = coreFor(asking);
    if (!asker || !core) throw new Error("当前窗口 Core 尚未就绪");
    const key = sessionKey(coreOf(asking), session);
    if (sessionsInTransit.has(key)) return "blocked";

    const isSameCore = () => JSON.stringify(coreFor(asking)) === JSON.stringify(core);
    // Who works with another Core cannot show it.
    const others = appWindows.all().filter((record) => record !== asker && coreFor(record.window));
    const watch = watchPages([asker, ...others]);
    const ask = async ({ window }: AppWindowRecord, action: WindowNavigationRequest["action"]) => {
      if (!isSameCore()) throw new Error("会话导航期间 Core 已变化");
      const question = { intentId, action, session, core: coreFor(window) ?? core };
      const reply = await replies.ask(window, "window:session-navigation", question, watch.gone);
      if (typeof reply !== "boolean" || !isSameCore()) throw new Error("无法确认窗口会话状态");
      return reply;
    };

    sessionsInTransit.add(key);
    try {
      const answers = await Promise.all(others.map(async (other) => ((await ask(other, "probe")) ? other : undefined)));
      const [owner, another] = answers.filter((other) => other !== undefined);
      if (another) return "blocked";
      if (!owner) return (await ask(asker, "open-local")) ? "local" : "blocked";
      if (!focusOther) return "other";
      return (await ask(owner, "activate")) && (await appWindows.focus(owner.id)) ? "other" : "blocked";
    } finally {
      sessionsInTransit.delete(key);
      watch.end();
    }
  };
}

function isIntentId(value: unknown): value is string {
  return typeof value === "string" && value.length >= 1 && value.length <= 100;
}
