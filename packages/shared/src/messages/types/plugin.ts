export type PluginPagePlacement = "settings" | "tab" | "sidebar" | "floating";
/** Where the user wants a plugin's page to show up; null is the plugin's own choice. */
export type PluginPagePreference = "sidebar" | "tab" | "hidden";

export interface PluginManifest {
  schemaVersion: 1;
  id: string;
  name: string;
  version: string;
  description?: string;
  publisher?: string;
  homepage?: string;
  engines?: { riziro: string };
  network?: { origins: string[]; credentials?: PluginCredentialDeclaration[] };
  permissions?: string[];
  workspaceScopes?: { workspaceId: string; prefixes?: string[] }[];
  providerScopes?: { providerId: string; fields?: string[] }[];
  contributes: {
    tools?: PluginToolContribution[];
    messageActions?: { id: string; title: string; pageId: string }[];
    pages?: PluginPageContribution[];
    modelRoutingPolicies?: { id: string; kind: "model-routing.rules.v1" }[];
  };
}

export interface PluginPageContribution {
  id: string;
  title: string;
  entry: string;
  placements?: PluginPagePlacement[];
  floatingWindow?: Record<string, number | boolean>;
  icon?: string;
}

export interface PluginToolContribution {
  id: string;
  title: string;
  description: string;
  pageId: string;
  parameters: Record<string, { type: "string" | "number" | "boolean"; description?: string; required?: boolean }>;
}

export interface PluginCredentialDeclaration {
  id: string;
  title: string;
  origin: string;
  header: "Authorization" | "X-API-Key";
  scheme?: "bearer" | "raw";
}

export interface InstalledPlugin {
  manifest: PluginManifest;
  enabled: boolean;
  installedAt: number;
  updatedAt: number;
  pagePlacements?: Record<string, PluginPagePreference>;
}

export interface PluginListEntry extends InstalledPlugin {
  grantedPermissions: string[];
  revoked: boolean;
}

export type PluginOperationResult =
  | {
      ok: true;
      status: "installed" | "updated" | "enabled" | "disabled" | "removed";
      message: string;
      plugin?: InstalledPlugin;
    }
  | { ok: false; status: "error" | "conflict"; message: string };

/** What a plugin's page was opened for. */
export interface PluginPageReference {
  kind: "chat" | "agent";
  sessionId: string;
  messageId?: string;
  selection?: string;
}

export type PluginViewInstance = { kind: "tab"; sessionId?: string } | { kind: "tool" };

/** Where a window has room for a plugin's page; of two reports the higher revision counts. */
export interface PluginViewLayout {
  pluginId: string;
  pageId: string;
  instance: PluginViewInstance;
  rendererInstanceId: string;
  layoutSourceRevision: number;
  revision: number;
  visible: boolean;
  bounds: { x: number; y: number; width: number; height: number };
  borderRadius: number;
}

export interface PluginRouting {
  pluginId: string | null;
  lastDecision?: unknown;
}
