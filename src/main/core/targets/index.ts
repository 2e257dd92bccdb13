/**
 * Which Core serves each window. Windows that work with the same one share a connection, which lasts as long as one of them
 * does. The main window's choice is also that of whoever has no window, and that of the next start.
 */
import { setTimeout as wait } from "node:timers/promises";
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import type { CoreSnapshot, NumberedEvent } from "@riziro/shared/core";
import type { CoreTarget, CoreTargetSnapshot } from "@riziro/shared/core-target";
import type { CoreEndpointInput } from "@riziro/shared/messages";
import type { NamedCore } from "../names";
import type { CoreLinePorts } from "../connection/line";
import type { createLocalCore } from "../local-core";
import type { CoreClient, CoreSelection, CoreTargets } from "../selection";
import { createAddresses, type NewCore, type PairedCore } from "./addresses";
import { GONE, createKnownCores, type KnownCorePorts } from "./known-cores";
import { createForwards, type Forward } from "./forwards";
import { createLinks } from "./links";
import { isForwarded, pinOfTarget, selectedEndpoint, type StoredEndpoint, type StoredTarget } from "./stored-targets";
import { openFirstWay, type WayPorts } from "./ways";

export type { PairedCore } from "./addresses";

export interface TargetPorts extends Pick<KnownCorePorts, "path" | "http">, Pick<WayPorts, "discover"> {
  desktop: Pick<DesktopRuntime, "windows" | "secureStorage">;
  localCore: ReturnType<typeof createLocalCore>;
  /** While false, a Core on this machine has this desktop's own data. */
  ownsData(): boolean;
  /** The windows that show sessions beside the main one. Each keeps its Core when the main window chooses another. */
  otherWindows(): readonly DesktopWindow[];
  hear(targetId: string, core: NamedCore, event: NumberedEvent): void;
  restore(targetId: string, core: NamedCore, snapshot: CoreSnapshot): void;
  /** For one connection: what runs there may ask of this desktop. */
  serve(targetId: string, core: NamedCore): CoreLinePorts["serve"];
}

/** What a window works with. Every new choice, and every new connection to it, is another generation. */
interface Choice {
  targetId: string;
  generation: number;
}

/** So long pages wait for the Core of the last start before they open without it. */
const PATIENCE_MS = 8000;
/** The same for the Core on this machine, which is there at once or not. */
const LOCAL_PATIENCE_MS = 2000;
/** Whoever is told to end says at once that it will. */
const FAREWELL_MS = 10_000;

/** One to which a port of this machine leads. */
export interface ForwardedCore extends Forward {
  name: string;
  label: string;
  token: string;
  coreId: string;
}

export type CoreTargetManager = ReturnType<typeof createCoreTargets>;

export function createCoreTargets(ports: TargetPorts) {
  const { windows, secureStorage } = ports.desktop;
  const { localCore, ownsData } = ports;
  const forwards = createForwards();
  const known = createKnownCores({ path: ports.path, http: ports.http, secureStorage }, forwards);
  const leadsNowhere = (target: StoredTarget) => !forwards.leads(selectedEndpoint(target));
  const addresses = createAddresses({ known, http: ports.http, secureStorage });
  let main: Choice = { targetId: "local", generation: 0 };
  /** The main window's choice is that of the last start, and has not been reached yet. */
  let startup: CoreTargetSnapshot["startup"];
  /** By window. Who is not here follows the main window. */
  const own = new Map<string, Choice>();
  /** What each window has asked for last: whoever changes their mind while a Core is slow gets the later one. */
  const wishes = new Map<string, object>();
  /** Of the one that has this desktop's data, as soon as it has answered. */
  let localCoreId = "";
  let lastGeneration = 0;
  let revision = 0;

  const choiceOf = (windowId = "") => own.get(windowId) ?? main;
  const allChoices = () => [main, ...own.values()];
  const isUsed = (targetId: string) =>
    (targetId === "local" && !ownsData()) || allChoices().some((choice) => choice.targetId === targetId);
  const ownerOf = (targetId: string): NamedCore =>
    targetId === "local"
      ? { owner: "local-core", coreId: localCoreId }
      : { owner: "remote-core", coreId: known.find(targetId).coreId };

  const links = createLinks({
    isUsed,
    coreIdOf: (targetId) => ownerOf(targetId).coreId,
    async reach(targetId, connection) {
      if (targetId === "local") {
        const here = await localCore.appears();
        if (!here) throw new Error("这台电脑上的内核已经结束");
        return connection.open(here.way);
      }
      const ways = { known, discover: ports.discover };
      const endpoint = await openFirstWay(known.find(targetId), ways, (way) => connection.open(way));
      known.noteReached(targetId, endpoint, connection.identity!);
    },
    isHurried: () => startup === "restoring",
    changed: tellWindows,
    connected(targetId) {
      // What was asked of the connection before is stale.
      const generation = ++lastGeneration;
      for (const choice of allChoices()) if (choice.targetId === targetId) choice.generation = generation;
      if (targetId === main.targetId) startup = undefined;
      tellWindows();
    },
    portsFor(targetId) {
      const core = ownerOf(targetId);
      return {
        hear: (event) => ports.hear(targetId, core, event),
        restore: (snapshot) => ports.restore(targetId, core, snapshot),
        serve: ports.serve(targetId, core),
      };
    },
  });

  /** When it does not lead there, all stays as it was. */
  async function changeWay(targetId: string, endpoint: StoredEndpoint): Promise<void> {
    await links.changeWay(targetId, known.wayThrough(endpoint));
    const identity = links.get(targetId)?.connection.identity;
    if (identity) known.noteReached(targetId, endpoint, identity);
    tellWindows();
  }

  async function connectLocal(): Promise<void> {
    const here = await localCore.appears();
    if (!here) return;
    localCoreId = here.coreId;
    await links.connect("local");
  }

  const followLocal = () => connectLocal().catch((error: unknown) => console.warn("[Core] 本机内核暂时连不上:", error));

  function describe(target: StoredTarget, currentId?: string): CoreTarget {
    const { id, name, endpoints, selectedEndpointId, ...details } = target;
    return {
      ...{ id, name, kind: "remote", selectedEndpointId, baseUrl: selectedEndpoint(target).baseUrl },
      ...details,
      endpoints: endpoints.map(({ id, label, baseUrl }) => ({ id, label, baseUrl })),
      ...(id === currentId ? stateOf(id) : { status: "disconnected" }),
      ...(id === currentId && !links.get(id) && leadsNowhere(target) && { lastError: GONE }),
    };
  }

  function stateOf(targetId: string): Pick<Extract<CoreTarget, { kind: "remote" }>, "status" | "latencyMs"> {
    const { connection, latencyMs, attempts = 0, nextRetryAt, lastError } = links.get(targetId) ?? {};
    if (connection?.isOpen) return { status: "connected", ...(latencyMs !== undefined && { latencyMs }) };
    const retry = nextRetryAt && { reconnecting: true, reconnectAttempt: attempts + 1, nextRetryAt };
    const isHiccup = attempts === 0 && (connection !== undefined || targetId === "local");
    return { status: isHiccup ? "connecting" : "error", ...retry, ...(lastError && { lastError }) };
  }

  const targets: CoreTargets = {
    snapshot(windowId): CoreTargetSnapshot {
      const choice = choiceOf(windowId);
      const { targetId: currentId, generation } = choice;
      const about = { id: "local", name: "Desktop", kind: "local" } as const;
      const capabilities = links.get("local")?.connection.capabilities;
      const desktop: CoreTarget = ownsData()
        ? { ...about, status: "connected", executionOwner: "legacy" }
        : {
            ...{ ...about, executionOwner: "core", coreId: localCoreId },
            ...(capabilities && { capabilities }),
            ...stateOf("local"),
          };
      const cores = known.list().map((target) => describe(target, currentId));
      const list = { currentId, generation, targets: [desktop, ...cores], revision };
      return choice === main && startup ? { ...list, startup } : list;
    },
    selection: (windowId) => selectionOf(choiceOf(windowId)),
  };

  function selectionOf(choice: Choice): CoreSelection {
    if (choice.targetId === "local" && ownsData()) return { ...choice, owner: "desktop" };
    const connection = links.get(choice.targetId)?.connection;
    const client = connection?.isOpen ? connection : undefined;
    return { ...choice, ...ownerOf(choice.targetId), client } as CoreSelection;
  }

  function tellWindows(): void {
    revision += 1;
    for (const window of windows.all()) window.send("core-target:changed", targets.snapshot(window.id));
  }

  function choose(window: DesktopWindow, choice: Choice): void {
    if (!own.has(window.id)) window.on("closed", () => void (own.delete(window.id) && links.releaseUnused()));
    own.set(window.id, choice);
  }

  function chooseForMain(choice: Choice, remember: boolean): void {
    for (const other of ports.otherWindows()) if (!own.has(other.id)) choose(other, main);
    main = choice;
    startup = undefined;
    if (remember) known.prefer(choice.targetId);
  }

  /** The window keeps what it has until the new one is connected. `remember` makes it the one of the next start. */
  async function select(targetId: string, window?: DesktopWindow, remember = true): Promise<CoreTargetSnapshot> {
    const isBeside = () => window !== undefined && ports.otherWindows().includes(window);
    const chooser = isBeside() ? window!.id : "main";
    const wish = {};
    wishes.set(chooser, wish);
    if (targetId !== "local") await links.connect(targetId);
    if (wishes.get(chooser) !== wish) {
      // Another window may be about to choose it.
      setImmediate(links.releaseUnused);
      throw new Error("Core 连接已被替换");
    }
    const choice = { targetId, generation: ++lastGeneration };
    // It may have become the main one meanwhile.
    if (isBeside()) choose(window!, choice);
    else chooseForMain(choice, remember);
    links.releaseUnused();
    tellWindows();
    return targets.snapshot(window?.id);
  }

  async function attach({ coreId, ...core }: ForwardedCore, window: DesktopWindow): Promise<string> {
    let target = known.list().find((each) => each.coreId === coreId);
    if (target) {
      const { id, endpoints } = target;
      const before = endpoints.find(({ label }) => label === core.label);
      const endpoint = await addresses.save(id, { ...core, ...(before && { endpointId: before.id }) }, true);
      known.changeTarget(id, (current) => void (current.selectedEndpointId = endpoint.id));
      if (isUsed(id)) await changeWay(id, endpoint);
    } else target = await addresses.add({ ...core, expectedCoreId: coreId });
    await select(target.id, window, false);
    return target.id;
  }

  return {
    ...targets,
    windowsOf: (targetId: string) => windows.all().filter(({ id }) => choiceOf(id).targetId === targetId),

    /** `window` begins with what `source` works with, and both go on for themselves. */
    share(source: DesktopWindow, window: DesktopWindow): void {
      choose(window, { ...choiceOf(source.id) });
      tellWindows();
    },

    /** The key by which a paired Core is known. */
    pinOf(coreId: string): string | undefined {
      const target = known.list().find((each) => each.coreId === coreId);
      return target && pinOfTarget(target);
    },

    /** Begins where the last start ended. Whoever cannot be reached is tried again until the person chooses another. */
    async resume(): Promise<void> {
      if (!ownsData()) await Promise.race([followLocal(), wait(LOCAL_PATIENCE_MS, undefined, { ref: false })]);
      const targetId = known.preferredId();
      if (targetId === "local" || main.targetId !== "local") return;
      main = { targetId, generation: ++lastGeneration };
      const isGone = leadsNowhere(known.find(targetId));
      startup = isGone ? "offline" : "restoring";
      tellWindows();
      if (isGone) return;
      links.connect(targetId).catch((error: unknown) => console.warn("[Core] 启动时连接上次内核失败:", error));
      setTimeout(() => {
        if (startup !== "restoring") return;
        startup = "offline";
        tellWindows();
      }, PATIENCE_MS).unref();
    },

    select,

    /** The main window has closed, and this one stands in its place with what it works with. */
    becomesMain(window: DesktopWindow): void {
      const choice = own.get(window.id);
      if (!choice) return;
      const { targetId } = choice;
      chooseForMain(choice, targetId === "local" || !isForwarded(selectedEndpoint(known.find(targetId))));
      own.delete(window.id);
      links.releaseUnused();
      tellWindows();
    },

    /** A Core to which a port of this machine leads, for as long as that lasts. */
    attachForwarded: (core: ForwardedCore, window: DesktopWindow): Promise<string> =>
      forwards.replace(core.label, core, () => attach(core, window)),
    endForward: forwards.end,
    /** Those that no window needs. */
    endUnusedForwards: () =>
      forwards.endAll((label) =>
        known.list().some(({ id, endpoints }) => isUsed(id) && endpoints.some((each) => each.label === label)),
      ),

    /** This desktop's data has come back to it, or has gone to a Core on this machine. */
    localOwnerChanged(): void {
      const generation = ++lastGeneration;
      for (const choice of allChoices()) if (choice.targetId === "local") choice.generation = generation;
      links.releaseUnused();
      tellWindows();
      if (!ownsData()) void followLocal();
    },
    /** As a window has it that works with this computer's own data. */
    here: { ...targets, selection: () => selectionOf({ targetId: "local", generation: 0 }) } satisfies CoreTargets,
    canStartLocal: localCore.canStart,
    startLocal: localCore.start,
    async endLocal(): Promise<void> {
      const call = { route: "operation", id: "lifecycle", body: { operation: "end" }, timeoutMs: FAREWELL_MS } as const;
      await links.get("local")?.connection.ask(call);
      await localCore.hasEnded();
    },
    /** The Core on this machine, while it answers. */
    localClient(): CoreClient | undefined {
      const connection = links.get("local")?.connection;
      return connection?.isOpen ? connection : undefined;
    },

    test: addresses.test,
    testEndpoint: addresses.testEndpoint,
    checkInvited: addresses.checkInvited,
    async add(core: NewCore): Promise<CoreTarget> {
      const target = await addresses.add(core);
      tellWindows();
      return describe(target);
    },
    async savePaired(core: PairedCore): Promise<CoreTarget> {
      const target = await addresses.savePaired(core);
      // It may have refused this desktop until now.
      if (isUsed(target.id)) links.connect(target.id).catch(() => {});
      tellWindows();
      return describe(target);
    },
    rename(id: string, name: string): void {
      known.rename(id, name);
      tellWindows();
    },
    async saveEndpoint(targetId: string, input: CoreEndpointInput): Promise<void> {
      const before = selectedEndpoint(known.find(targetId));
      const saved = await addresses.save(targetId, input);
      const isOtherWay = saved.baseUrl !== before.baseUrl || saved.encryptedToken !== before.encryptedToken;
      if (saved.id === before.id && isOtherWay && isUsed(targetId)) await changeWay(targetId, saved);
      tellWindows();
    },
    async selectEndpoint(targetId: string, endpointId: string): Promise<void> {
      const target = known.find(targetId);
      const endpoint = addresses.findEndpoint(target, endpointId);
      if (endpointId === target.selectedEndpointId) return;
      if (isUsed(targetId)) return changeWay(targetId, endpoint);
      await addresses.testEndpoint(targetId, endpointId);
      known.changeTarget(targetId, (current) => void (current.selectedEndpointId = endpointId));
      tellWindows();
    },
    removeEndpoint(targetId: string, endpointId: string): void {
      const isInUse = isUsed(targetId) && known.find(targetId).selectedEndpointId === endpointId;
      if (isInUse) throw new Error("正在通过这个地址连接，请先换用其他地址");
      addresses.removeEndpoint(targetId, endpointId);
      tellWindows();
    },
    remove(id: string): void {
      if (isUsed(id)) throw new Error("请先切回本机，再移除此连接");
      known.remove(id);
      tellWindows();
    },

    async close(): Promise<void> {
      links.close();
      await forwards.endAll();
    },
  };
}
