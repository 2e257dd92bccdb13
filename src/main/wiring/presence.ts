/*
 * Keeps the app at hand outside its windows, through the tray, global shortcuts, the quick task
 * and notices, and asks before it ends. Runs drive much of this: their beginnings and ends renew
 * the tray, and their requests and ends become notices unless a page already tells of them. The
 * tray follows work on this desktop, while notices also follow Cores elsewhere. Startup tasks
 * create the visible parts after the app has started, and quit services take them down.
 */
import { UnavailableError, WindowClosedError, type DesktopWindow, type Tray } from "@riziro/desktop";
import { globalShortcutIds, isGlobalShortcutWanted } from "@riziro/shared/global-shortcuts";
import type { RunCompletion } from "@riziro/shared/messages";
import { noticeOfRequest, type PersonRequest } from "@riziro/shared/permissions";
import { noticeOfEnd } from "@riziro/shared/sessions";
import { createGlobalShortcuts } from "../application/shell/presence/global-shortcuts";
import { maintainLauncher } from "../application/shell/presence/launcher";
import { createQuickTask } from "../application/shell/presence/quick-task";
import { createStayingAwake } from "../application/shell/presence/stay-awake";
import { askToQuit } from "../application/shell/windows/ask-to-stop";
import { buildTrayMenu, groupTraySessions, type TrayActions } from "../application/shell/presence/tray-menu";
import { withCoresElsewhere } from "../outside/core/without-window/elsewhere";
import type { SharedWork } from "../outside/core/without-window/shared-work";
import type { Dictation } from "../application/dictation";
import type { Goals } from "../plans/goals";
import type { Planning } from "../plans/planning";
import type { Areas } from "./areas";
import { askForSession, targetOfSession } from "./windows-of-target";

const TRAY_DELAY_MS = 500;

interface PresenceNeeds {
  dictation: Dictation;
  planning: Planning;
  goals: Pick<Goals, "get">;
  shared: SharedWork;
}

/** How Riziro is there while people work in other programs: launcher, tray, keys and the quick task. */
export function wirePresence(areas: Areas, { dictation, planning, goals, shared }: PresenceNeeds): void {
  const { desktop, core, settings, isPackaged, startup, quit, quitPasses, shell, sessions } = areas;
  const { presence, application, messages } = desktop;

  const { showMainWindow } = shell;
  // Wraps an action so that it first brings up the main window. If there is no window to show, the
  // action is skipped.
  const tellMainWindow = (tell: (window: DesktopWindow) => void) => () =>
    inBackground(showMainWindow().then((window) => window && tell(window)));

  // Collects what would be interrupted and lets the person decide. Running work is listed whatever
  // has been dismissed. Dismissing the general reminder silences standby and reminders, while the
  // narrower one silences only the reminders.
  async function mayEnd(end: "quit" | "last-window", window?: DesktopWindow): Promise<boolean> {
    const { quitReminderDismissed: knowsAll, quitWithRemindersDismissed: knowsOfReminders } = settings.get();
    const standby = knowsAll ? [] : areas.listStandby();
    const reminders = knowsAll || knowsOfReminders ? [] : planning.coming();
    const dismiss = (what: "quitReminderDismissed" | "quitWithRemindersDismissed") =>
      void settings.update({ [what]: true });
    return askToQuit(desktop, end, { work: await areas.listWork(), standby, reminders, dismiss }, window);
  }
  let asking: Promise<void> | undefined;
  async function quitAfterAsking(): Promise<void> {
    // Where dialogs are unavailable the question could not be answered, so the app quits without
    // asking.
    const canAsk = !desktop.whyUnavailable("file-dialogs");
    if (!canAsk || (await mayEnd("quit"))) application.quit();
  }
  const actions: TrayActions = {
    showMainWindow: tellMainWindow(() => {}),
    openAgentSession: (sessionId, title) =>
      tellMainWindow((window) => shell.openSession(window, { sessionId, title }))(),
    createChatSession: tellMainWindow((window) => window.send("tray:create-session", { mode: "chat" })),
    createAgentSession: tellMainWindow((window) => window.send("tray:create-session", { mode: "agent" })),
    // A second quit while the question is open joins the first instead of asking twice. The
    // promise is cleared when it settles, so a person who declined can be asked again later.
    quit: () => inBackground((asking ??= quitAfterAsking().finally(() => (asking = undefined)))),
  };
  // Once quitting has begun, further commands are ignored, as they could bring a window back or
  // ask again.
  application.onCommand((command) => {
    if (quitPasses.hasBegun) return;
    if (command === "quit") actions.quit();
    else actions.showMainWindow();
  });
  const quickTask = createQuickTask({ desktop, showMainWindow });
  const shortcuts = createGlobalShortcuts({
    presence,
    settings: settings.get,
    platform: process.platform,
    run: {
      "quick-task": () => inBackground(quickTask.toggle()),
      "show-main-window": actions.showMainWindow,
      "voice-dictation": () => inBackground(dictation.toggle()),
    },
  });
  messages.handle("quick-task:reregister-global-shortcuts", shortcuts.registerAll);
  messages.handle("quick-task:why-no-global-shortcuts", () => desktop.whyUnavailable("global-shortcuts") ?? null);

  // Stays undefined until the tray is shown, and for good if that fails, so each use has to allow
  // for its absence.
  let tray: Tray | undefined;
  /** A turn that ends still counts as running for a moment. */
  const renewTraySoon = () => void setTimeout(() => tray?.renew(), TRAY_DELAY_MS).unref();
  /** The keys of shortcuts may also come with a backup. */
  const whichAreWanted = () => {
    const { shortcutAccelerators: own = {} } = settings.get();
    // One comparable string for all shortcuts. An unwanted one gives false, a wanted one its own
    // keys in an array, and a wanted one without own keys gives [null], so switching on and
    // changing keys both show as differences.
    return JSON.stringify(globalShortcutIds.map((id) => isGlobalShortcutWanted(id, settings.get()) && [own[id]]));
  };
  const prepareQuickTask = () =>
    isGlobalShortcutWanted("quick-task", settings.get()) ? quickTask.prepare() : quickTask.close();
  let wanted = whichAreWanted();
  // Settings change for many reasons, so shortcuts are registered again only when the string
  // differs. The new value is stored before the work begins, so that a later change is compared
  // with the latest state.
  settings.onChange(() => {
    if (whichAreWanted() === wanted) return;
    wanted = whichAreWanted();
    inBackground(prepareQuickTask());
    inBackground(shortcuts.registerAll());
  });
  presence.onPower((event) => {
    if (event === "resumed") console.info("[系统] 从休眠恢复，重建连接...");
    // Dictation must not go on listening behind a locked screen.
    if (event === "locked") {
      console.info("[系统] 屏幕已锁定");
      dictation.pause("屏幕已锁定，听写已停止");
    }
  });

  // Resting work is asked as well as running turns, since a session may be due to go on later.
  const stayingAwake = createStayingAwake({
    presence,
    isRunning: shared.runs.isRunning,
    async goesOnAt(sessionId) {
      const times = await Promise.all(areas.restingWork.map(async (goesOnAt) => goesOnAt(sessionId)));
      // The first source with a time wins, in the order of the list, even if another names an
      // earlier time.
      return times.find((time) => time !== undefined);
    },
  });
  shared.runs.follow(stayingAwake.hear);
  /** Undefined when a page tells of the session, and when it is somebody else's affair. */
  async function untoldSession(sessionId: string) {
    const targetId = targetOfSession(core, sessionId);
    // A page of its own already tells the person about that target.
    if (targetId === undefined || shell.hasOwnPage(targetId)) return undefined;
    const isHere = targetId === "local";
    const session = isHere ? sessions.getSession(sessionId) : await askForSession(core, sessionId);
    // What was asked at another device is told there. Whoever was handed work asks for those who have handed it on.
    const askedIn = [sessionId, session?.sourceSessionId, session?.parentSessionId, session?.rootSessionId];
    // Example: a child session on another Core is told here if its parent was asked here, even
    // though the child itself was not.
    if (!isHere && !askedIn.some((id) => id && core.elsewhere.isAskedHere(id))) return undefined;
    const title = session?.title ?? "";
    const open = (window: DesktopWindow) =>
      shell.openSession(window, { sessionId, title, ...(!isHere && { targetId }) });
    return { session, title, isHere, open };
  }
  // An empty title is passed as undefined, so that the notice can do without one.
  async function tellOfRequest(sessionId: string, request: PersonRequest): Promise<void> {
    const untold = await untoldSession(sessionId);
    if (!untold) return;
    await shell.tellPerson({ ...noticeOfRequest(request, untold.title || undefined), open: untold.open });
  }
  const goalOf = core.either(goals.get, (id) => core.localCore.ask("agent:goal-get", id));
  // Gathers the goal and the child sessions from the side that owns the session, as the wording of
  // the notice depends on them. Nothing is told if the session cannot be found or if no notice
  // results.
  async function tellOfEnd(end: RunCompletion): Promise<void> {
    const { sessionId } = end;
    const untold = await untoldSession(sessionId);
    if (!untold?.session) return;
    const { session, isHere, open } = untold;
    const owner = core.coreOf(sessionId);
    const goal = isHere ? await goalOf(sessionId) : await owner.ask("agent:goal-get", sessionId);
    const all = isHere ? sessions.listSessions(true) : await owner.ask("agent:list-sessions", true);
    // The source counts before the parent, so a session that has both is a child of its source
    // only.
    const children = all.filter((each) => (each.sourceSessionId ?? each.parentSessionId) === sessionId);
    const notice = noticeOfEnd({ end, session, goal, children });
    if (notice) await shell.tellPerson({ title: notice.title, body: notice.body, open });
  }
  const sharedEverywhere = withCoresElsewhere(shared, core.elsewhere);
  // Whoever works on a Core for somebody here may ask something: so long this desktop stays connected.
  sharedEverywhere.accompany({
    name: "通知",
    // The pattern must match the whole word. A run begun by "user" is followed to its end, while
    // one with another initiator, or none, gets no companion and so no notice of its end.
    begin: ({ request: { initiator = "" } }) =>
      /^(user|goal|delegation)$/.test(initiator) ? { end: (end) => inBackground(tellOfEnd(end)) } : undefined,
  });
  // Other approval events are passed over; only a newly asked request becomes a notice.
  sharedEverywhere.approvals.follow(
    (sessionId, event) => event.type === "asked" && inBackground(tellOfRequest(sessionId, event.request)),
  );
  // Unsaved work is asked about only after the person has agreed to end, and either refusal keeps
  // the window open.
  shell.lastWindow.asks(async (window) => (await mayEnd("last-window", window)) && areas.unsavedWork.mayClose(window));
  shared.accompany({
    name: "托盘",
    // The tray is renewed after both the beginning and the end of a run, each time with the same
    // delay.
    begin() {
      renewTraySoon();
      return { end: renewTraySoon };
    },
  });

  async function showTray(): Promise<void> {
    try {
      tray = await presence.showTray({
        title: "Riziro",
        // A function, so the menu is built from the sessions and runs of that moment and not of
        // startup.
        menu: () =>
          buildTrayMenu(
            groupTraySessions(sessions.listSessions(true), sessions.listWorkspaces(), shared.runs.isRunning),
            actions,
          ),
        onActivate: actions.showMainWindow,
      });
      console.info("System tray created");
    } catch (error) {
      // A system without a tray is an expected case and is only noted; other failures are logged
      // as errors. Neither stops the startup.
      if (error instanceof UnavailableError) console.info(`[托盘] ${error.message}`);
      else console.error("Failed to create system tray:", error);
    }
  }
  // A configuration folder set through the environment counts as an own root, which the launcher's
  // upkeep is told of.
  const launcher = { system: desktop.system, isPackaged, hasOwnRoot: Boolean(process.env.RIZIRO_CONFIG_DIR) };
  startup.push(
    { label: "createTray", kind: "after-start", afterMs: 500, run: showTray },
    { label: "registerGlobalShortcuts", kind: "after-start", afterMs: 500, run: shortcuts.registerAll },
    { label: "createQuickTaskWindow", kind: "after-start", afterMs: 1000, run: prepareQuickTask },
    { label: "maintainLauncher", kind: "after-start", afterMs: 1000, run: () => maintainLauncher(launcher) },
  );
  // Does nothing if the tray was never shown.
  quit.services.push({ label: "tray", run: () => tray?.hide() });
  quit.services.push({ label: "stayingAwake", run: stayingAwake.end });
}

/**
 * For work that nobody waits for: a failure is logged here instead of becoming an unhandled
 * rejection. A window closed in the meantime is part of normal use and passes silently.
 */
function inBackground(work: Promise<unknown>): void {
  work.catch((error: unknown) => {
    if (!(error instanceof WindowClosedError)) console.error("[桌面] 操作失败:", error);
  });
}
