import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import type { DesktopWindow } from "@riziro/desktop";
import { runProcess } from "@riziro/desktop/processes";
import { registerBadgeHandler } from "../application/shell/badge";
import { recordEvent } from "../application/shell/log/events";
import { tellPersonOfCopy } from "../application/shell/copied-data";
import { tellPersonOfDamage } from "../application/shell/damage-notices";
import { createDraftStore } from "../application/shell/drafts/draft-store";
import { registerDraftHandlers } from "../application/shell/drafts/handlers";
import { createHeldFiles } from "../application/shell/drafts/held-files";
import { createPersonNotices, registerNoticeHandler } from "../application/shell/notices";
import { createPageFiles } from "../application/shell/page-files";
import { recognizeHandwriting } from "../application/shell/recognize-handwriting";
import { registerScratchPadHandlers } from "../application/shell/scratch-pad/handlers";
import { createScratchPad } from "../application/shell/scratch-pad/scratch-pad";
import { createAutoLaunch } from "../application/shell/settings/auto-launch";
import { registerSettingsHandlers } from "../application/shell/settings/handlers";
import { registerShippedFiles } from "../application/shell/shipped-files";
import { registerCustomSounds } from "../application/shell/custom-sounds";
import { createShellWindows } from "../application/shell/windows";
import { openLinksInSystem } from "../application/shell/windows/open-app-window";
import { createSkins } from "../application/skins";
import type { Base } from "./base";

/** Whoever is called elsewhere after that is called within a minute. */
const LOOKED_AT_MS = 50_000;

/** Windows, their pages, and the small services of the desktop. */
export function wireShell(base: Base) {
  const { layout, isPackaged, desktop, settings, core, catalogChanged, builtDirectory, quitPasses } = base;
  const autoLaunch = createAutoLaunch({ system: desktop.system, settings, isPackaged, platform: process.platform });
  const windows = createShellWindows({
    desktop,
    isPackaged,
    dataDir: dirname(layout.configDir) === homedir() ? `~/${basename(layout.configDir)}` : layout.configDir,
    diagnostics: { directory: layout.diagnosticsDir, isDetailed: process.env.RIZIRO_DEV_DIAGNOSTICS === "1" },
    isQuitting: () => quitPasses.isQuitting,
    isEnding: () => quitPasses.isQuitting || quitPasses.hasBegun,
    savedPlace: () => settings.get().mainWindowState,
    savePlace: (mainWindowState) => settings.update({ mainWindowState }),
    savedPlanningPlace: () => settings.get().planningWindowState,
    savePlanningPlace: (planningWindowState) => settings.update({ planningWindowState }),
    coreTargets: core.listTargets,
    shareCore: core.targets.share,
    recordEvent,
  });
  const themeListeners: (() => void)[] = [];
  const themeChanged = () => themeListeners.forEach((listener) => listener());
  const { chooseTheme } = registerSettingsHandlers({ desktop, settings, autoLaunch, themeChanged });
  const skins = createSkins({
    desktop,
    builtinDirectory: join(builtDirectory, "skins/builtin"),
    templateDirectory: join(builtDirectory, "skins/template"),
    userDirectory: layout.skinsDir,
    currentTheme: () => settings.get(),
    chooseTheme,
  });
  skins.registerHandlers();
  registerBadgeHandler(desktop);
  registerNoticeHandler(desktop);
  registerShippedFiles(desktop, builtDirectory);
  registerCustomSounds({ messages: desktop.messages, settings, directory: layout.soundsDir });
  desktop.messages.handle("pen:recognize", (_, image) =>
    recognizeHandwriting(image, {
      platform: process.platform,
      directory: join(builtDirectory, "pen-ocr"),
      run: runProcess,
    }),
  );
  const drafts = createDraftStore(layout.draftsDir);
  const heldFiles = createHeldFiles(join(layout.draftsDir, "held-files"));
  registerDraftHandlers(desktop.messages, drafts, heldFiles);
  registerScratchPadHandlers(
    desktop,
    createScratchPad({ path: layout.scratchPadPath, changed: () => catalogChanged("scratch-pad") }),
  );

  base.startup.push({
    label: "tellPersonOfDamage",
    kind: "after-start",
    afterMs: 0,
    run: () => void tellPersonOfDamage({ dialogs: desktop.dialogs, layout }),
  });
  base.startup.push({
    label: "tellPersonOfCopy",
    kind: "after-start",
    // After so long it is known which bots, automations and others work by themselves.
    afterMs: 10_000,
    run: () => tellPersonOfCopy({ dialogs: desktop.dialogs, layout, listStandby: base.listStandby }),
  });

  async function showMainWindow(): Promise<DesktopWindow | undefined> {
    await windows.mainWindow.show();
    return windows.appWindows.primary()?.window;
  }

  const focusedWindow = () => windows.appWindows.all().find(({ window }) => window.isFocused)?.window;
  /** Who has pressed Enter and walked away is not there, though their window has the focus. */
  const isLookedAt = () => Date.now() - (focusedWindow()?.lastInputAt ?? 0) < LOOKED_AT_MS;

  /** Leads to a session of this desktop, or of a Core. The page goes over to whoever has it. */
  const openSession = (window: DesktopWindow, session: { sessionId: string; title: string; targetId?: string }) =>
    window.send("tray:open-agent-session", session);

  /**
   * A window with the whole application that works with the same Core. Where there is none, it is the main one, whose
   * page has to go over to it: something may be unsaved there.
   */
  async function showWindowBeside(
    window: DesktopWindow,
  ): Promise<{ window: DesktopWindow; targetId: string } | undefined> {
    const { targetId } = core.targets.selection(window.id);
    const beside = [windows.appWindows.primary(), ...windows.appWindows.all()].find(
      (each) => each && core.targets.selection(each.window.id).targetId === targetId,
    );
    if (beside) await windows.appWindows.focus(beside.id);
    const shown = beside?.window ?? (await showMainWindow());
    return shown && { window: shown, targetId };
  }

  return {
    ...windows,
    drafts,
    heldFiles,
    showMainWindow,
    showWindowBeside,
    openSession,
    /** Whether a page can tell of what happens on this desktop, or on that Core: others work with somebody else. */
    hasOwnPage: (targetId = "local") =>
      windows.appWindows.all().some(({ window }) => core.targets.selection(window.id).targetId === targetId),
    /** For a window that is none of the application's own, as it is for those. */
    openLinksOf: (window: DesktopWindow) => openLinksInSystem(window, desktop),
    isLookedAt,
    /** The window with the whole application in which the person works now. */
    focusedWindow,
    tellPerson: createPersonNotices({
      desktop,
      showMainWindow,
      isWanted: () => settings.get().notificationsEnabled !== false,
      isLookedAt: (targetId) => isLookedAt() && core.targets.selection(focusedWindow()?.id).targetId === targetId,
    }),
    autoLaunch,
    /** Without one, every window is told the present one. */
    chooseTheme,
    onThemeChanged: (listener: () => void) => void themeListeners.push(listener),
    skins,
    /** From the build, or in development from the server that follows every edit. */
    servePages(developmentServer: string | undefined): void {
      const { schemes } = desktop;
      const source = developmentServer ? { developmentServer } : { directory: join(builtDirectory, "renderer") };
      const assetSources = [schemes.policySourceOf("riziro-file"), schemes.policySourceOf("riziro-skin")];
      schemes.serve("app", createPageFiles({ ...source, bridgeDirectory: builtDirectory, assetSources }));
    },
  };
}
