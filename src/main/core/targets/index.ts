/**
 * The Cores that the person knows, and which of them serves each window. Windows that work with the same Core share one
 * connection, which lasts as long as one of them does. The main window's choice is also that of whoever has no window.
 */
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import type { CoreSnapshot, NumberedEvent } from "@riziro/shared/core";
import type { CoreTarget, CoreTargetSnapshot } from "@riziro/shared/core-target";
import { connectToCore, identifyCore, type CoreConnection } from "../connection";
import type { NamedCore } from "../names";
import type { CoreSelection, CoreTargets } from "../selection";
import {
  decryptCoreToken,
  encryptCoreToken,
  normalizeCoreBaseUrl,
  openStoredTargets,
  type StoredEndpoint,
  type StoredTarget,
  type StoredTargets,
} from "./stored-targets";

export interface TargetPorts {
  path: string;
  desktop: Pick<DesktopRuntime, "windows" | "secureStorage">;
  /** With a pin, only the holder of that key is spoken with. */
  http(identityPin?: string): HttpClient;
  /** The windows that show sessions beside the main one. Each keeps its Core when the main window chooses another. */
  otherWindows(): readonly DesktopWindow[];
  hear(targetId: string, core: NamedCore, event: NumberedEvent): void;
  restore(targetId: string, core: NamedCore, snapshot: CoreSnapshot | undefined): void;
}

/** What a window works with. Every new choice, and every new connection to it, is another generation. */
interface Choice {
  targetId: string;
  generation: number;
}

export interface NewCore {
  name: string;
  baseUrl: string;
  token: string;
  label?: string;
  expectedCoreId?: string;
}

export type CoreTargetManager = ReturnType<typeof createCoreTargets>;

export function createCoreTargets(ports: TargetPorts) {
  const { desktop } = ports;
  const document = openStoredTargets(ports.path);
  const connections = new Map<string, CoreConnection>();
  let main: Choice = { targetId: "local", generation: 0 };
  /** By window. Who is not here follows the main window. */
  const own = new Map<string, Choice>();
  let lastGeneration = 0;
  let revision = 0;

  const stored = () => document.read().value;
  const choiceOf = (windowId = "") => own.get(windowId) ?? main;
  const find = (id: string): StoredTarget => {
    const target = stored().targets.find((each) => each.id === id);
    if (!target) throw new Error("找不到这个内核连接，请刷新后再试");
    return target;
  };

  function change(edit: (list: StoredTargets) => void): void {
    const list = structuredClone(stored());
    edit(list);
    document.write(list);
    tellWindows();
  }

  function describe({ endpoints, ...target }: StoredTarget, currentId: string): CoreTarget {
    const connection = target.id === currentId ? connections.get(target.id) : undefined;
    const { protocolVersion: _, ...identity } = connection?.identity ?? {};
    const selected = endpoints.find(({ id }) => id === target.selectedEndpointId)!;
    return {
      ...target,
      ...identity,
      kind: "remote",
      baseUrl: selected.baseUrl,
      endpoints: endpoints.map(({ id, label, baseUrl }) => ({ id, label, baseUrl })),
      status: connection?.status ?? (target.id === currentId ? "error" : "disconnected"),
      ...(connection?.lastError && { lastError: connection.lastError }),
    };
  }

  const targets: CoreTargets = {
    snapshot(windowId): CoreTargetSnapshot {
      const { targetId: currentId, generation } = choiceOf(windowId);
      const local: CoreTarget = {
        ...{ id: "local", name: "Desktop", kind: "local" },
        ...{ status: "connected", executionOwner: "legacy" },
      };
      return {
        currentId,
        generation,
        targets: [local, ...stored().targets.map((target) => describe(target, currentId))],
        revision,
      };
    },
    selection(windowId): CoreSelection {
      const choice = choiceOf(windowId);
      if (choice.targetId === "local") return { ...choice, owner: "desktop" };
      const connection = connections.get(choice.targetId);
      const client = connection?.status === "connected" ? connection : undefined;
      return {
        ...choice,
        owner: "remote-core",
        coreId: connection?.identity.coreId ?? find(choice.targetId).coreId,
        client,
      };
    },
  };

  function tellWindows(): void {
    revision += 1;
    for (const window of desktop.windows.all()) window.send("core-target:changed", targets.snapshot(window.id));
  }

  /** What was asked of the connection before is stale. */
  function renewGenerations(targetId: string): void {
    const generation = ++lastGeneration;
    for (const choice of [main, ...own.values()]) if (choice.targetId === targetId) choice.generation = generation;
  }

  const addressOf = (target: StoredTarget): StoredEndpoint =>
    target.endpoints.find(({ id }) => id === target.selectedEndpointId)!;

  async function connect(target: StoredTarget): Promise<void> {
    const { baseUrl, encryptedToken, identityPin } = addressOf(target);
    const core: NamedCore = { owner: "remote-core", coreId: target.coreId };
    const address = { baseUrl, identityPin, token: decryptCoreToken(desktop.secureStorage, encryptedToken) };
    const connection = await connectToCore(ports.http(identityPin), address, target.coreId, {
      hear: (event) => ports.hear(target.id, core, event),
      restore: (snapshot) => ports.restore(target.id, core, snapshot),
      changed(status) {
        if (status === "connected") renewGenerations(target.id);
        tellWindows();
      },
    });
    connections.get(target.id)?.close();
    connections.set(target.id, connection);
  }

  /** A connection with which no window works any more. */
  function closeUnused(): void {
    const used = new Set([main, ...own.values()].map(({ targetId }) => targetId));
    for (const [id, connection] of connections) {
      if (used.has(id)) continue;
      connections.delete(id);
      connection.close();
    }
  }

  return {
    ...targets,
    windowsOf: (targetId: string) => desktop.windows.all().filter(({ id }) => choiceOf(id).targetId === targetId),

    /** The window keeps what it has until the new one is connected. */
    async select(targetId: string, window?: DesktopWindow): Promise<CoreTargetSnapshot> {
      if (targetId !== "local" && connections.get(targetId)?.status !== "connected") await connect(find(targetId));
      const others = ports.otherWindows();
      const choice = { targetId, generation: ++lastGeneration };
      if (window && others.includes(window)) {
        if (!own.has(window.id)) window.on("closed", () => void (own.delete(window.id) && closeUnused()));
        own.set(window.id, choice);
      } else {
        for (const other of others) {
          if (own.has(other.id)) continue;
          own.set(other.id, main);
          other.on("closed", () => void (own.delete(other.id) && closeUnused()));
        }
        main = choice;
        document.write({ ...stored(), preferredId: targetId });
      }
      closeUnused();
      tellWindows();
      return targets.snapshot(window?.id);
    },

    async test({ baseUrl, token }: NewCore): Promise<{ coreId: string }> {
      const address = { baseUrl: normalizeCoreBaseUrl(baseUrl), token: token.trim() };
      return identifyCore(ports.http(), address);
    },

    async add({ name, label, expectedCoreId, ...given }: NewCore): Promise<CoreTarget> {
      const baseUrl = normalizeCoreBaseUrl(given.baseUrl);
      const token = given.token.trim();
      if (!name.trim()) throw new Error("请输入内核名称");
      if (!token) throw new Error("Core Token 不能为空");
      const { coreId, version, capabilities, platform, osId } = await identifyCore(
        ports.http(),
        { baseUrl, token },
        expectedCoreId,
      );
      const endpoint = {
        id: crypto.randomUUID(),
        baseUrl,
        encryptedToken: encryptCoreToken(desktop.secureStorage, token),
      };
      let id = "";
      change(({ targets: list }) => {
        if (list.some(({ endpoints }) => endpoints.some((each) => each.baseUrl === baseUrl))) {
          throw new Error("该地址已保存，请在现有连接中编辑，或为新内核使用不同地址");
        }
        const details = { version, capabilities, ...(platform && { platform }), ...(osId && { osId }) };
        const known = list.find((each) => each.coreId === coreId);
        id = known?.id ?? crypto.randomUUID();
        if (known) {
          known.endpoints.push({ ...endpoint, label: label || "备用地址" });
          Object.assign(known, details);
        } else {
          const endpoints = [{ ...endpoint, label: label || "默认地址" }];
          list.push({ id, name: name.trim(), coreId, selectedEndpointId: endpoint.id, endpoints, ...details });
        }
      });
      return describe(find(id), main.targetId);
    },

    remove(id: string): void {
      find(id);
      if ([main, ...own.values()].some(({ targetId }) => targetId === id))
        throw new Error("请先切回本机，再移除此连接");
      change((list) => {
        list.targets = list.targets.filter((each) => each.id !== id);
        if (list.preferredId === id) list.preferredId = "local";
      });
    },

    close(): void {
      for (const connection of connections.values()) connection.close();
      connections.clear();
    },
  };
}
