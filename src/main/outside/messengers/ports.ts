import type { DesktopRuntime } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import type { ConfigLayout } from "@riziro/storage/root";
import type { SecretBox } from "@riziro/storage/secrets";
import type { MessagingPlatform } from "@riziro/shared/bots";
import type { Channel, DroppedFile, SavedFile, WorkspaceCapabilities } from "@riziro/shared/messages";
import type { AppSettings } from "@riziro/shared/settings";
import type { Approvals } from "../../agents/approvals";
import type { AskedCore, SharedPerson, SharedRuns, SharedSessions } from "../core";

export interface AgentPlace {
  sessionId: string;
  cwd: string;
}

export interface MessengersPorts {
  layout: Pick<ConfigLayout, "configDir" | "botLettersDir" | `${MessagingPlatform}BotsPath`>;
  secrets: SecretBox;
  http: HttpClient;
  /** Now, by the clock that stamps what people write. */
  platformTime(): number;
  windows: Pick<DesktopRuntime["messages"], "sendToAll">;
  presence: Pick<DesktopRuntime["presence"], "onPower" | "keepAwake">;
  settings(): Pick<
    AppSettings,
    "agentChannelId" | "agentModelId" | "agentWorkspaceId" | "botWorkspaceId" | "agentRuntime" | "feishuSessionMirror"
  >;
  onSettingsChanged(listener: () => void): () => void;
  listChannels(): readonly BotChannel[];
  sessions: Pick<
    SharedSessions,
    | "readMessages"
    | "getSession"
    | "listSessions"
    | "createSession"
    | "chooseModel"
    | "getWorkspace"
    | "listWorkspaces"
    | "foldersOf"
    | "isOwnState"
  >;
  /** A Core on this machine runs them. */
  coreHasData(): boolean;
  /** A Core on another machine. Its sessions have the names that pages know, also for `runs` and `person`. */
  findCore(coreId: string): Pick<AskedCore, "ask"> | undefined;
  runs: Pick<SharedRuns, "ownerOf" | "follow" | "findRunByTrigger">;
  /** The person sits before one of the windows. */
  isLookedAt(): boolean;
  tellPerson(notice: { title: string; body: string; platform: MessagingPlatform }): void;
  person: Pick<SharedPerson, "send" | "join" | "stop" | "answer">;
  approvals: Pick<Approvals, "follow">;
  capabilitiesOf(workspaceSlug: string): Promise<WorkspaceCapabilities>;
  /** Under names that are free in the session's folder. */
  saveSessionFiles(sessionId: string, files: DroppedFile[]): Promise<SavedFile[]>;
  /** Where the automation reports that runs in a session. Its person may be nowhere else. */
  automationChatsOf(sessionId: string): readonly { botId: string; chatId: string }[];
  /** What an agent names. Fails, in words for the model, for what its session may not hand out. */
  readFile(path: string, place: AgentPlace): Promise<{ name: string; bytes: Uint8Array }>;
  /** Where platforms are instead of their own places, for who tries this out. Blank for the usual ones. */
  addresses: Readonly<Record<MessagingPlatform, string>>;
}

export type BotChannel = Pick<Channel, "id" | "name" | "enabled" | "provider" | "agentRuntimes" | "models">;
