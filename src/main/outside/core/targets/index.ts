/**
 * Which Core serves each window (`choices`). Windows that work with the same one share a connection (`links`), which lasts as
 * long as one of them does. The main window's choice is also that of the next start.
 */
import { setTimeout as wait } from "node:timers/promises";
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import type { CoreChatState, CoreSnapshot, NumberedEvent } from "@riziro/shared/core";
import type { CoreTargetSnapshot } from "@riziro/shared/core-target";
import type { CoreLinePorts } from "../connection/line";
import { createLocalLink } from "../local-core/link";
import type { CoreProgram } from "../local-core/program";
import type { NamedCore } from "../names";
import type { CoreSelection, CoreTargets } from "../selection";
import { createAddresses } from "./addresses";
import { createChanges, type ForwardedCore } from "./changes";
import { createChoices, type Choice } from "./choices";
import { createDescriptions } from "./descriptions";
import { createForwards } from "./forwards";
import { createKnownCores, type KnownCorePorts } from "./known-cores";
import { createLinks } from "./links";
import { pinOfTarget, selectedEndpoint, type StoredTarget } from "./stored-targets";
import { openFirstWay, type WayPorts } from "./ways";

export type { PairedCore } from "./addresses";

interface TargetPorts extends Pick<KnownCorePorts, "path" | "http">, Pick<WayPorts, "discover"> {
  desktop: Pick<DesktopRuntime, "windows" | "secureStorage">;
  program: CoreProgram;
  /** A Core on this machine has this desktop's own data. */
  coreHasData(): boolean;
  /** The windows that show sessions beside the main one. */
  otherWindows(): readonly DesktopWindow[];
  hear(targetId: string, core: NamedCore, event: NumberedEvent): void;
  restore(targetId: string, core: NamedCore, snapshot: CoreSnapshot): void;
  restoreChat(targetId: string, core: NamedCore, chat: CoreChatState): void;
  /** Nobody tells any more what becomes of its work. */
  removed(targetId: string): void;
  /** For one connection: what runs there may ask of this desktop. */
  createHost(targetId: string, core: NamedCore): CoreLinePorts["serve"];
}

/** So long pages wait for the Core of the last start before they open without it. */
const PATIENCE_MS = 8000;
/** So long they wait for the Core on this machine, which is there at once or not. */
const LOCAL_PATIENCE_MS = 2000;
/** Who has asked for something mostly asks for more. */
const HELD_ON_MS = 20_000;

export type CoreTargetManager = ReturnType<typeof createCoreTargets>;

export function createCoreTargets(ports: TargetPorts) {
  const { windows, secureStorage } = ports.desktop;
  const { program, coreHasData, otherWindows } = ports;
  const forwards = createForwards();
  const known = createKnownCores({ path: ports.path, http: ports.http, secureStorage }, forwards);
  const addresses = createAddresses({ known, http: ports.http, secureStorage });
  const choices = createChoices({ otherWindows, gone: () => links.releaseUnused() });
  /** What each window has asked for last: whoever changes their mind while a Core is slow gets the later one. */
  const wishes = new Map<string, object>();
  let revision = 0;

  /** By target, who works with it without a window. */
  const held = new Map<string, Set<object>>();
  const isUsed = (targetId: string) =>
    (targetId === "local" && coreHasData()) || choices.isChosen(targetId) || held.has(targetId);
  const ownerOf = (targetId: string): NamedCore =>
    targetId === "local"
      ? { owner: "local-core", coreId: localLink.coreId() }
      : { owner: "remote-core", coreId: known.find(targetId).coreId };

  const links = createLinks({
    isUsed,
    coreIdOf: (targetId) => ownerOf(targetId).coreId,
    async reach(targetId, connection) {
      if (targetId === "local") return localLink.reach(connection);
      const ways = { known, discover: ports.discover };
      const endpoint = await openFirstWay(known.find(targetId), ways, (way) => connection.open(way));
      known.noteReached(targetId, endpoint, connection.identity!);
    },
    isHurried: () => choices.startupOf() === "restoring",
    changed: tellWindows,
    refused(targetId) {
      if (choices.of().targetId === targetId) choices.giveUpWaiting();
      tellWindows();
    },
    connected(targetId) {
      choices.renew(targetId);
      tellWindows();
    },
    portsFor(targetId) {
      const core = ownerOf(targetId);
      return {
        hear: (event) => ports.hear(targetId, core, event),
        restore: (snapshot) => ports.restore(targetId, core, snapshot),
        restoreChat: (chat) => ports.restoreChat(targetId, core, chat),
        createHost: () => ports.createHost(targetId, core),
      };
    },
  });
  const localLink = createLocalLink({
    program,
    connect: () => links.connect("local"),
    connection: () => links.get("local")?.connection,
  });
  const descriptions = createDescriptions(known, links, program);
  const changes = createChanges({
    known,
    addresses,
    links,
    descriptions,
    isUsed,
    isChosen: choices.isChosen,
    changed: tellWindows,
    removed(targetId) {
      held.delete(targetId);
      links.releaseUnused();
      ports.removed(targetId);
    },
  });

  function snapshot(windowId?: string): CoreTargetSnapshot {
    const { targetId: currentId, generation } = choices.of(windowId);
    const cores = known.list().map((target) => descriptions.core(target, target.id === currentId));
    const desktop = descriptions.desktop(coreHasData() ? localLink.coreId() : undefined);
    const startup = choices.startupOf(windowId);
    return { currentId, generation, targets: [desktop, ...cores], revision, ...(startup && { startup }) };
  }

  function selectionOf(choice: Choice): CoreSelection {
    if (choice.targetId === "local" && !coreHasData()) return { ...choice, owner: "desktop" };
    const connection = links.get(choice.targetId)?.connection;
    const client = connection?.isOpen ? connection : undefined;
    return { ...choice, ...ownerOf(choice.targetId), client } as CoreSelection;
  }

  function tellWindows(): void {
    revision += 1;
    for (const window of windows.all()) window.send("core-target:changed", snapshot(window.id));
  }

  /** The window keeps what it has until the new one is connected. `remember` makes it the one of the next start. */
  async function select(targetId: string, window?: DesktopWindow, remember = true): Promise<CoreTargetSnapshot> {
    const chooser = choices.chooserOf(window);
    const wish = {};
    wishes.set(chooser, wish);
    if (targetId !== "local") await links.connect(targetId);
    if (wishes.get(chooser) !== wish) {
      // Another window may be about to choose it.
      setImmediate(links.releaseUnused);
      throw new Error("Core 连接已被替换");
    }
    // The window may have become the main one meanwhile.
    const isOfMain = choices.choose(targetId, window);
    if (isOfMain && remember) known.prefer(targetId);
    links.releaseUnused();
    tellWindows();
    return snapshot(window?.id);
  }

  return {
    snapshot,
    tellWindows,
    selection: (windowId?: string) => selectionOf(choices.of(windowId)),
    /** As a window has it that works with this target. */
    asFor: (targetId: string): CoreTargets => ({
      snapshot,
      selection: () => selectionOf({ targetId, generation: 0 }),
    }),
    /** Connects to it, and stays connected until nobody needs it any more. */
    hold(targetId: string): { connected: Promise<void>; release(): void } {
      const holders = held.get(targetId) ?? new Set();
      const holder = {};
      held.set(targetId, holders.add(holder));
      return {
        connected: links.connect(targetId),
        release() {
          setTimeout(() => {
            if (holders.delete(holder) && holders.size === 0) held.delete(targetId);
            links.releaseUnused();
          }, HELD_ON_MS).unref();
        },
      };
    },
    windowsOf: (targetId: string) => windows.all().filter(({ id }) => choices.of(id).targetId === targetId),
    select,

    /** `window` begins with what `source` works with, and both go on for themselves. */
    share(source: DesktopWindow, window: DesktopWindow): void {
      choices.share(source, window);
      tellWindows();
    },

    /** The main window has closed, and this one stands in its place with what it works with. */
    becomesMain(window: DesktopWindow): void {
      if (!choices.becomesMain(window)) return;
      const { targetId } = choices.of();
      if (targetId === "local" || !selectedEndpoint(known.find(targetId)).environmentId) known.prefer(targetId);
      links.releaseUnused();
      tellWindows();
    },

    /** Begins where the last start ended. Whoever cannot be reached is tried again until the person chooses another. */
    async resume(): Promise<void> {
      await program.resume(known.keepsLocalCore());
      if (coreHasData()) await Promise.race([localLink.follow(), wait(LOCAL_PATIENCE_MS, undefined, { ref: false })]);
      const targetId = known.preferredId();
      if (targetId === "local" || choices.of().targetId !== "local") return;
      const isThere = known.leads(selectedEndpoint(known.find(targetId)));
      choices.resume(targetId, isThere ? "restoring" : "offline");
      tellWindows();
      if (!isThere) return;
      links.connect(targetId).catch((error: unknown) => console.warn("[Core] 启动时连接上次内核失败:", error));
      setTimeout(() => choices.giveUpWaiting() && tellWindows(), PATIENCE_MS).unref();
    },

    /** This desktop's data has come back to it, or has gone to a Core on this machine. */
    localOwnerChanged(): void {
      choices.renew("local");
      links.releaseUnused();
      tellWindows();
      if (coreHasData()) void localLink.follow();
    },
    canStartLocal: program.canStart,
    async startLocal(): Promise<void> {
      await program.start();
      known.keepLocalCore(true);
    },
    endLocal(): Promise<void> {
      known.keepLocalCore(false);
      return localLink.end();
    },
    localClient: localLink.client,

    ...changes,
    test: addresses.test,
    testEndpoint: addresses.testEndpoint,
    checkInvited: addresses.checkInvited,
    /** Undefined when the person has taken it off this desktop. */
    targetOf: (coreId: string): string | undefined => known.list().find((each) => each.coreId === coreId)?.id,
    /** Whether the person lets its agents use this desktop, and how they call it. */
    lendingTo(targetId: string): Pick<StoredTarget, "name" | "lendsDesktop"> {
      return known.find(targetId);
    },
    /** The key by which a paired Core is known. */
    pinOf(coreId: string): string | undefined {
      const target = known.list().find((each) => each.coreId === coreId);
      return target && pinOfTarget(target);
    },

    /** A Core to which a port of this machine leads, for as long as that lasts. */
    attachForwarded: (core: ForwardedCore, window: DesktopWindow): Promise<string> =>
      forwards.replace(core.environmentId, core, async () => {
        const targetId = await changes.saveForwarded(core);
        await select(targetId, window, false);
        return targetId;
      }),
    endForward: forwards.end,
    /** The environment through whose port this target is reached. */
    forwardOf: (targetId: string): string | undefined =>
      targetId === "local" ? undefined : selectedEndpoint(known.find(targetId)).environmentId,
    /** Ends the forwards that no window needs. */
    endUnusedForwards: () =>
      forwards.endAll((environmentId) =>
        known
          .list()
          .some(({ id, endpoints }) => isUsed(id) && endpoints.some((each) => each.environmentId === environmentId)),
      ),

    async close(): Promise<void> {
      links.close();
      await forwards.endAll();
    },
  };
}
