/**
 * A Core for trials: this project's own host without windows, in a root of its own, behind the protocol of Cores. What
 * it answers is real: its agents work on its files. But it takes and gives only what the protocol names (`wire`).
 */
import type { IncomingMessage } from "node:http";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import type { DesktopRuntime, SecureStorage } from "@riziro/desktop";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { createRootOwnership } from "@riziro/storage/root";
import type { AgentSendRequest } from "@riziro/shared/messages";
import { WebSocketServer, type WebSocket } from "ws";
import { createHost } from "../../src/main/app";
import type { RunRequest } from "../../src/main/agents/runs";
import { sendJson, startLoopbackServer } from "../testing/loopback-server";
import { createChatRemains } from "./chat-remains";
import { trialGround } from "../testing/trial-ground";
import { createAutomationCare } from "./automation-care";
import { createAccountOperations } from "./account";
import { createChatRequests, REFUSES_CHAT } from "./chat-requests";
import { createChats } from "./chats";
import { createEvents } from "./events";
import { folderOperations } from "./folders";
import { createGoalWorks } from "./goals";
import { createMasterSkills } from "./master-skills";
import { askAsPage, capabilities, createAutomationWorks, createWorks, follow, type Works } from "./operations";
import { createProfileGuard } from "./profile-guard";
import { createSharing } from "./sharing";
import { OWN_PLACES, PROTOCOL, readGiven, readOperation, readQuery, routeOf, WireError, writeAnswer } from "./wire";
import type { OperationCall } from "./wire";

export interface CoreOptions {
  /** Where its data lies. */
  root: string;
  token: string;
  coreId: string;
  port?: number;
  /** Key and certificate in PEM. Then it speaks TLS. */
  identity?: { key: string; cert: string };
  /** Key and certificate for others than its owner, at an address of their own. */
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
  const chats = createChats(page, ground.layout.conversationsDir);
  const events = createEvents({ page, coreId, chatState: chats.state });
  host.toolServers.push(...events.lentTo(host.toolServers.splice(0)));
  const chatRequests = createChatRequests(page, join(root, "core-chat-requests.json"), chats.begin);
  const works: Works = {
    ...createWorks(page),
    ...folderOperations,
    ...chats.works,
    ...chatRequests.operations,
    ...createChatRemains(page, ground.layout.attachmentsDir, chatRequests),
    ...createMasterSkills(ground.layout),
    "agent:get-pending-requests": events.pendingRequests,
  };
  /** Where the same word means another thing. */
  const placeWorks: Readonly<Record<string, Works>> = {
    goal: createGoalWorks(page),
    automation: { ...createAutomationWorks(page), ...createAutomationCare(page) } as Works,
  };
  const accountWorks: Works = createAccountOperations(page, host.account.session);
  const profileGuard = createProfileGuard();
  const who = {
    protocolVersion: PROTOCOL.version,
    version,
    coreId,
    capabilities: capabilities().filter((each) => !without.includes(each)),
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
    const { route, id } = found;
    if (route !== "POST /connection/pair" && !isKnown(request)) return [401, { error: "Core Token 无效" }];
    const isOwner = request.headers.authorization === `Bearer ${token}`;
    const body = request.method === "POST" ? await json(request) : readQuery(url.search);
    if (route === "operation") return [200, { result: (await operate(id, body, isOwner)) ?? null }];

    const given = readGiven(route, body);
    if (route === "GET /identity") return [200, who];
    if (route === "POST /connection/pair") {
      const granted = sharing.accept(given as never);
      return granted ? [200, granted] : [410, { error: "invitation is used up" }];
    }
    const { context } = given as Partial<ExternalTurn>;
    if (context?.trigger.actor.type === "external") return [200, await takeOn(id, given as unknown as ExternalTurn)];
    const result = await follow(page, { route, id, given });
    return result === undefined && route.endsWith("preview") ? [415, { error: "not previewable" }] : [200, result];
  }

  async function operate(place: string, body: unknown, isOwner: boolean): Promise<unknown> {
    if (OWN_PLACES.includes(place)) return ownPlace(place, body as OperationCall, isOwner);
    const call = readOperation(place, body);
    const { operation, args, operationId = operationIdIn(args), profilePassword } = call;
    const guard = profileGuard.operations(isOwner)[operation];
    if (guard) return guard(...(args as [string]));
    if (place === "profile") profileGuard.assertOpen(isOwner, profilePassword);
    const work = placeWorks[place]?.[operation] ?? works[operation];
    const answer = await onceFor(operationId, async () =>
      work ? work(...(args.map((argument) => argument ?? undefined) as never[])) : askAsPage(page, call),
    );
    return writeAnswer(operation, answer);
  }

  /** What only its owner may ask. */
  async function ownPlace(place: string, { operation, args = [] }: OperationCall, isOwner: boolean): Promise<unknown> {
    if (!isOwner) throw new WireError(`${place} is the owner's affair`);
    if (place === "sharing") {
      const result = sharing.run(operation, args);
      for (const [line, guest] of guests) if (!isKnown(guest)) line.terminate();
      return result;
    }
    if (place === "lifecycle") return void setImmediate(() => onEnd?.());
    const work = accountWorks[operation];
    if (!work) throw new WireError(`unsupported operation: ${operation}`);
    return work(...(args.map((each) => each ?? undefined) as never[]));
  }

  /** A messenger's chat has asked, or another program: nobody here. */
  async function takeOn(sessionId: string, { prompt: userMessage, context, ...request }: ExternalTurn) {
    const { id: triggerId, actor } = context.trigger;
    const turn: RunRequest = { ...request, sessionId, userMessage, triggerId };
    await host.person.send(turn, { source: actor.id ?? "external" });
    return { accepted: true, sessionId };
  }

  const lines = new WebSocketServer({ noServer: true, handleProtocols: () => PROTOCOL.socket.name });
  async function listen({ port, identity }: { port?: number | undefined; identity?: CoreOptions["identity"] }) {
    const service = await startLoopbackServer(
      async (request, response) => sendJson(response, ...(await answer(request))),
      { port, ...(identity && { identity }), explain: (error) => refusalOf(error as Error & { code?: string }) },
    );
    service.server.on("upgrade", (request, socket, head) => {
      if (!isKnown(request) || request.url !== PROTOCOL.socket.path) return socket.destroy();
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

interface ExternalTurn extends Omit<AgentSendRequest, "userMessage" | "sessionId"> {
  prompt: string;
  context: { trigger: { id: string; actor: { type: string; id?: string } } };
}

/** Changes of automations name themselves among what they bring. */
const operationIdIn = ([given]: readonly unknown[]): string | undefined =>
  (given as { operationId?: string } | null | undefined)?.operationId;

function refusalOf(error: Error & { code?: string }) {
  const { message, code } = error;
  // Nothing that goes on here: a desktop does not keep to the protocol.
  if (error instanceof WireError) console.error("[Core] refused:", message);
  return code === REFUSES_CHAT
    ? { error: { version: 1, disposition: "rejected", code, message } }
    : { error: message, ...(code && { code }) };
}
