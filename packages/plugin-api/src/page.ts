import type { PluginContext } from "./context";
import type { InputOf, PluginOperationName, ResultOf } from "./operations";

/**
 * The object `riziro` of every page of a plugin. Each member that asks Riziro for something rejects with a
 * `RiziroPluginError` when that is refused. A plugin has 4 requests under way at once, and 30 in a minute.
 */
export interface Riziro {
  getContext(): Promise<PluginContext>;
  /** Also when the person switches between light and dark. Returns a function that ends it. */
  onContextChanged(listener: (context: PluginContext) => void): () => void;

  /** What the plugin keeps, for all its pages. Needs "pluginStorage" among the permissions of the manifest. */
  readonly storage: {
    /** Null when there is nothing. */
    get(key: string): Promise<unknown>;
    /** Anything that can be written as JSON. */
    set(key: string, value: unknown): Promise<void>;
    delete(key: string): Promise<void>;
  };

  readonly tools: {
    /** Says how the page runs a tool of the manifest. Do it while the page loads: a waiting agent gives up after 10 s. */
    register(id: string, run: PluginToolHandler): Promise<void>;
  };

  readonly requests: { cancel: Operations["requests.cancel"] };
  readonly models: { list: Operations["models.list"]; generate: Operations["models.generate"] };
  readonly routing: { getRules: Operations["routing.get"]; setRules: Operations["routing.set"] };
  readonly context: { read: Operations["context.read"] };
  readonly attachments: { select: Operations["attachments.select"] };
  readonly network: { fetch: Operations["network.fetch"] };
  readonly workspace: {
    list: Operations["workspace.list"];
    readonly files: {
      list: Operations["workspace.files.list"];
      read: Operations["workspace.files.read"];
      write: Operations["workspace.files.write"];
    };
  };
  readonly sessions: {
    listPresets: Operations["sessions.presets.list"];
    getPreset: Operations["sessions.presets.get"];
    list: Operations["sessions.list"];
    get: Operations["sessions.get"];
    create: Operations["sessions.create"];
    configure: Operations["sessions.configure"];
    requestPreset: Operations["sessions.preset.request"];
    cancel: Operations["sessions.cancel"];
  };
  readonly runtime: {
    resolve: Operations["runtime.capabilities.resolve"];
    inject: Operations["runtime.capabilities.inject"];
  };
  readonly secrets: {
    listMetadata: Operations["secrets.metadata.list"];
    requestConfigure: Operations["secrets.configure.request"];
  };
  /** The page's own small window. It must name the placement "floating". */
  readonly window: {
    readonly floating: {
      open: Operations["window.floating.open"];
      show: Operations["window.floating.show"];
      hide: Operations["window.floating.hide"];
      close: Operations["window.floating.close"];
      isVisible: Operations["window.floating.is-visible"];
      getBounds: Operations["window.floating.get-bounds"];
      setBounds: Operations["window.floating.set-bounds"];
      setIgnoreMouseEvents(ignore: boolean): Promise<ResultOf<"window.floating.set-ignore-mouse-events">>;
    };
  };
}

type Operations = {
  [Name in PluginOperationName]: InputOf<Name> extends void
    ? () => Promise<ResultOf<Name>>
    : (input: InputOf<Name>) => Promise<ResultOf<Name>>;
};

export type PluginToolArguments = Readonly<Record<string, string | number | boolean>>;

/** What it returns goes to the agent as JSON, at most a million characters of it. What it throws, the agent reads. */
export type PluginToolHandler = (args: PluginToolArguments, call: PluginToolCall) => unknown;

export interface PluginToolCall {
  readonly callId: string;
  isCancelled(): boolean;
  /** Runs it once when nobody waits for the result any more. Returns a function that takes it back. */
  onCancel(listener: () => void): () => void;
}

export interface RiziroPluginError {
  readonly name: "RiziroPluginError";
  readonly code: PluginErrorCode;
  readonly message: string;
  /** The same request can succeed later. */
  readonly retryable: boolean;
  readonly requestId: string;
  readonly operation: string;
  readonly details?: {
    /** What was wrong, in sentences: with the arguments, the file, the model … */
    readonly problems?: readonly string[];
    readonly [name: string]: unknown;
  };
}

export type PluginErrorCode =
  | "PLUGIN_INVALID_ARGUMENT"
  | "PLUGIN_OPERATION_NOT_SUPPORTED"
  | "PLUGIN_PERMISSION_DENIED"
  | "PLUGIN_DISABLED"
  | "PLUGIN_REVOKED"
  | "PLUGIN_RATE_LIMITED"
  | "PLUGIN_REQUEST_TIMEOUT"
  | "PLUGIN_REQUEST_CANCELLED"
  | "PLUGIN_PAGE_CLOSED"
  | "PLUGIN_RUNTIME_INJECTION_FAILED"
  | "PLUGIN_INTERNAL_ERROR";
