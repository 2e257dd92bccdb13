import type { PluginManifest } from "@riziro/plugin-api";

/** Where the user wants a plugin's page to show up; null is the plugin's own choice. */
export type PluginPagePreference = "sidebar" | "tab" | "hidden";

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
  /** Of the credentials that it declares, those that the person has entered. */
  enteredCredentials: string[];
  /** Under which name agents have its tools. */
  toolServer: string;
  /**
   * Why the person is to look at what it may do: "new" was never granted, "more" asks for more than was, "changed" is
   * not the package that was. Absent when there is nothing to ask.
   */
  asks?: "new" | "more" | "changed";
}

/** An installed one that this version of the program cannot read. */
export interface UnreadablePlugin {
  id: string;
  reason: string;
}

export type PluginOperationResult =
  | {
      ok: true;
      status: "installed" | "updated" | "enabled" | "disabled" | "removed";
      message: string;
      plugin?: InstalledPlugin;
    }
  | { ok: false; status: "error" | "conflict"; message: string };

/** A tab can belong to a session; nobody sees where a page runs the tools of agents. */
export type PluginViewInstance = { kind: "tab"; sessionId?: string } | { kind: "tool" } | { kind: "floating" };

/** A page of a plugin in a frame of one window. */
export interface PluginView {
  id: string;
  address: string;
}

export interface PluginRouting {
  pluginId: string | null;
  lastDecision?: {
    channelId: string;
    modelId: string;
    /** In words for the person. */
    reason: string;
    at: number;
  };
}
