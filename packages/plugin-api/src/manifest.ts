/** `plugin.json`, in the root of the package. Fields that are not named here are passed over. */
export interface PluginManifest {
  schemaVersion: 1;
  /** In reverse order of a domain, in lower case: "com.example.weather". */
  id: string;
  name: string;
  /** "1.0.0" */
  version: string;
  description?: string;
  publisher?: string;
  /** An https address. */
  homepage?: string;
  /** With which versions of Riziro it works: ">=0.3.0 <1.0.0". */
  engines?: { riziro: string };
  network?: PluginNetworkDeclaration;
  /** What it wants to do. The person sees all of it and allows it as a whole. */
  permissions?: PluginPermission[];
  workspaceScopes?: PluginWorkspaceScope[];
  providerScopes?: PluginProviderScope[];
  /** At least one page or one policy. */
  contributes: {
    tools?: PluginToolContribution[];
    messageActions?: PluginMessageAction[];
    pages?: PluginPageContribution[];
    /** With one, the plugin may write rules by which conversations find their model. */
    modelRoutingPolicies?: { id: string; kind: "model-routing.rules.v1" }[];
  };
}

export type PluginPermission =
  /** Keeps up to 512 KB of its own. Needs no permission of the person. */
  | "pluginStorage"
  | "agent.tools"
  | "network.fetch"
  | "models.read"
  | "models.generate"
  | "modelRouting.rules.write"
  | "context.read"
  | "attachments.read"
  | "workspaces.read"
  | "workspace.files.read"
  | "workspace.files.write"
  | "presets.read"
  | "presets.switch"
  | "sessions.read"
  | "sessions.create"
  | "sessions.configure"
  | "sessions.control"
  | "runtime.capabilities.read"
  | "runtime.capabilities.inject"
  | "secrets.readMetadata"
  | "secrets.configure"
  | "window.floating";

/** Where the page can be opened from. A page that names none can be opened as a tab. */
export type PluginPagePlacement = "settings" | "tab" | "sidebar" | "floating";

export interface PluginPageContribution {
  id: string;
  title: string;
  /** An HTML file, as a path from the root of the package. */
  entry: string;
  placements?: PluginPagePlacement[];
  floatingWindow?: PluginFloatingWindow;
  /** A picture (png, jpg, webp, gif, svg or ico), as a path from the root of the package. */
  icon?: string;
}

/** Sizes are in pixels, between 48 and 1920. */
export interface PluginFloatingWindow {
  width?: number;
  height?: number;
  minWidth?: number;
  minHeight?: number;
  maxWidth?: number;
  maxHeight?: number;
  transparent?: boolean;
  frame?: boolean;
  alwaysOnTop?: boolean;
  skipTaskbar?: boolean;
  resizable?: boolean;
  movable?: boolean;
  showOnStart?: boolean;
  focusable?: boolean;
  visibleOnAllWorkspaces?: boolean;
  clickThrough?: boolean;
}

/** A tool for agents, which a page of the plugin runs. Needs "agent.tools". */
export interface PluginToolContribution {
  /** At most 34 letters, digits, "-" and "_". */
  id: string;
  title: string;
  /** For the agent: what it does, and when it helps. */
  description: string;
  pageId: string;
  parameters: Record<string, PluginToolParameter>;
}

export interface PluginToolParameter {
  type: "string" | "number" | "boolean";
  description?: string;
  required?: boolean;
}

/** Offered with each message of a conversation; opens the page with it. */
export interface PluginMessageAction {
  id: string;
  title: string;
  pageId: string;
}

/** Needs "network.fetch". */
export interface PluginNetworkDeclaration {
  /** As a browser writes them: "https://api.example.com", without a path or a slash at the end. */
  origins: string[];
  /** Secrets that the person enters in the settings. The plugin never sees them. */
  credentials?: PluginCredentialDeclaration[];
}

export interface PluginCredentialDeclaration {
  id: string;
  title: string;
  /** The only one that gets it. */
  origin: string;
  header: "Authorization" | "X-API-Key";
  /** "bearer" puts "Bearer " before it. */
  scheme?: "bearer" | "raw";
}

export interface PluginWorkspaceScope {
  workspaceId: string;
  /** Folders and files of the workspace: "notes", "docs/plan.md". */
  prefixes?: string[];
}

export interface PluginProviderScope {
  providerId: string;
  fields?: string[];
}
