/*
 * Creates the plugin system and the host that plugins speak to. The host is put together from four
 * groups of functions, for models, conversations, workspaces and agent sessions, each typed by the
 * ports it supplies. Several of them choose between this desktop's own data and a Core, depending
 * on the window or session. Plugins may also route models, and these choices are kept under
 * prefixed ids that are forgotten or copied along with the conversation or session.
 */
import { join } from "node:path";
import { escapeMarkup } from "@riziro/agent-core/markup";
import { generateText, openModel } from "@riziro/model-client";
import { rootPlaces } from "@riziro/storage/root";
import { isMainReply, promptTextOf, replyText } from "@riziro/shared/agent-messages";
import type { WorkspaceCapabilities } from "@riziro/shared/messages";
import { waitingSessions } from "@riziro/shared/permissions";
import { presetReferenceTo } from "@riziro/shared/presets";
import { usableModels } from "@riziro/shared/providers";
import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import { version } from "../../../package.json";
import type { AskForWindow } from "../outside/core/ask-core";
import { readWholeMessages } from "../outside/core/export-markdown";
import type { SharedWork } from "../outside/core/without-window/shared-work";
import { createPlugins, type HostPorts } from "../outside/plugins";
import type { Areas } from "./areas";

interface PluginsNeeds {
  shared: SharedWork;
  capabilitiesOf(workspaceSlug: string): Promise<WorkspaceCapabilities>;
}

export function wirePlugins(areas: Areas, needs: PluginsNeeds): void {
  const { layout, desktop, secrets, builtDirectory, startup, quit, carried } = areas;
  const { shell, services, chat, sessions, runs } = areas;
  const plugins = createPlugins({
    desktop,
    paths: { ...layout, bridge: join(builtDirectory, "plugin-bridge.js") },
    applicationVersion: version,
    secrets,
    http: services.channels.http,
    // Looked up at each call, because the primary window can be closed and opened again.
    mainWindow: () => shell.appWindows.primary()?.window,
    openLinksOf: shell.openLinksOf,
    isDark: shell.skins.isDarkThemeActive,
    nameOfWorkspace: (id) => sessions.getWorkspace(id)?.name,
    host: { ...models(areas), ...conversations(areas), ...workspaces(areas, needs), ...agentSessions(areas, needs) },
  });
  shell.onThemeChanged(() => void plugins.themeChanged());
  runs.addTools({ name: "plugins", toolsFor: plugins.toolsFor });
  // The prefix keeps agent sessions and chats apart in one store. The same prefixes have to be
  // used when choices are forgotten or copied, or the entries would not be found.
  runs.routeModels((sessionId, ...choice) => plugins.routeModel(`agent:${sessionId}`, ...choice));
  chat.routeModels((conversationId, chosen) => plugins.routeModel(`chat:${conversationId}`, chosen));
  chat.addConversationData((id) => plugins.forgetConversation(`chat:${id}`));
  // The choice of a model is not in the session's log, so a fork has to copy it and a removal has
  // to drop it explicitly.
  sessions.addSessionData({
    kind: "插件路由",
    onMove: "stays",
    remove: async ({ id }) => plugins.forgetConversation(`agent:${id}`),
    onFork: ({ sourceSessionId, newSessionId }) =>
      plugins.copyRouting(`agent:${sourceSessionId}`, `agent:${newSessionId}`),
    comesFrom: { outlivesTurns: "the person has set up the plugins that choose a model" },
  });
  startup.push(
    { label: "pluginRouting", kind: "after-start", run: plugins.prepareRouting },
    { label: "showFloatingPlugins", kind: "after-start", afterMs: 1000, run: plugins.start },
  );
  carried.documents.push(
    {
      place: rootPlaces.pluginsDir,
      isFolder: true,
      // The packed folder is merged together with its index, which is fetched from beside it.
      merge: async (packed, { beside, warn }) =>
        plugins.merge(packed as string, await beside(rootPlaces.pluginsIndexPath.path), warn),
    },
    // The index has been read with the folder.
    { place: rootPlaces.pluginsIndexPath, merge: () => false },
    { place: rootPlaces.pluginDataDir, isFolder: true, merge: (packed) => plugins.mergeData(packed as string) },
  );
  quit.flush.push({ label: "pluginStorage", run: plugins.flush });
}

/** What plugins may reach through the host, by the ports of `plugins/operations`. */
type Some<Names extends keyof HostPorts> = Pick<HostPorts, Names>;

/**
 * Gives plugins the use of models, while the answer about keys says only whether one is set.
 */
function models({ services, shell }: Areas): Some<"channels" | "openModel" | "providerSecrets" | "showWhereToEnter"> {
  const { channels, models } = services;
  return {
    channels: channels.store.list,
    // The model is opened once, and the returned function can then put any number of questions to
    // it.
    openModel(...chosen) {
      const model = openModel(models, ...chosen);
      return (question) => generateText(channels.http, model, question);
    },
    // Several channels may share a provider, so one with a key is enough. For example, a channel
    // with an empty key followed by one with a key gives true, and a further empty one leaves it
    // true.
    providerSecrets() {
      const isSet = new Map<string, boolean>();
      for (const { provider, apiKey } of channels.store.list()) {
        isSet.set(provider, Boolean(isSet.get(provider)) || apiKey !== "");
      }
      return [...isSet].map(([providerId, isSet]) => ({ providerId, field: "apiKey", isSet }));
    },
    showWhereToEnter: () => shell.appWindows.primary()?.window.send("plugin:key-wanted"),
  };
}

/**
 * Reads messages for plugins in one plain form of id, role and text, from a Core if the window
 * works on one and otherwise from this desktop.
 */
function conversations({ chat, core, sessions, services }: Areas): Some<"latestMessages" | "extractText"> {
  // An unknown conversation gives an empty result instead of being read.
  async function chatMessages(id: string, askCore: AskForWindow | undefined) {
    if (askCore) return askCore("chat:get-branch", id);
    return chat.conversations.getConversationMeta(id) && chat.conversations.getConversationBranchFull(id);
  }
  // Long texts may be stored apart from their messages, so both ways fill them in before the
  // messages are returned.
  async function agentMessages(id: string, most: number, askCore: AskForWindow | undefined) {
    if (askCore) return readWholeMessages(askCore, id, most);
    if (!sessions.getSession(id)) return undefined;
    // Only the last messages are read, not the whole log.
    const { messages } = await sessions.readPage(id, { tail: most });
    return Promise.all(messages.map((message) => sessions.withWholeTexts(message, id)));
  }

  // The Core resolves a message against an expected revision, so the current one is fetched first
  // with the smallest page, a tail of one.
  async function agentMessage(id: string, uuid: string, askCore: AskForWindow | undefined) {
    if (!askCore) return sessions.getSession(id) && sessions.findMessage(id, uuid);
    const { revision = "" } = await askCore("agent:get-sdk-messages", id, { tail: 1 });
    const wanted = { messageUuid: uuid, expectedRevision: revision };
    return (await askCore("agent:resolve-message-payload", id, wanted)).message;
  }

  return {
    extractText: services.documents.extractText,
    // Without a window there is no selection to follow, and the desktop's own data is read. An
    // unknown chat or session gives undefined, but a chosen message that is not found gives an
    // empty list.
    async latestMessages({ kind, sessionId, messageId }, most, window) {
      const isOnCore = window && core.targets.selection(window.id).owner !== "desktop";
      const askCore = isOnCore ? core.askFor(window) : undefined;
      // A chosen id is filtered for before the cut, so an old message is still found. With no id,
      // a limit of 2 on five messages leaves the fourth and fifth.
      if (kind === "chat") {
        return (await chatMessages(sessionId, askCore))
          ?.filter(({ id }) => !messageId || id === messageId)
          .slice(-most)
          .map(({ id, role, content }) => ({ id, role, text: content }));
      }
      // A message that the person has chosen may lie far back.
      const found = messageId
        ? [await agentMessage(sessionId, messageId, askCore)]
        : await agentMessages(sessionId, most, askCore);
      // Messages without an id or without text are dropped, so the result may hold fewer than were
      // asked for. The prompt text is tried first, then the reply, and a reply counts only if it
      // belongs to the main conversation.
      return found?.flatMap((message) => {
        if (!message?.uuid) return [];
        const text = promptTextOf(message) ?? (isMainReply(message) ? replyText([message]) : "");
        return text ? [{ id: message.uuid, role: message.type, text }] : [];
      });
    },
  };
}

/**
 * Answers what belongs to a workspace and which of its files plugins may read or change.
 */
function workspaces(
  { core, sessions, files, agentSetup }: Areas,
  needs: PluginsNeeds,
): Some<
  | "listWorkspaces"
  | "folderOfWorkspace"
  | "fileCheck"
  | "changeCheck"
  | "capabilitiesOf"
  | "isSessionOf"
  | "coreHasData"
  | "tellAgent"
> {
  return {
    listWorkspaces: sessions.listWorkspaces,
    // A project workspace works in the person's own folder, any other in a folder below its
    // configuration.
    folderOfWorkspace(id) {
      const workspace = sessions.getWorkspace(id);
      if (!workspace) return undefined;
      const { mode, rootPath, configDir } = sessions.storageOf(workspace);
      return mode === "project" ? rootPath : join(configDir, "workspace-files");
    },
    fileCheck: files.safetyCheck,
    // Changing is stricter than reading: the path must pass the safety check and must not be one
    // that is kept. Both checks are prepared once, and the returned function can then test many
    // paths without waiting.
    async changeCheck() {
      const [isSafe, isKept] = await Promise.all([files.safetyCheck(), files.keptCheck()]);
      return (real) => isSafe(real) && !isKept(real);
    },
    // Reduced to ids, slugs and names, with disabled servers left out.
    async capabilitiesOf(id) {
      const { slug } = sessions.getWorkspace(id) ?? { slug: "" };
      const { skills, mcpServers } = await needs.capabilitiesOf(slug);
      return {
        presets: agentSetup.presets.usableIn(slug).map((preset) => preset.id),
        skills: skills.map((skill) => skill.slug),
        services: mcpServers.filter(({ enabled }) => enabled).map(({ name }) => name),
      };
    },
    coreHasData: core.hasData,
    // Escaped first, so that markup in a plugin's text reaches the agent as plain characters.
    tellAgent: (sessionId, text) => sessions.news.add(sessionId, { text: escapeMarkup(text) }),
    // An unknown session belongs to no workspace, so the answer is false.
    isSessionOf: (sessionId, workspaceId) => sessions.getSession(sessionId)?.workspaceId === workspaceId,
  };
}

/**
 * Uses the shared work for sessions and runs, so plugins go through the same functions as the
 * other clients without a window.
 */
function agentSessions(
  { core, agentSetup: { presets }, services }: Areas,
  { shared: { sessions, runs, person } }: PluginsNeeds,
): Some<"sessions" | "presets" | "activity" | "canUseModel" | "stop"> {
  return {
    sessions,
    presets: {
      usableIn: (workspaceId) => presets.usableIn(sessions.getWorkspace(workspaceId)?.slug ?? ""),
      choose: core.either(
        async (sessionId, { id }, expectedRevision) => presets.choose(sessionId, id, { expectedRevision }),
        (sessionId, preset, expectedRevision) =>
          core.localCore.ask(
            "agent:rebind-session-preset-reference",
            sessionId,
            presetReferenceTo(preset),
            expectedRevision,
          ),
      ),
    },
    // Pending requests are read once for the returned function, while running is checked at each
    // call. Waiting is therefore a snapshot, and a session that is not running has no activity
    // even if a request is still listed.
    async activity() {
      const waiting = waitingSessions(await person.pendingRequests());
      return (id) => (runs.isRunning(id) ? (waiting.has(id) ? "waiting" : "running") : undefined);
    },
    // A channel that is not found or has no usable models gives false, never undefined.
    canUseModel({ channelId, agentRuntime }, modelId) {
      const usable = usableModels(services.channels.store.find(channelId ?? ""), normalizeAgentRuntime(agentRuntime));
      return usable?.some(({ id }) => id === modelId) === true;
    },
    stop: (id) => person.stop(id),
  };
}
