/**
 * A Core for trials: this project's own host without windows, in a root of its own, behind the protocol that desktops speak
 * with a Core. What it answers is real: its agents work on its files. Only the protocol is written here.
 */
import type { IncomingMessage } from "node:http";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import type { DesktopRuntime, SecureStorage } from "@riziro/desktop";
import { createMemoryDesktop, type MemoryPage } from "@riziro/desktop/memory";
import { createRootOwnership } from "@riziro/storage/root";
import {
  CORE_PROTOCOL_VERSION,
  REFUSES_CHAT,
  coreSocket,
  routeOf,
  type CoreIdentity,
  type CoreOperation,
  type CoreRefusal,
} from "@riziro/shared/core";
import type { AgentSendRequest, RequestName, SDKMessagePage } from "@riziro/shared/messages";
import { WebSocketServer, type WebSocket } from "ws";
import { createHost } from "../../src/main/app";
import type { RunRequest } from "../../src/main/agents/runs";
import { sendJson, startLoopbackServer } from "../testing/loopback-server";
import { createChatRemains } from "./chat-remains";
import { trialGround } from "../testing/trial-ground";
import { createAutomationCare } from "./automation-care";
import { createAccountOperations } from "./account";
import { createChatRequests } from "./chat-requests";
import { createEvents } from "./events";
import { folderOperations } from "./folders";
import { createGoalOperations } from "./goals";
import { capabilitiesOf, requestFor } from "./operations";
import { createPersonFiles } from "./person-files";
import { createMasterSkills } from "./master-skills";
import { createProfileGuard } from "./profile-guard";
import { createSharing } from "./sharing";

export interface CoreOptions {
  /** Where its data lies. */
  root: string;
  token: string;
  coreId: string;
  port?: number;
  /** Key and certificate in PEM. Then it speaks TLS. */
  identity?: { key: string; cert: string };
  /** The same for others than its owner, at an address of their own. */
  sharedIdentity?: { key: string; cert: string };
  /** What an older Core cannot do yet. */
  without?: readonly string[];
  version?: string;
  /** What people call it. */
  name?: string;
  shadowThreadProgram?: string;
  /** Without one, a key that lies beside its data guards its secrets. */
  secureStorage?: SecureStorage;
  /** Without one, what people throw away is gone. */
  moveToTrash?: DesktopRuntime["system"]["moveToTrash"];
  /** Its owner wants it to end. */
  onEnd?: () => void;
}

/** A desktop that has the same data keeps these: nobody is to be answered twice. */
const ofDesktop = new Set([
  "resumeCore",
  "openPairingLinks",
  "initAutoUpdater",
  "startRemoteService",
  "startAllBridges",
  "startDozerOdedidService",
  "createVoiceDictationWindow",
]);

export type Core = Awaited<ReturnType<typeof startCore>>;

export async function startCore(options: CoreOptions) {
  const { root, token, coreId, port, identity, sharedIdentity = identity, without = [] } = options;
  const { version = "1.0.0", name = coreId, shadowThreadProgram, onEnd } = options;
  // Keys that it stores must still be readable after a restart.
  const memory = createMemoryDesktop({ missing: [["secure-storage", "这台机器没有钥匙串"]] });
  const desktop = { ...memory, ...(options.secureStorage && { secureStorage: options.secureStorage }) };
  desktop.system.moveToTrash = options.moveToTrash ?? ((file) => rm(file, { recursive: true }));
  const ownership = createRootOwnership(root);
  ownership.take();
  const ground = trialGround(root, ownership);
  const host = createHost({ ground, desktop, ...(shadowThreadProgram && { shadowThreadProgram }) });
  const steps = host.startup.splice(0);
  host.startup.push(...steps.filter(({ label }) => !ofDesktop.has(label)));
  await host.start();
  const { page } = desktop.windows.all()[0]!;
  const events = createEvents({ page, coreId });
  host.toolServers.push(...events.lentTo(host.toolServers.splice(0)));
  const chatRequests = createChatRequests(page, join(root, "core-chat-requests.json"));
  const ownOperations: Record<string, (...args: never[]) => unknown> = {
    ...folderOperations,
    ...chatRequests.operations,
    ...createPersonFiles(page, desktop),
    ...createChatRemains(page, ground.layout.attachmentsDir, chatRequests),
    ...createAutomationCare(page),
    ...createMasterSkills(ground.layout),
    "agent:get-pending-requests": events.pendingRequests,
  };
  const goals = createGoalOperations(page);
  const goalOperations: typeof ownOperations = goals.operations;
  const accountOperations: Record<string, (...args: never[]) => unknown> = createAccountOperations(
    page,
    host.account.session,
  );
  const profileGuard = createProfileGuard();
  const capabilities = capabilitiesOf(desktop.messages.handledNames()).filter((each) => !without.includes(each));
  const who: CoreIdentity = {
    protocolVersion: CORE_PROTOCOL_VERSION,
    version,
    coreId,
    capabilities,
    platform: process.platform,
  };

  const sharing = createSharing({ coreId, name, endpoints: () => [`${shared.url}/`], cert: sharedIdentity?.cert });
  const isKnown = ({ headers }: Pick<IncomingMessage, "headers">) => {
    const given = headers.authorization?.replace("Bearer ", "") ?? "";
    return given === token || sharing.isBound(given);
  };

  const guests = new Map<WebSocket, IncomingMessage>();

  const done = new Map<string, Promise<unknown>>();
  /** Whoever has not heard the answer asks again. */
  function onceFor(operationId: string | undefined, work: () => Promise<unknown>): Promise<unknown> {
    if (!operationId) return work();
    const answer = done.get(operationId) ?? work();
    done.set(operationId, answer);
    answer.catch(() => done.delete(operationId));
    return answer;
  }

  async function answer(request: IncomingMessage): Promise<[status: number, answer: unknown]> {
    const url = new URL(request.url!, "http://core");
    const found = routeOf(request.method!, url.pathname);
    if (!found) return [404, { error: "not_found", code: "not_found" }];
    if (found.route !== "pair" && !isKnown(request)) return [401, { error: "Core Token 无效" }];
    const body = request.method === "POST" ? ((await json(request)) as Record<string, never>) : {};
    if (found.route === "pair") {
      const granted = sharing.accept(body as never);
      return granted ? [200, granted] : [410, { error: "invitation is used up" }];
    }
    const isOwner = request.headers.authorization === `Bearer ${token}`;
    if (found.route === "operation" && found.id === "sharing" && isOwner) {
      const result = sharing.run(body.operation!, (body.args as unknown[] | undefined) ?? []);
      for (const [line, guest] of guests) if (!isKnown(guest)) line.terminate();
      return [200, { result }];
    }
    if (found.route === "identity") return [200, who];
    const { operation, args: given = [] } = body as Partial<CoreOperation>;
    if (found.id === "account" && operation && isOwner) {
      const work = accountOperations[operation];
      if (!work) throw new Error(`unsupported operation: ${operation}`);
      return [200, { result: (await work(...(given.map((each) => each ?? undefined) as never[]))) ?? null }];
    }
    if (found.id === "lifecycle" && operation === "end" && isOwner) {
      setImmediate(() => onEnd?.());
      return [200, { result: null }];
    }
    const known = found.id === "goal" ? goalOperations : { ...ownOperations, ...profileGuard.operations(isOwner) };
    const ownOperation = operation && known[operation];
    if (ownOperation) return [200, { result: (await ownOperation(...(given as never[]))) ?? null }];
    if (found.route === "sendMessage" && isOfNobodyHere(body)) {
      const { prompt: userMessage, context, ...request } = body as unknown as ExternalTurn;
      const { id: triggerId, actor } = context.trigger;
      const turn: RunRequest = { ...request, sessionId: found.id, userMessage, triggerId };
      await host.person.send(turn, { source: actor.id ?? "external" });
      return [200, null];
    }
    if (found.id === "profile") profileGuard.assertOpen(isOwner, body);
    const [name, args] = requestFor(found, await goals.ofSession(body), url.searchParams);
    const { operationId } = {
      ...(found.id === "automation" && (given[0] as object)),
      ...body,
    } as Partial<CoreOperation>;
    const result = await onceFor(operationId, () => ask(page, name, args));
    if (found.route === "operation") return [200, { result }];
    return [200, found.route === "messagePage" ? pageOfCore(result as SDKMessagePage) : result];
  }

  const lines = new WebSocketServer({ noServer: true, handleProtocols: () => coreSocket.protocol });
  async function listen({ port, identity }: { port?: number | undefined; identity?: CoreOptions["identity"] }) {
    const service = await startLoopbackServer(
      async (request, response) => sendJson(response, ...(await answer(request))),
      { port, ...(identity && { identity }), explain: (error) => refusalOf(error as Error & { code?: string }) },
    );
    service.server.on("upgrade", (request, socket, head) => {
      if (!isKnown(request) || request.url !== coreSocket.path) return socket.destroy();
      lines.handleUpgrade(request, socket, head, (line) => {
        guests.set(line, request);
        line.on("close", () => guests.delete(line));
        events.serve(line);
      });
    });
    return service;
  }
  const service = await listen({ port, identity });
  const shared = sharedIdentity === identity ? service : await listen({ identity: sharedIdentity });

  return {
    url: service.url,
    token,
    coreId,
    sharing,
    /** As somebody who works at the Core itself. */
    page,
    /** What one of its runs needs of the desktop that has written to the session last. */
    askDesktop: events.askDesktop,
    /** Every line breaks without a word. */
    breakLines: () => lines.clients.forEach((socket) => socket.terminate()),
    async close(): Promise<void> {
      await Promise.all([service.close(), ...(shared === service ? [] : [shared.close()])]);
      const ended = new Promise<void>((resolve) => desktop.application.onEnded(resolve));
      desktop.application.quit();
      await ended;
      ownership.giveUp();
    },
  };
}

/** A messenger's chat has asked, or another program. */
interface ExternalTurn extends Omit<AgentSendRequest, "userMessage" | "sessionId"> {
  prompt: string;
  context: { trigger: { id: string; actor: { type: string; id?: string } } };
}
const isOfNobodyHere = ({ context }: Partial<ExternalTurn>) => context?.trigger.actor.type === "external";

const ask = (page: MemoryPage, name: RequestName, args: readonly unknown[]) =>
  (page.call as (name: RequestName, ...args: readonly unknown[]) => Promise<unknown>)(name, ...args);

/** A Core names the place after its last message. */
const pageOfCore = ({ endIndex, issues = [], ...page }: SDKMessagePage) => ({
  ...page,
  endIndex: endIndex + 1,
  issues,
});

const refusalOf = ({ message, code }: Error & { code?: string }): CoreRefusal =>
  code === REFUSES_CHAT
    ? { error: { version: 1, disposition: "rejected", code, message } }
    : { error: message, ...(code && { code }) };
