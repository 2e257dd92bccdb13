/*
 * Binds the messages of pages to the objects that answer them. Requests go through handle and give
 * a result back, while the two notices carry none. The window comes from the message itself rather
 * than from an argument of the page, so a page speaks for its own window. Hardly any state is
 * touched here: bootstrap may change the window's record, and the rest is delegated.
 */
import type { DesktopRuntime } from "@riziro/desktop";
import { recordEvent } from "../log/events";
import type { AppWindows } from "./app-windows";
import type { LocateSession } from "./session-locator";
import type { SessionMover } from "./session-mover";
import { withoutDrafts, type SessionWindows } from "./session-windows";
import type { WindowReplies } from "./window-replies";

interface WindowHandlerPorts {
  desktop: DesktopRuntime;
  dataDir: string;
  appWindows: AppWindows;
  sessionWindows: SessionWindows;
  replies: WindowReplies;
  locateSession: LocateSession;
  sessionMover: SessionMover;
  /** A page shows itself and can be used. */
  pageReady(): void;
}

/** What a page asks of its own window and of the windows beside it. */
export function registerWindowHandlers(ports: WindowHandlerPorts): void {
  const { desktop, appWindows, sessionWindows, replies, locateSession, sessionMover } = ports;
  const { messages } = desktop;

  messages.handle("window:close", ({ window }) => window.close());

  // Needs a record in appWindows, so a window opened but not registered there gets the error
  // instead of a bootstrap.
  messages.handle("window:get-bootstrap", ({ window }) => {
    const record = appWindows.recordOf(window);
    if (!record) throw new Error("仅 Riziro 主应用窗口可以读取窗口引导信息");
    // Taken out before the record is replaced, so this reply still carries the drafts and the next
    // one does not. A record with a handoffId keeps its tab unchanged.
    const { initialTab } = record;
    // The drafts go to the page once; a reload must not bring them back beside what was written since.
    if (initialTab && !record.handoffId) record.initialTab = withoutDrafts(initialTab);
    // Recoverable handoffs go to the primary window alone; other windows get an empty list.
    return {
      windowId: record.id,
      openWindows: appWindows.summaries(),
      kind: "main",
      isPrimary: record.isPrimary,
      dataDir: ports.dataDir,
      initialTab,
      ...(record.handoffId !== undefined && { handoffId: record.handoffId }),
      recoverableHandoffs: record.isPrimary ? sessionWindows.recoverable() : [],
    };
  });
  messages.handle("window:report-sessions", ({ window }, sessions) => appWindows.reportSessions(window, sessions));
  messages.handle("window:open-tab-in-new-window", ({ window }, tab) => sessionWindows.open(window, tab));
  messages.handle("window:report-phase", ({ window }, phase) => sessionWindows.reportPhase(window, phase));
  messages.handle("window:confirm-bootstrap", ({ window }, handoffId) => sessionWindows.confirm(window, handoffId));
  messages.handle("window:ack-tab-handoff", ({ window }, handoffId) => sessionWindows.acknowledge(window, handoffId));

  messages.handle("window:focus-session", ({ window }, session, intentId, focusOther) =>
    locateSession(window, session, intentId, focusOther),
  );
  messages.handle("window:move-session-here", ({ window }, session) => sessionMover.moveHere(window, session));
  messages.handle("window:return-to-main", ({ window }, tab) => sessionMover.returnToMain(window, tab));
  messages.onNotice("window:move-reply", ({ window }, handoffId, reply) => replies.receive(window, handoffId, reply));

  // The id is undefined for a window without a record, yet pageReady is still called.
  // performance.now counts from the start of the process, so 1234.6 is recorded as 1235.
  messages.onNotice("settings:renderer-ready", ({ window }) => {
    recordEvent("window.page-ready", {
      windowId: appWindows.recordOf(window)?.id,
      sinceStartMs: Math.round(performance.now()),
    });
    ports.pageReady();
  });
  messages.handle("shell:open-external", (_, address) => desktop.system.openExternal(address));
}
