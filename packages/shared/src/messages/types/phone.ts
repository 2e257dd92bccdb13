/** The service through which the user's phone reaches this desktop. */
export interface RemoteServiceStatus {
  enabled: boolean;
  running: boolean;
  error?: string | null;
  /** The service runs, but not as the person has chosen. */
  warning?: string | null;
  port: number;
  /** Of this computer, where phones can reach it now. */
  addresses: string[];
  /** What a phone that cannot scan is told at home, and elsewhere. Absent while nobody can connect there. */
  manual?: ManualAddress;
  manualOutside?: ManualAddress;
  /** A phone that was connected by hand is there now. */
  isManualOnline: boolean;
  /** Another one than before: the code on show counts no more, or leads to where this desktop is no longer. */
  codeKey: string;
  publicEndpoint?: PublicEndpoint | null;
  /** Why no phone gets in there, in words. */
  publicProblem?: string;
  /** Connects a phone by hand. */
  token?: string;
}

export interface PublicEndpoint {
  host: string;
  port: number;
}

/** `pin` is what the phone knows this desktop by, where nobody vouches for it. */
export type ManualAddress = PublicEndpoint & { pin?: string };

export interface RemoteBinding {
  id: string;
  name: string;
  createdAt: number;
}

/** How the visit of a phone has ended that wanted to be let in. */
export type PairingAuditKind =
  "authentication_rejected" | "identity_rejected" | "rate_limited" | "pairing_rejected" | "pairing_consumed";

export interface PairingAuditEntry {
  at: number;
  kind: PairingAuditKind;
  /** Tells peers apart without giving their address. */
  peerId: string;
}

/** The person's own server, over which phones reach this desktop. */
export interface TunnelSettings {
  serverAddr: string;
  serverPort: number;
  /** Which the server opens for phones. */
  remotePort: number;
  /** Blank in an update: the stored one stays. */
  authToken: string;
  serverVersion: string;
  startOnLaunch: boolean;
  trustedCaFile: string;
  /** "pinned": phones know this desktop's own key. "system": the server has a name and a certificate for it. */
  publicMode?: "pinned" | "system";
  publicUrl?: string;
}

export interface PhoneWork {
  sessionId: string;
  title: string;
}

export interface TunnelStatus {
  installedVersion: string | null;
  /** To which the person can go back. */
  previousVersion: string | null;
  config: Omit<TunnelSettings, "authToken"> | null;
  tokenConfigured: boolean;
  /** What the person still has to fill in, in words. */
  missing: string[];
  readiness: "draft" | "tunnel_ready";
  /** Negative when it is over. Null as long as it need not be renewed. */
  serverCertificateDaysLeft: number | null;
  generated: { token: boolean; controlCa: boolean };
  log: string[];
  availableVersions: string[];
  recommendedVersion: string | null;
  running: boolean;
  pid: number | null;
  error: string | null;
}

type Preparing = "save" | "check" | "install" | "rollback" | "generate" | "regenerate";
/** What a page can ask of the tunnel, with the answers. Null: the person has chosen no place. */
export type TunnelAnswers = Record<"status" | Preparing | "start" | "stop" | "rotate-tls", TunnelStatus> &
  Record<"deployment-instructions" | "deployment-instructions-text" | "test", string> & { export: string | null };
export type TunnelAction = keyof TunnelAnswers;
