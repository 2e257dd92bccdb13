import type { ConfigLayout } from "@riziro/storage/root";
import type { SecretBox } from "@riziro/storage/secrets";
import type { Channel } from "@riziro/shared/messages";
import type { AppSettings, AppSettingsUpdate } from "@riziro/shared/settings";
import type { Chat } from "../../models/chat";
import type { Files } from "../../workplace/files";
import type { SharedGoals, SharedPerson, SharedRuns, SharedSessions } from "../core";
import type { RelayPorts } from "./relay/connection";
import type { TunnelPorts } from "./tunnel";

export interface PhonePorts {
  layout: Pick<
    ConfigLayout,
    "remoteTokenPath" | "remoteIdentityPath" | "remotePublicTlsDir" | "remoteTunnelDir" | "remoteTunnelTlsDir"
  >;
  secrets: SecretBox;
  settings: {
    get(): Pick<AppSettings, "kelvoModeEnabled" | "kelvoModePort" | "agentChannelId" | "agentModelId" | "agentRuntime">;
    update(changes: Pick<AppSettingsUpdate, "kelvoModeEnabled" | "kelvoModePort">): unknown;
  };
  sessions: Pick<
    SharedSessions,
    | "getSession"
    | "listSessions"
    | "createSession"
    | "pinSession"
    | "chooseModel"
    | "confirmDone"
    | "renameSession"
    | "archiveSession"
    | "deleteSession"
    | "followNews"
    | "foldersOf"
    | "listWorkspaces"
    | "readPage"
    | "withWholeTexts"
  >;
  runs: Pick<SharedRuns, "deliver" | "follow" | "isRunning">;
  person: SharedPerson;
  goals: SharedGoals;
  files: Pick<Files, "locate" | "pathInReach">;
  chat: Pick<Chat, "followReplies">;
  listChannels(): readonly PhoneChannel[];
  tellPerson(title: string, body: string): void;
  /** Where phones get their program; empty when the makers offer none. */
  packageAddress: string;
  tunnel: Pick<TunnelPorts, "http" | "releases" | "startProcess" | "changed" | "copy" | "askWhereToSave">;
  relay: RelayAccess;
  environment: PhoneEnvironment;
}

/** The makers' relay, for phones that reach this machine in no other way. */
interface RelayAccess extends Pick<RelayPorts, "openSocket" | "ticket"> {
  /** Blank when there is none. */
  address: string;
  /** The page from which it expects its visitors. */
  origin: string;
  /** Somebody has signed in or out. */
  followAccount(changed: () => void): () => void;
}

/** What whoever starts the program can say about the service. */
interface PhoneEnvironment {
  /** The service runs although the person has not turned it on: then only this machine reaches it. */
  RIZIRO_REMOTE?: string | undefined;
  RIZIRO_REMOTE_PORT?: string | undefined;
  RIZIRO_REMOTE_HOST?: string | undefined;
  /** "1" opens the way through the relay. */
  RIZIRO_REMOTE_RELAY?: string | undefined;
  RIZIRO_REMOTE_RELAY_URL?: string | undefined;
}

/** All that a phone may know of one. */
export type PhoneChannel = Pick<
  Channel,
  | "id"
  | "name"
  | "provider"
  | "baseUrl"
  | "enabled"
  | "serverManaged"
  | "managedType"
  | "familyId"
  | "agentRuntimes"
  | "agentExperimentalEnabled"
  | "models"
>;
