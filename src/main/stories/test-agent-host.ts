/** The whole host on a desktop in memory, with a scripted provider and one agent session, driven as a page drives it. */
import { randomUUID } from "node:crypto";
import { mkdtempSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop, type MemoryPage } from "@riziro/desktop/memory";
import { layoutOf } from "@riziro/storage/root";
import { finishSoon } from "@riziro/storage/work";
import { coreScopeKey } from "@riziro/shared/core-target";
import { messageCatalog, type AgentStreamPayload, type RequestName } from "@riziro/shared/messages";
import type { RiziroEvent, RunCompletion } from "@riziro/shared/messages";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { vi } from "vitest";
import { startCore } from "../../../tools/core";
import { removeFolder } from "../../../tools/testing/remove-folder";
import { groundBesideCore, trialGround } from "../../../tools/testing/trial-ground";
import { startModelProvider, type ModelProviderOptions } from "../../../tools/model-provider";
import { needs } from "../../../tools/testing/needs";
import { knowsLinks, runsClaude, slowness } from "../../../tools/testing/wine";
import { createHost } from "../app";
import { buildShadowThread } from "../../../tools/testing/shadow-thread";
import { createRuns, type Runs } from "../agents/runs";
import { copyFolder } from "../../../tools/testing/copy-folder";

export const KEY = "sk-scripted-0123456789";
export const MODEL = "riziro-small";

/** How each turn has ended, for all that this page has heard. */
export const endsHeardBy = (page: MemoryPage): RunCompletion[] =>
  page
    .received("agent:stream:event")
    .flatMap(([{ payload }]) => (payload.kind === "run_complete" ? [payload.completion] : []));

/** A path as it stands in the body of a request. */
export const inJson = (path: string): string => JSON.stringify(path).slice(1, -1);

export type AgentHost = Awaited<ReturnType<typeof startAgentHost>>;

/** With `ON_CORE` a Core on this machine has the data, and the host works with it. */
async function startCoreHere(root: string, shadowThreadProgram: string) {
  const core = await startCore({ root, token: "t0ken", coreId: "here", shadowThreadProgram });
  const { localCorePath } = layoutOf(root);
  const port = Number(new URL(core.url).port);
  writeFileSync(localCorePath, JSON.stringify({ version: 1, pid: process.pid, port, token: "t0ken", coreId: "here" }));
  return { ground: groundBesideCore(root), close: core.close };
}

/** The desktop's host is made after that of its Core. */
const placeOfHostWithData = () => (process.env.ON_CORE ? -2 : -1);
/** The runs of the host that has the data. The test has put a spy on `../runs`. */
export const runsAtWork = () => vi.mocked(createRuns).mock.results.at(placeOfHostWithData())!.value as Runs;
export const portsAtWork = () => vi.mocked(createRuns).mock.calls.at(placeOfHostWithData())![0];

/** Says with each request for whom it is meant, as the bridge of a real page does. */
function withScope(page: MemoryPage): MemoryPage {
  const call = page.call as (name: RequestName, ...args: unknown[]) => Promise<unknown>;
  return {
    ...page,
    async call(name: RequestName, ...args: unknown[]) {
      const { core } = messageCatalog[name];
      if (!core || core.scopeAt !== undefined) return call(name, ...args);
      const { currentId: targetId, generation } = await page.call("core-target:list");
      return call(name, ...args, { [coreScopeKey]: { targetId, generation } });
    },
  } as MemoryPage;
}

async function startHost(root: string, hasKeychain = false) {
  const desktop = createMemoryDesktop({ missing: hasKeychain ? [] : [["secure-storage", "没有钥匙串"]] });
  const shadowThreadProgram = await buildShadowThread(join(root, ".."));
  const core = process.env.ON_CORE ? await startCoreHere(root, shadowThreadProgram) : undefined;
  await createHost({ ground: core?.ground ?? trialGround(root), desktop, shadowThreadProgram }).start();
  const ended = new Promise<void>((resolve) => desktop.application.onEnded(resolve));
  const { page } = desktop.windows.all()[0]!;
  page.notify("settings:renderer-ready");
  await until(async () => (await page.call("core-target:list")).targets[0]!.status === "connected");
  return {
    desktop,
    page: core ? withScope(page) : page,
    async quit(): Promise<void> {
      desktop.application.quit();
      await ended;
      // As the program does when it gives up its root. Later it would write over what the next host has written.
      finishSoon();
      await core?.close();
    },
  };
}

export interface AgentHostOptions {
  /** Where the host's own folder is made. */
  parent?: string;
  /** The session works in a project: this folder, or a new and empty one. */
  project?: string | true;
  /** Some names tell their window, as "riziro-64k" does. */
  model?: string;
  answer?: ModelProviderOptions["answer"];
  /** Puts what others have left into the host's folder, before its first start. */
  moveIn?(root: string): void;
  /** Each start has a new one. Without it a key that lies beside the data guards its secrets. */
  hasKeychain?: true;
}

export const needsRuntime = (runtime: AgentRuntime) => needs(runtime !== "claude" || runsClaude, "Claude");

export async function startAgentHost(runtime: AgentRuntime, options: AgentHostOptions = {}) {
  needsRuntime(runtime);
  needs(!process.env.ON_CORE || knowsLinks, "link between folders");
  const { parent = tmpdir(), model = MODEL, answer, hasKeychain } = options;
  const folder = mkdtempSync(join(parent, "riziro-agent-"));
  const root = join(folder, "root");
  options.moveIn?.(root);
  const provider = await startModelProvider({
    key: KEY,
    answer,
    ...(options.model && { models: [{ id: model, name: model }] }),
  });
  let host = await startHost(root, hasKeychain);

  const channel = await host.page.call("channel:create", {
    name: "本机",
    provider: "anthropic-compatible",
    baseUrl: provider.url,
    apiKey: KEY,
    enabled: true,
    models: [{ id: model, name: model, enabled: true }],
  });
  const rootPath = options.project === true ? mkdtempSync(join(folder, "project-")) : options.project;
  if (rootPath) await host.page.call("agent:open-project-workspace", { rootPath });
  const [workspace] = await host.page.call("agent:list-workspaces");
  const { id: sessionId } = await host.page.call(
    "agent:ensure-project-draft-session",
    workspace!.id,
    channel.id,
    model,
  );
  await host.page.call("agent:update-session-agent-runtime", sessionId, runtime);

  /** What a page has heard of the session since it was loaded. */
  const payloads = (page = host.page): AgentStreamPayload[] =>
    page.received("agent:stream:event").flatMap(([heard]) => (heard.sessionId === sessionId ? [heard.payload] : []));
  const events = <Type extends RiziroEvent["type"]>(type: Type) =>
    payloads().flatMap((payload) =>
      payload.kind === "riziro_event" && payload.event.type === type
        ? [payload.event as RiziroEvent & { type: Type }]
        : [],
    );

  /** Resolves when the host has taken the message, with a wait for the session to be free again. */
  async function send(
    userMessage: string,
    uuid: string = randomUUID(),
    modelId = model,
  ): Promise<{ end(): Promise<RunCompletion> }> {
    const before = events("run_idle").length;
    await host.page.call("agent:send-message", { sessionId, userMessage, channelId: channel.id, modelId, uuid });
    return {
      async end() {
        await until(() => events("run_idle").length > before);
        const completion = endsHeardBy(host.page).at(-1)!;
        if (!process.env.ON_CORE) return completion;
        // A Core's are read where they are.
        const messages = await log();
        return { ...completion, messages: messages.slice(messages.findIndex((message) => message.uuid === uuid)) };
      },
    };
  }
  const log = async () => (await host.page.call("agent:get-sdk-messages", sessionId, { tail: 200 })).messages;

  return {
    sessionId,
    channelId: channel.id,
    provider,
    layout: layoutOf(root),
    workspace: workspace!,
    cwd: workspace!.rootPath ?? join(layoutOf(root).agentWorkspacesDir, workspace!.slug, "sessions", sessionId),
    get page() {
      return host.page;
    },
    get desktop() {
      return host.desktop;
    },
    payloads,
    events,
    send,
    turn: async (userMessage: string) => (await send(userMessage)).end(),
    log,
    record: async () => (await host.page.call("agent:get-session-meta", sessionId))!,
    /** The bodies of the agent's own requests, without those for a title. */
    asked: () =>
      provider.requests.map(({ body }) => JSON.stringify(body)).filter((body) => body.includes('"tools":[{')),

    /** With `isKilled` the next host finds the disk as it is at this moment, without what a quit would write. */
    async restart({ isKilled = false } = {}) {
      const frozen = join(folder, "frozen");
      if (isKilled) freeze(root, frozen);
      await host.quit();
      if (isKilled) {
        await removeFolder(root);
        renameSync(frozen, root);
        // That of this very process.
        rmSync(layoutOf(root).executionLockDir, { recursive: true, force: true });
      }
      host = await startHost(root, hasKeychain);
    },
    async end() {
      await host.quit();
      await provider.close();
      await removeFolder(folder);
    },
  };
}

/**
 * This host stands still meanwhile, but other threads do not: what one of them moves can be missing at its old place and
 * at its new one. So a copy counts if nothing has left its place while it was made.
 */
function freeze(root: string, copy: string): void {
  const places = () =>
    readdirSync(root, { recursive: true, withFileTypes: true }).map(({ parentPath, name }) => join(parentPath, name));
  for (let attempt = 1; ; attempt++) {
    try {
      const before = places();
      copyFolder(root, copy);
      const after = new Set(places());
      if (before.every((place) => after.has(place))) return;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    }
    if (attempt === 50) throw new Error("The folder never stands still");
    rmSync(copy, { recursive: true, force: true });
  }
}

export const until = <Value>(condition: () => Value | Promise<Value>) =>
  vi.waitUntil(condition, { timeout: 100_000 * slowness, interval: 20 });

/** Takes a session back to one of its messages, or to its beginning, with the files that it has changed since. */
export async function rewind({ page }: Pick<AgentHost, "page">, sessionId: string, messageUuid?: string) {
  const target = messageUuid ? { kind: "message" as const, messageUuid } : { kind: "session-start" as const };
  const { plan } = await page.call("agent:rewind-prepare", { sessionId, target, mode: "both" });
  const { planId, revision: expectedRevision } = plan;
  return (await page.call("agent:rewind-execute", { sessionId, planId, expectedRevision })).status;
}
