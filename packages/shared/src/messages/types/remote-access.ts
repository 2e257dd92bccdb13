/** The service through which the user's phone reaches this desktop. */
export interface RemoteServiceStatus {
  enabled: boolean;
  running: boolean;
  error?: string | null;
  /** It runs, but not as the person has chosen. */
  warning?: string | null;
  port: number;
  /** Of this computer, where phones can reach it now. */
  addresses: string[];
  /** What a phone that cannot scan is told. Absent while nobody can connect. */
  manual?: PublicEndpoint & { pin?: string };
  publicEndpoint?: PublicEndpoint | null;
  /** Connects a phone by hand. */
  token?: string;
}

export interface PublicEndpoint {
  host: string;
  port: number;
}

export interface RemoteBinding {
  id: string;
  name: string;
  createdAt: number;
}

export interface PairingAuditEntry {
  at: number;
  kind: string;
  /** Tells peers apart without giving their address. */
  peerId: string;
}
