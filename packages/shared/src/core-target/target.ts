/** What serves sessions, chat, planning and automations: this desktop, or an engine program ("Core") somewhere. */
export type CoreTarget = LocalCoreTarget | RemoteCoreTarget;

type CoreTargetStatus = "connected" | "connecting" | "error" | "disconnected";

interface CoreTargetDetails {
  status: CoreTargetStatus;
  /** Identity of the Core behind the target. */
  coreId?: string;
  /** What that Core can do, for example "chat" or "planning". */
  capabilities?: readonly string[];
}

interface LocalCoreTarget extends CoreTargetDetails {
  id: "local";
  name: "Desktop";
  kind: "local";
  /** "legacy": this desktop runs the sessions itself. "core": a Core on this machine does. */
  executionOwner: "legacy" | "core";
}

export interface RemoteCoreTarget extends CoreTargetDetails {
  id: string;
  name: string;
  kind: "remote";
  coreId: string;
  /** Address of the selected endpoint. */
  baseUrl: string;
  endpoints: readonly CoreTargetEndpoint[];
  selectedEndpointId: string;
  /**
   * The agents of this Core may use the browser and the clipboard of this desktop. Absent until the person was asked.
   */
  lendsDesktop?: boolean;
  /** When the pairing ends. Times are milliseconds since the Unix epoch. */
  expiresAt?: number;
  version?: string;
  platform?: string;
  osId?: string;
  latencyMs?: number;
  /** Present while the selected target is not connected and a retry is planned. */
  reconnecting?: true;
  reconnectAttempt?: number;
  nextRetryAt?: number;
  lastError?: string;
}

export interface CoreTargetEndpoint {
  id: string;
  label: string;
  baseUrl: string;
}

export interface CoreTargetSnapshot {
  /** Id of the selected target. */
  currentId: string;
  generation: number;
  /** The local target first. */
  targets: readonly CoreTarget[];
  /** Only while the target chosen at the last start is not back yet: still trying, or given up. */
  startup?: "restoring" | "offline";
  /** Grows with every change, so a page can tell the newer of two snapshots. Absent means 0. */
  revision?: number;
}
