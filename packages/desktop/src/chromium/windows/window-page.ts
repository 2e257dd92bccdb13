import type { ConsoleLine } from "../../runtime";
import { browserKeysScript } from "./browser-keys";
import { consoleLineOf, letGoOfLogged } from "./console-line";
import { createCrashLimit } from "../browser/crash-limit";
import type { DevToolsEvent } from "../../devtools";
import { answerFileChooser, type AskedFiles } from "../file-chooser";
import { keepFramedContent } from "./framed-content";
import { createLeaveReasons, type LeaveReason } from "./leave-reason";
import { startAddress } from "../page-server";
import type { PageTarget } from "../browser/page-arrivals";
import { watchBinding, watchScript, watchWorld, type WatchMessage } from "./page-watch";
import { watchForSilence } from "./silent-page";
import { zoomScript } from "./zoom";

/** The page of a window, for as long as one browser lives. */
export interface WindowPage {
  readonly target: PageTarget;
  /** Lets the page begin, which has waited since it appeared. */
  begin(): void;
  bringToFront(): Promise<void>;
  /** Loads the page again without asking. */
  reload(): Promise<void>;
  /** Closes the window without asking. */
  close(): Promise<void>;
  receive(event: DevToolsEvent): void;
  end(): void;
}

export interface WindowPageOptions {
  address: string;
  /** Runs before every document of the page. */
  admissionScript: string;
  onLoaded(): void;
  /** The page tells what it sees of its window. */
  onMessage(message: WatchMessage): void;
  onConsole(line: ConsoleLine): void;
  onCrashed(reason: string): void;
  /** The user or the page itself wants the page to go. It has been refused: what follows is the host's to decide. */
  onLeaving(reason: LeaveReason): void;
  /** The user follows a link out of foreign content in the page. */
  onFramedLink(address: string): void;
  /** The page hangs. Resolves with whether it may be loaded again. */
  onSilent(): Promise<boolean>;
  /** Without it the browser asks for files in its own way. */
  chooseFiles?: ((asked: AskedFiles) => Promise<string[]>) | undefined;
}

export function createWindowPage(target: PageTarget, options: WindowPageOptions): WindowPage {
  const { pipe } = target.browser;
  const session = pipe.session(target.sessionId);
  const leaveReasons = createLeaveReasons(target.targetId);
  const origin = new URL(options.address).origin;
  /** What the host itself does with the page, so that the browser's question about it is answered with yes. */
  let leaving: LeaveReason["kind"] | undefined;
  let isOurs = false;
  let isGivenUp = false;
  const mayReload = createCrashLimit();
  let endWatch = () => {};
  const endFrames = keepFramedContent(target, { onFrameEvent: leaveReasons.note, onLink: options.onFramedLink });

  session.tell("Page.enable");
  session.tell("Runtime.enable");
  keepStacks(false);
  session.tell("Log.enable");
  const { chooseFiles } = options;
  if (chooseFiles) session.tell("Page.setInterceptFileChooserDialog", { enabled: true });
  const { systemTone } = target.browser;
  if (systemTone) {
    session.tell("Emulation.setEmulatedMedia", { features: [{ name: "prefers-color-scheme", value: systemTone }] });
  }
  session.tell("Runtime.addBinding", { name: watchBinding, executionContextName: watchWorld });
  session.tell("Page.addScriptToEvaluateOnNewDocument", { source: watchScript, worldName: watchWorld });
  session.tell("Page.addScriptToEvaluateOnNewDocument", { source: zoomScript, worldName: watchWorld });
  if (!target.browser.hasDeveloperTools) {
    session.tell("Page.addScriptToEvaluateOnNewDocument", { source: browserKeysScript, worldName: watchWorld });
  }
  const prepared = session.send("Page.addScriptToEvaluateOnNewDocument", { source: options.admissionScript }).then(
    () => true,
    () => false, // the window has closed
  );

  /**
   * The browser reads code once more to tell where an error was made, also one that nobody reports. While a page loads, that
   * would be most of its code.
   */
  function keepStacks(areKept: boolean): void {
    session.tell("Runtime.setMaxCallStackSizeToCapture", { size: areKept ? 200 : 0 });
  }

  function watch(): void {
    endWatch();
    endWatch = watchForSilence(session, async () => {
      // Only a new process brings a page back that hangs.
      isGivenUp = await options.onSilent();
      if (isGivenUp) session.tell("Page.crash");
    });
  }

  async function reload(): Promise<void> {
    leaving = "reload";
    keepStacks(false);
    await session.send("Page.reload");
  }

  async function answerLeaveQuestion(frameId: string): Promise<void> {
    const reason = leaveReasons.take(frameId);
    const accept = !reason || reason.kind === leaving;
    await session.send("Page.handleJavaScriptDialog", { accept });
    if (accept) return;
    // The page still tells the browser that it stays. Coming after the host's own reload, that would stop this too.
    if (reason.kind === "reload") await session.send("Runtime.evaluate", { expression: "undefined" });
    options.onLeaving(reason);
  }

  return {
    target,
    begin() {
      watch();
      const navigate = () => session.tell("Page.navigate", { url: options.address });
      // A page that runs would change its process before it has taken the scripts.
      if (target.isRunning) void prepared.then((isThere) => isThere && navigate());
      else navigate();
      session.tell("Runtime.runIfWaitingForDebugger");
    },
    bringToFront: () => session.send("Page.bringToFront"),
    reload,
    async close() {
      leaving = "close";
      await pipe.send("Target.closeTarget", { targetId: target.targetId });
    },
    end() {
      endWatch();
      endFrames();
    },

    receive(event) {
      leaveReasons.note(event);
      const line = consoleLineOf(event);
      if (line && isOurs) options.onConsole(line);
      letGoOfLogged(event, session);
      const { name, payload } = event;
      switch (name) {
        case "Runtime.bindingCalled":
          if (payload.name === watchBinding) options.onMessage(JSON.parse(payload.payload) as WatchMessage);
          return;
        case "Page.frameNavigated":
          if (payload.frame.parentId) return;
          leaving = undefined;
          isOurs = payload.frame.securityOrigin === origin && payload.frame.url !== startAddress;
          return;
        case "Page.loadEventFired":
          if (!isOurs) return;
          keepStacks(true);
          watch();
          // The way back leads to the empty page that the window began with.
          session.tell("Page.resetNavigationHistory");
          // The browser asks before it closes a page only when the user has touched that page.
          session.tell("Runtime.evaluate", { expression: "undefined", userGesture: true });
          return options.onLoaded();
        case "Page.fileChooserOpened":
          if (chooseFiles) answerFileChooser(payload, session, chooseFiles).catch(() => {}); // the page is gone
          return;
        case "Page.javascriptDialogOpening":
          // The page may be gone before the answer arrives.
          if (payload.type === "beforeunload") answerLeaveQuestion(payload.frameId ?? target.targetId).catch(() => {});
          return;
        case "Target.targetCrashed":
          endWatch();
          options.onCrashed(`${payload.status} (${payload.errorCode})`);
          // Otherwise the browser's own page stays, which has a button that loads ours again.
          if (isGivenUp || mayReload()) reload().catch(() => {});
          isGivenUp = false;
      }
    },
  };
}
