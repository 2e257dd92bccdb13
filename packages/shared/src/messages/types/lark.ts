/** Feishu's own tools for agents. */
export interface LarkAuthStatus {
  state: "logged_in" | "logged_out" | "reauthorization_required";
  userLabel: string | null;
  /** How much the person has agreed to. */
  scopeCount: number | null;
  checkedAt: number;
}

/** Of the command-line tool. */
export interface LarkCliStatus {
  available: boolean;
  version: string | null;
  path: string | null;
  /** What installs it is there. */
  canInstall: boolean;
  auth: LarkAuthStatus | null;
}

export interface LarkMcpStatus {
  isConfigured: boolean;
  appId: string | null;
  configuredAt: number | null;
  enabledWorkspaceSlugs: string[];
}

export interface LarkLoginStart {
  started: boolean;
  authorizationUrl?: string;
  message: string;
}

export interface LarkLoginEvent {
  type: "url" | "completed" | "failed";
  authorizationUrl?: string;
  message: string;
}
