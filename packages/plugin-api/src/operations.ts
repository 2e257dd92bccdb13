import type { PluginPageReference } from "./context";

/** What a page can ask of Riziro: the name of each operation, what it takes and what it gives. */
export interface PluginOperations {
  "requests.cancel": Operation<string, { requestId: string; cancelled: true }>;

  "models.list": Operation<void, PluginModel[]>;
  "models.generate": Operation<ModelGenerateRequest, { text: string; channelId: string; modelId: string }>;
  "routing.get": Operation<void, ModelRoutingRule[]>;
  "routing.set": Operation<ModelRoutingRule[], void>;

  "context.read": Operation<void, PluginTaskContext | null>;
  "attachments.select": Operation<void, { name: string; text: string }[]>;
  "network.fetch": Operation<
    NetworkFetchRequest,
    { status: number; headers: Partial<Record<PluginResponseHeader, string>>; body: string }
  >;

  "workspace.list": Operation<void, { items: PluginWorkspace[] }>;
  "workspace.files.list": Operation<
    { workspaceId: string; path?: string; depth?: number },
    { revision: number; items: PluginWorkspaceFile[] }
  >;
  "workspace.files.read": Operation<
    { workspaceId: string; path: string; maxBytes?: number },
    { path: string; content: string; revision: number; isTruncated: boolean }
  >;
  "workspace.files.write": Operation<
    { workspaceId: string; path: string; content: string; mode: "create" | "replace" } & Change,
    { path: string; revision: number }
  >;

  "sessions.presets.list": Operation<{ workspaceId: string }, PluginPreset[]>;
  "sessions.presets.get": Operation<{ workspaceId: string; presetId: string }, PluginPreset>;
  "sessions.list": Operation<{ workspaceId: string }, { revision: number; items: PluginSessionSummary[] }>;
  "sessions.get": Operation<InSession, PluginSessionSummary>;
  "sessions.create": Operation<
    { workspaceId: string; presetId?: string; title?: string; runtime?: AgentEngine } & Change,
    PluginSessionSummary
  >;
  "sessions.configure": Operation<InSession & { title?: string; modelId?: string } & Change, PluginSessionSummary>;
  "sessions.preset.request": Operation<
    InSession & { presetId: string } & Change,
    { sessionId: string; presetId: string; effectiveFrom: "next_turn"; revision: number; auditEventId: string }
  >;
  "sessions.cancel": Operation<InSession & Change, PluginSessionSummary>;

  "runtime.capabilities.resolve": Operation<RuntimeCapabilityRequest, RuntimeCapabilitySnapshot>;
  "runtime.capabilities.inject": Operation<RuntimeCapabilityRequest & Change, RuntimeCapabilitySnapshot>;

  "secrets.metadata.list": Operation<{ providerId?: string }, { revision: number; items: PluginSecretMetadata[] }>;
  "secrets.configure.request": Operation<{ providerId: string; field: string } & Change, { requested: boolean }>;

  "window.floating.open": Operation<void, PluginFloatingState>;
  "window.floating.show": Operation<void, { visible: true }>;
  "window.floating.hide": Operation<void, { visible: false }>;
  "window.floating.close": Operation<void, { closed: true }>;
  "window.floating.is-visible": Operation<void, { visible: boolean }>;
  "window.floating.get-bounds": Operation<void, PluginBounds | null>;
  "window.floating.set-bounds": Operation<{ x?: number; y?: number }, PluginBounds>;
  "window.floating.set-ignore-mouse-events": Operation<{ ignore: boolean }, { ignoreMouseEvents: boolean }>;
}

export type PluginOperationName = keyof PluginOperations;
export type InputOf<Name extends PluginOperationName> = PluginOperations[Name]["input"];
export type ResultOf<Name extends PluginOperationName> = PluginOperations[Name]["result"];

interface Operation<Input, Result> {
  input: Input;
  result: Result;
}

interface InSession {
  workspaceId: string;
  sessionId: string;
}

/** What is changed must still be as the page has seen it, and the person confirms it. */
interface Change {
  expectedRevision: number;
  confirmationId: string;
}

/** A model that the person has set up and switched on. */
export interface PluginModel {
  channelId: string;
  channelName: string;
  modelId: string;
  modelName: string;
  /** Whether `models.generate` can ask it. Routing rules can name every model. */
  canGenerate: boolean;
}

export interface ModelGenerateRequest {
  /** With it the page can end the request: `riziro.requests.cancel(requestId)`. */
  requestId: string;
  channelId: string;
  modelId: string;
  prompt: string;
  system?: string;
  /** 1 to 8192; 2048 when absent. */
  maxTokens?: number;
}

/** Between these hours of these days, conversations that follow the plugin ask this model. The first that fits counts. */
export interface ModelRoutingRule {
  id: string;
  title: string;
  channelId: string;
  modelId: string;
  /** "09:00", by the clock of this computer. */
  start: string;
  /** "18:30". An end before the start is one of the next day. */
  end: string;
  /** 0 is Sunday. Every day when absent. */
  days?: number[];
}

export interface PluginTaskContext extends PluginPageReference {
  messages: { id: string; role: string; text: string }[];
}

export interface NetworkFetchRequest {
  requestId: string;
  /** A credential that the manifest declares for this origin. */
  credentialId?: string;
  url: string;
  method?: "GET" | "POST";
  headers?: Record<string, string>;
  body?: string;
}

export type PluginResponseHeader = "content-type" | "etag" | "last-modified" | "retry-after";

export interface PluginWorkspace {
  workspaceId: string;
  name: string;
}

export interface PluginWorkspaceFile {
  path: string;
  kind: "file" | "folder";
  size?: number;
}

export interface PluginPreset {
  presetId: string;
  name: string;
  description?: string;
}

/** "claude" or "pi"; later versions may have more. */
export type AgentEngine = string;

export interface PluginSessionSummary {
  sessionId: string;
  workspaceId: string;
  title: string;
  status: "draft" | "idle" | "running" | "waiting" | "completed" | "failed" | "cancelled";
  runtime: AgentEngine;
  presetId: string | null;
  presetVersion?: number;
  createdAt: number;
  updatedAt: number;
  revision: number;
}

export interface RuntimeCapabilityReference {
  kind: "preset" | "skill" | "tool" | "service";
  id: string;
  version?: number;
}

export interface RuntimeCapabilityRequest {
  workspaceId: string;
  sessionId?: string;
  runtime: AgentEngine;
  declaration: { references: RuntimeCapabilityReference[] };
}

export interface RuntimeCapabilitySnapshot {
  snapshotId: string;
  fingerprint: string;
  runtime: AgentEngine;
  references: RuntimeCapabilityReference[];
  revision: number;
  effectiveFrom: "next_turn" | "new_session";
  outcome: "committed" | "rolled_back" | "unknown";
}

/** Never the secret itself. */
export interface PluginSecretMetadata {
  providerId: string;
  field: string;
  isSet: boolean;
}

export interface PluginBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface PluginFloatingState {
  visible: boolean;
  bounds: PluginBounds;
}
