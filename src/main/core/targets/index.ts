/**
 * Which Core serves each window. Windows that work with the same one share a connection, which lasts as long as one of them
 * does. The main window's choice is also that of whoever has no window.
 */
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import { createSingleFlight } from "@riziro/session-store/work";
import type { CoreSnapshot, NumberedEvent } from "@riziro/shared/core";
import type { CoreTarget, CoreTargetSnapshot } from "@riziro/shared/core-target";
import { connectToCore, type ConnectionPorts, type CoreConnection } from "../connection";
import type { NamedCore } from "../names";
import type { CoreSelection, CoreTargets } from "../selection";
import { createKnownCores, type KnownCorePorts, type NewCore } from "./known-cores";
import type { StoredTarget } from "./stored-targets";

export interface TargetPorts extends Pick<KnownCorePorts, "path" | "http"> {
  desktop: Pick<DesktopRuntime, "windows" | "secureStorage">;
  /** The windows that show sessions beside the main one. Each keeps its Core when the main window chooses another. */
  otherWindows(): readonly DesktopWindow[];
  hear(targetId: string, core: NamedCore, event: NumberedEvent): void;
  restore(targetId: string, core: NamedCore, snapshot: CoreSnapshot): void;
  /** For one connection: what runs there may ask of this desktop. */
  serve(targetId: string, core: NamedCore): ConnectionPorts["serve"];
}

/** What a window works with. Every new choice, and every new connection to it, is another generation. */
interface Choice {
  targetId: string;
  generation: number;
}

export type CoreTargetManager = ReturnType<typeof createCoreTargets>;

export function createCoreTargets(ports: TargetPorts) {
  const { windows, secureStorage } = ports.desktop;
  const known = createKnownCores({ path: ports.path, http: ports.http, secureStorage });
  const connections = new Map<string, CoreConnection>();
  /** Windows that choose the same Core at once wait for one connection. */
  const connecting = createSingleFlight<void>();
  let main: Choice = { targetId: "local", generation: 0 };
  /** By window. Who is not here follows the main window. */
  const own = new Map<string, Choice>();
  /** What each window has asked for last: whoever changes their mind while a Core is slow gets the later one. */
  const wishes = new Map<string, object>();
  let lastGeneration = 0;
  let revision = 0;

  const choiceOf = (windowId = "") => own.get(windowId) ?? main;
  const allChoices = () => [main, ...own.values()];

  function describe(target: StoredTarget, currentId?: string): CoreTarget {
    const { id, name, endpoints, selectedEndpointId, ...stored } = target;
    const isCurrent = id === currentId;
    const connection = isCurrent ? connections.get(id) : undefined;
    const { protocolVersion: _, ...details } = connection?.identity ?? {};
    return {
      ...{ id, name, kind: "remote", selectedEndpointId, baseUrl: known.selectedEndpoint(target).baseUrl },
      ...{ ...stored, ...details },
      endpoints: endpoints.map(({ id, label, baseUrl }) => ({ id, label, baseUrl })),
      status: connection?.status ?? (isCurrent ? "error" : "disconnected"),
      ...(connection?.lastError && { lastError: connection.lastError }),
    };
  }

  const targets: CoreTargets = {
    snapshot(windowId): CoreTargetSnapshot {
      const { targetId: currentId, generation } = choiceOf(windowId);
      const desktop: CoreTarget = {
        ...{ id: "local", name: "Desktop", kind: "local" },
        ...{ status: "connected", executionOwner: "legacy" },
      };
      const cores = known.list().map((target) => describe(target, currentId));
      return { currentId, generation, targets: [desktop, ...cores], revision };
    },
    selection(windowId): CoreSelection {
      const choice = choiceOf(windowId);
      if (choice.targetId === "local") return { ...choice, owner: "desktop" };
      const connection = connections.get(choice.targetId);
      const client = connection?.status === "connected" ? connection : undefined;
      return { ...choice, owner: "remote-core", coreId: known.find(choice.targetId).coreId, client };
    },
  };

  function tellWindows(): void {
    revision += 1;
    for (const window of windows.all()) window.send("core-target:changed", targets.snapshot(window.id));
  }

  /** What was asked of the connection before is stale. */
  function renewGenerations(targetId: string): void {
    const generation = ++lastGeneration;
    for (const choice of allChoices()) if (choice.targetId === targetId) choice.generation = generation;
  }

  async function connect(target: StoredTarget): Promise<void> {
    const { id, coreId } = target;
    const core: NamedCore = { owner: "remote-core", coreId };
    const address = known.addressOf(target);
    const connection = await connectToCore(ports.http(address.identityPin), address, coreId, {
      hear: (event) => ports.hear(id, core, event),
      restore: (snapshot) => ports.restore(id, core, snapshot),
      serve: ports.serve(id, core),
      changed(status) {
        if (status === "connected") renewGenerations(id);
        tellWindows();
      },
    });
    connections.get(id)?.close();
    connections.set(id, connection);
  }

  function choose(window: DesktopWindow, choice: Choice): void {
    if (!own.has(window.id)) window.on("closed", () => void (own.delete(window.id) && closeUnused()));
    own.set(window.id, choice);
  }

  /** A connection with which no window works any more. */
  function closeUnused(): void {
    const used = new Set(allChoices().map(({ targetId }) => targetId));
    for (const [id, connection] of connections) {
      if (used.has(id)) continue;
      connections.delete(id);
      connection.close();
    }
  }

  return {
    ...targets,
    windowsOf: (targetId: string) => windows.all().filter(({ id }) => choiceOf(id).targetId === targetId),

    /** The window keeps what it has until the new one is connected. */
    async select(targetId: string, window?: DesktopWindow): Promise<CoreTargetSnapshot> {
      const chooser = window && ports.otherWindows().includes(window) ? window : undefined;
      const wish = {};
      wishes.set(chooser?.id ?? "main", wish);
      if (targetId !== "local" && connections.get(targetId)?.status !== "connected") {
        await connecting.run(targetId, () => connect(known.find(targetId)));
      }
      if (wishes.get(chooser?.id ?? "main") !== wish) {
        // Another window may be about to choose it.
        setImmediate(closeUnused);
        throw new Error("Core 连接已被替换");
      }
      const choice = { targetId, generation: ++lastGeneration };
      if (chooser) choose(chooser, choice);
      else {
        for (const other of ports.otherWindows()) if (!own.has(other.id)) choose(other, main);
        main = choice;
        known.prefer(targetId);
      }
      closeUnused();
      tellWindows();
      return targets.snapshot(window?.id);
    },

    test: known.test,
    async add(core: NewCore): Promise<CoreTarget> {
      const target = await known.add(core);
      tellWindows();
      return describe(target);
    },
    remove(id: string): void {
      if (allChoices().some(({ targetId }) => targetId === id)) throw new Error("请先切回本机，再移除此连接");
      known.remove(id);
      tellWindows();
    },

    close(): void {
      for (const connection of connections.values()) connection.close();
      connections.clear();
    },
  };
}
