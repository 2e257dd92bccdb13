/** The service through which the user's phone reaches this desktop. */
export interface RemoteServiceStatus {
  enabled: boolean;
  running: boolean;
  error?: string | null;
  port: number;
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
