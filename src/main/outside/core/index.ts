/**
 * Sessions, chat and planning can live on another machine, with a Core. Each window works with this desktop or with one
 * Core, and nothing of either is ever taken for the other's:
 *
 *     page → answered-by-owner (scope) → its handler here, or ask-core (capability, names, wire) → connection
 *     connection → heard (names, and which window) → the windows of that Core
 *     phones, chats, other programs → without-window → ask-core
 *     connection → host-requests → what only this desktop has
 *
 * A message's row says whether a Core may serve it, and `shared/core/families` what goes for all of its family. `wire` has for
 * each how it is asked of a Core, whose protocol others speak too, and how the answer becomes what the page expects. What a
 * feature does on this desktop for a Core's data, it adds with `answerOnDesktop`. Dialogs open here, and what people choose
 * in them goes along with the request.
 *
 * `targets` knows where each Core answers, and finds it again when it was gone. An invitation leads to one (`pairing`), or
 * it is brought to a host over SSH (`ssh`, `environments`). The one on this machine (`local-core`) works with this desktop's
 * own data: whoever holds the root's lock has it. A killed one is started again, one that the person keeps running starts
 * with the desktop, and one that ends gives the data back. Meanwhile the sign-in at the team account is its own (`account`).
 */
import type { AgentTool } from "@riziro/agent-core/contract";
import type { DesktopRuntime, DesktopWindow, PageMessages, PageRequest } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import type { ConfigLayout, RootOwnership } from "@riziro/storage/root";
import { createLate } from "@riziro/storage/work";
import type { CoreChatState, CoreSnapshot, NumberedEvent } from "@riziro/shared/core";
import {
  isCoreSessionId,
  parseCoreSessionId,
  type CoreTarget,
  type CoreTargetSnapshot,
} from "@riziro/shared/core-target";
import type { AgentGoal } from "@riziro/shared/goals";
import {
  type AnswerOf,
  type ChatSendRequest,
  type FolderUploadRequest,
  type RiziroEvent,
  type RunInitiator,
  type UploadedFolder,
} from "@riziro/shared/messages";
import type { RunStream } from "../../agents/runs";
import type { AccountKeeper } from "../../models/account";
import type { ChannelKeeper, ChannelLogin } from "../../models/channels";
import { createCoreAccount } from "./account";
import { answeredByOwner, type AnswerListeners, type DesktopAnswers } from "./answered-by-owner";
import { askingFor, type AskForWindow } from "./ask-core";
import { createAskedCore, type AskedCore } from "./without-window/asked-core";
import { createCoresElsewhere, type CoresElsewhere } from "./without-window/elsewhere";
import { keeperOfLogin } from "./channel-logins";
import { exportMarkdownOf, type SaveMarkdown } from "./export-markdown";
import { createAutomationMaintenance } from "./automation-maintenance";
import { borrowAttachment, createBorrowing, type CoreReadings } from "./files/borrowed-file";
import { createRecentReadings } from "./files/recent-readings";
import { createChosenFiles, type FolderContent } from "./files/chosen-files";
import { createStagedFiles, stagedFilesDir } from "./files/staged-files";
import { createHints } from "./hints";
import { createHostRequests } from "./host-requests";
import { createLending } from "./host-requests/lending";
import { sessionNameFor, withPageNames, type NamedCore } from "./names";
import { keepNewsApart } from "./heard/news";
import { createCoreProgram, type CoreProgramPorts } from "./local-core/program";
import { pairCore } from "./pairing";
import { createProfileAccess } from "./profile-access";
import { relayEvent } from "./heard/relay";
import { createCoreReplies } from "./heard/replies";
import { createCoreRuns, type CoreRuns } from "./heard/runs";
import { markSelection } from "./selection";
import { createCoreTargets, type CoreTargetManager } from "./targets";

export type { AskedCore } from "./without-window/asked-core";
export type { SharedGoals, SharedPerson, SharedRuns, SharedSessions, TextMessage } from "./without-window/shared-work";

/** What is there only when the features are connected. */
interface CoreSurroundings extends Pick<CoreProgramPorts, "findProgram" | "listWork" | "flush" | "prepare"> {
  http(identityPin?: string): HttpClient;
  /** Where a Core says that it can be reached in the local network. */
  discover(core: { coreId: string; pin: string }): Promise<readonly string[]>;
  otherWindows(): readonly DesktopWindow[];
  accountChanged(): void;
  saveMarkdown: SaveMarkdown;
  readFolder(path: string): Promise<FolderContent>;
  /** For the turns of one target's sessions. */
  openStream(targetId: string, isActive: (sessionId: string) => boolean): RunStream;
}

type CoreEventListener = (targetId: string, event: NumberedEvent) => void;

type LentTools = (place: { sessionId: string; cwd: string; initiator: RunInitiator }) => readonly AgentTool[];

export interface Core {
  targets: CoreTargetManager;
  /** With what somebody has passed on: a link, or a text that holds one. */
  pair(invitation: string, tunnelUrl?: string): Promise<CoreTarget>;
  uploadFolder(request: FolderUploadRequest, window: DesktopWindow): Promise<UploadedFolder | null>;
  listTargets(windowId?: string): CoreTargetSnapshot;
  /**
   * While true, a Core on this machine works with this desktop's data. Whoever only reads or stores something need not ask:
   * the stores refuse by themselves. Another machine's Core has data of its own: what this desktop has begun goes on beside it.
   */
  hasData(): boolean;
  /** For what somebody has to do in any case: done here, or by the Core on this machine while that has the data. */
  either<Args extends unknown[], Mine, Theirs>(
    mine: (...args: Args) => Mine,
    theirs: (...args: Args) => Theirs,
  ): (...args: Args) => Mine | Theirs;
  /** The session's turns run on a Core, this machine's or another's. */
  runs(sessionId: string): boolean;
  /** The one on this machine. */
  localCore: AskedCore;
  /** The one that has this session. */
  coreOf(sessionId: string): AskedCore;
  /** The Cores on other machines. */
  elsewhere: Pick<CoresElsewhere, "find" | "follow" | "accompany" | "isAskedHere">;
  /** Of the team account, while a Core on this machine has the data. */
  accountKeeper(): AccountKeeper | undefined;
  /** That Core has taken the data, or this desktop has it again, with what was written meanwhile. */
  onOwnerChanged(listener: () => void): void;
  /** A Core has started on this machine and asks for the data. */
  giveData(): Promise<void>;
  /** The messages on which all features register: what a Core may serve is answered by whoever owns the data. */
  answeredByOwner(messages: PageMessages): PageMessages;
  /** Tells the page that shows a session of a Core. */
  emitEvent(sessionId: string, event: RiziroEvent): void;
  /** What a feature does on this desktop although a Core owns the data, for which it asks. */
  answerOnDesktop(answers: DesktopAnswers): void;
  /** Hears what pages were answered, by a Core or by this desktop. */
  onAnswered(listeners: AnswerListeners): void;
  askFor(window: DesktopWindow): AskForWindow;
  /** As askFor, for who lets the person choose meanwhile: another Core than the present one is asked nothing. */
  askPresent(window: DesktopWindow): AskForWindow;
  keeperOfLogin(window: DesktopWindow, login: ChannelLogin): Promise<ChannelKeeper | undefined>;
  /** The agents of a Core may use them in the windows of their sessions. */
  lendTools(toolsFor: LentTools): void;
  /** Hears all that the Cores tell with which windows work, under the names that they use themselves. */
  follow(listener: CoreEventListener): void;
  connect(surroundings: CoreSurroundings): void;
}

export function createCore(layout: ConfigLayout, desktop: DesktopRuntime, ownership: RootOwnership): Core {
  const coreHasData = () => !ownership.isOurs;
  const surroundings = createLate<CoreSurroundings>("core, surroundings");
  const stagedFiles = createStagedFiles(stagedFilesDir());
  const readings: CoreReadings = createRecentReadings();
  const lentTools: LentTools[] = [];
  const runsOf = perTarget((targetId): CoreRuns => createCoreRuns((isActive) => openStream(targetId, isActive)));
  function openStream(targetId: string, isActive: (sessionId: string) => boolean): RunStream {
    const stream = surroundings.get().openStream(targetId, isActive);
    stream.follow(askedCoreOf(targetId).onRunEvent);
    if (targetId !== "local") elsewhere.listenTo(targetId);
    return stream;
  }
  const askedCoreOf = perTarget((targetId) =>
    createAskedCore({
      targets: targets.asFor(targetId),
      isRunning: (...asked) => runsOf(targetId).isRunning(...asked),
      askedHere: (...asked) => runsOf(targetId).askedBy(undefined, ...asked),
    }),
  );
  const listeners: CoreEventListener[] = [];
  const repliesOf = perTarget(createCoreReplies);
  /** Nobody else tells how its runs have ended. */
  function giveUp(targetId: string): void {
    runsOf(targetId).restore({ cursor: "", runs: [], pending: [] });
    askedCoreOf(targetId).giveUpUnknown();
  }
  const restoreChat = (targetId: string, core: NamedCore, chat: CoreChatState) =>
    repliesOf(targetId).restore((withPageNames(chat, core) as CoreChatState).activeRuns);
  const hints = createHints();
  const ownerListeners: (() => void)[] = [];
  const program = createCoreProgram({
    layout,
    ownership,
    http: () => surroundings.get().http(),
    findProgram: () => surroundings.get().findProgram(),
    listWork: () => surroundings.get().listWork(),
    flush: () => surroundings.get().flush(),
    prepare: () => surroundings.get().prepare(),
    changed() {
      ownerListeners.forEach((hear) => hear());
      if (!coreHasData()) giveUp("local");
      targets.localOwnerChanged();
    },
    startingChanged: () => targets.tellWindows(),
  });
  const targets = createCoreTargets({
    path: layout.coreTargetsPath,
    desktop,
    program,
    coreHasData,
    http: (identityPin) => surroundings.get().http(identityPin),
    discover: (core) => surroundings.get().discover(core),
    otherWindows: () => surroundings.get().otherWindows(),
    hear(targetId, core, event) {
      if (event.kind === "workspace_event") readings.forget();
      hints(targetId, event, () =>
        tellOfCore(() => {
          const windows = targets.windowsOf(targetId);
          const hearGoal = (goal: AgentGoal) => targetId !== "local" && elsewhere.hearGoal(targetId, goal);
          relayEvent(event, core, { windows, runs: runsOf(targetId), replies: repliesOf(targetId), hearGoal });
        }),
      );
      if (targetId === "local") askedCoreOf(targetId).onOtherEvent(event);
      if (targetId === "local" && /^(account|workspace)_event$/.test(event.kind)) account.hearOfChange();
      for (const listener of listeners) listener(targetId, event);
    },
    restore(targetId, core, snapshot) {
      repliesOf(targetId).forget();
      if (snapshot.chat) restoreChat(targetId, core, snapshot.chat);
      const named = withPageNames(snapshot, core) as CoreSnapshot;
      tellOfCore(() => runsOf(targetId).restore(named));
      askedCoreOf(targetId).giveUpUnknown();
      elsewhere.restoreGoals(targetId, named.goals ?? []);
    },
    restoreChat,
    removed(targetId) {
      giveUp(targetId);
      elsewhere.restoreGoals(targetId, []);
    },
    createHost(targetId, core) {
      const pageNameOf = (sessionId: string) => sessionNameFor(core, sessionId);
      return createHostRequests({
        coreId: core.coreId,
        stagedFiles,
        pageNameOf,
        isBoundRun: (sessionId, runId) => runsOf(targetId).isRunning(pageNameOf(sessionId), runId),
        toolsFor: (place) => lentTools.flatMap((toolsFor) => toolsFor({ ...place, initiator: "user" })),
        show: (request) => emitEvent(request.sessionId, request),
        // The one on this machine works with this desktop's own data.
        assertLent: async () => (targetId === "local" ? undefined : assertLent(targetId)),
      });
    },
  });
  const assertLent = createLending({ targets, dialogs: desktop.dialogs });
  const chosenFiles = createChosenFiles({
    targets,
    dialogs: desktop.dialogs,
    readFolder: (path) => surroundings.get().readFolder(path),
  });
  function emitEvent(sessionId: string, event: RiziroEvent): void {
    const coreId = parseCoreSessionId(sessionId)?.coreId;
    // Sessions of the Core on this machine have plain names.
    const targetId = coreId ? targets.targetOf(coreId) : "local";
    if (!targetId) return;
    const told = event.type === "preview_requested" ? { ...event, isCopy: true as const } : event;
    tellOfCore(() => runsOf(targetId).tell(sessionId, told));
  }
  const elsewhere = createCoresElsewhere({ targets, runsOf, askedCoreOf: (targetId) => askedCoreOf(targetId).core });
  const account = createCoreAccount({
    client: targets.localClient,
    changed: () => surroundings.get().accountChanged(),
  });
  const tellOfCore = keepNewsApart(desktop.messages, targets);
  const answerListeners: AnswerListeners = {};
  /** What a Core tells of the reply may come before its answer. */
  const askedHere =
    <Name extends "chat:send-message" | "chat:submit-request">(name: Name) =>
    async ({ window }: PageRequest, request: ChatSendRequest): Promise<AnswerOf<Name>> => {
      const takeBack = repliesOf(targets.selection(window.id).targetId).asked(request);
      try {
        return (await askingFor(targets, window.id)(name, request)) as AnswerOf<Name>;
      } catch (error) {
        takeBack();
        throw error;
      }
    };
  const desktopAnswers: DesktopAnswers = {
    ...createProfileAccess(targets),
    ...chosenFiles.answers,
    ...createAutomationMaintenance(targets),
    "agent:send-message": ({ window }, message) =>
      runsOf(targets.selection(window.id).targetId).askedBy(window, message.sessionId, () =>
        askingFor(targets, window.id)("agent:send-message", message),
      ),
    "agent:goal-start": ({ window }, sessionId, ...goal) =>
      runsOf(targets.selection(window.id).targetId).askedBy(undefined, sessionId, () =>
        askingFor(targets, window.id)("agent:goal-start", sessionId, ...goal),
      ),
    "agent:goal-resume": ({ window }, sessionId) =>
      runsOf(targets.selection(window.id).targetId).askedBy(undefined, sessionId, () =>
        askingFor(targets, window.id)("agent:goal-resume", sessionId),
      ),
    "agent:restore-active-streams": ({ window }, sessionIds) =>
      tellOfCore(() => runsOf(targets.selection(window.id).targetId).replay(window, sessionIds)),
    "agent:export-markdown": ({ window }, sessionId) =>
      exportMarkdownOf(sessionId, window, targets, surroundings.get().saveMarkdown),
    async "attachment:copy-to-open"({ window: { id: windowId } }, path, filename) {
      const selection = targets.selection(windowId) as NamedCore;
      const [filePath] = await borrowAttachment(targets, stagedFiles, selection, { args: [path], windowId }, filename);
      return { filePath, isChanged: false };
    },
    async "chat:get-recent-messages"({ window }, id, limit, options) {
      const page = await askingFor(targets, window.id)("chat:get-recent-messages", id, limit, options);
      const reply = options?.followsReply && repliesOf(targets.selection(window.id).targetId).inProgress(id);
      return reply ? { ...page, reply } : page;
    },
    "file:write-text": ({ window }, ...args) =>
      askingFor(targets, window.id)("file:write-text", ...args).finally(readings.forget),
    "chat:send-message": askedHere("chat:send-message"),
    "chat:submit-request": askedHere("chat:submit-request"),
  };
  async function isSameCore(name: string): Promise<boolean> {
    const answer = await desktop.dialogs.showMessage({
      kind: "warning",
      title: "配对 Core",
      text: `邀请来自已有的内核「${name}」吗？\n\n现在无法核对它的身份。继续后，「${name}」的会话、消息与附件会发送到邀请中的地址。`,
      buttons: ["是同一台，继续", "取消"],
      defaultButton: 1,
      cancelButton: 1,
    });
    return answer === 0;
  }
  return {
    targets,
    localCore: askedCoreOf("local").core,
    coreOf(sessionId) {
      const coreId = parseCoreSessionId(sessionId)?.coreId;
      const core = coreId === undefined ? askedCoreOf("local").core : elsewhere.find(coreId);
      if (!core) throw new Error("会话所在的内核已经从 Riziro 中移除");
      return core;
    },
    elsewhere,
    accountKeeper: () => (coreHasData() ? account.keeper : undefined),
    emitEvent,
    answerOnDesktop: (answers) => void Object.assign(desktopAnswers, answers),
    onAnswered: (listeners) => void Object.assign(answerListeners, listeners),
    askFor: (window) => askingFor(targets, window.id),
    askPresent(window) {
      const isCurrent = markSelection(targets, window.id);
      return async (...asked) => {
        if (!isCurrent()) throw new Error("Core 已切换，请重新操作");
        return askingFor(targets, window.id)(...asked);
      };
    },
    keeperOfLogin: (window, login) => keeperOfLogin(targets, window, login),
    lendTools: (toolsFor) => void lentTools.push(toolsFor),
    pair: (invitation, tunnelUrl) =>
      pairCore(invitation, tunnelUrl, {
        http: (identityPin) => surroundings.get().http(identityPin),
        secureStorage: desktop.secureStorage,
        checkInvited: (coreId, pin) => targets.checkInvited(coreId, pin, isSameCore),
        savePaired: targets.savePaired,
      }),
    uploadFolder: chosenFiles.uploadFolder,
    listTargets: targets.snapshot,
    hasData: coreHasData,
    either:
      (mine, theirs) =>
      (...args) =>
        coreHasData() ? theirs(...args) : mine(...args),
    runs: (sessionId) => coreHasData() || isCoreSessionId(sessionId),
    onOwnerChanged: (listener) => void ownerListeners.push(listener),
    giveData: program.giveData,
    answeredByOwner: (messages) =>
      answeredByOwner(messages, targets, {
        stagedFiles,
        answers: desktopAnswers,
        listeners: answerListeners,
        borrowing: createBorrowing(targets, stagedFiles, readings),
      }),
    follow: (listener) => void listeners.push(listener),
    connect: surroundings.connect,
  };
}

/** One for each target, made when it is first asked for. */
function perTarget<Part>(make: (targetId: string) => Part): (targetId: string) => Part {
  const made = new Map<string, Part>();
  return (targetId) => {
    const part = made.get(targetId) ?? make(targetId);
    made.set(targetId, part);
    return part;
  };
}
