/** Gives a page of a plugin its `riziro`. It stands in the page before any other script. */
import type { InputOf, PluginContext, PluginOperationName, ResultOf, Riziro } from "@riziro/plugin-api";
import { openFrameLine, type FrameLine } from "./frame-line";
import { createOperationCall } from "./operation-call";
import { createToolRunner } from "./tool-runner";

/**
 * Has to be read while the script itself runs, since `document.currentScript` is null in later
 * callbacks.
 */
const { theme, locale } = document.currentScript!.dataset;

// A frame inside of a plugin's page is none of Riziro's.
if (window.parent !== window && window.parent === window.top) openBridge(openFrameLine(window.parent));

/** The operations that take nothing. */
type PlainOperation = {
  /**
   * Names whose input may not be `void` become `never` and vanish when the type is indexed by all
   * names.
   */
  [Name in PluginOperationName]: void extends InputOf<Name> ? Name : never;
}[PluginOperationName];

/**
 * Builds the page's `riziro` on a single line to the host and hangs it on the window. Operations
 * go through `call`, while storage and `getContext` ask the line directly under `plugin-host:`
 * names.
 */
function openBridge(line: FrameLine): void {
  const listeners = new Set<(context: PluginContext) => void>();
  const call = createOperationCall(line);
  const operation =
    <Name extends Exclude<PluginOperationName, PlainOperation>>(name: Name) =>
    (input?: InputOf<Name>): Promise<ResultOf<Name>> =>
      call(name, input);
  /** Passes on nothing: as a listener it gets an event, which cannot be sent. */
  const plain =
    <Name extends PlainOperation>(name: Name) =>
    (): Promise<ResultOf<Name>> =>
      call(name);

  // Not awaited, because `riziro` has to be in place before the next script runs.
  void line.ask("plugin-host:begin");
  // Before the first thing is drawn.
  show({ theme, locale });
  // The line keeps one listener for each push name, so this one takes the news and hands it on to
  // the whole set.
  line.onPush("plugin-host:context-changed", (context) => {
    // Comes before the listeners, which then already find the new theme and language in the
    // document.
    show(context);
    for (const listener of listeners) {
      // A listener that throws must not keep the others from hearing; its error is reported like
      // an uncaught one.
      try {
        listener(context);
      } catch (error) {
        reportError(error);
      }
    }
  });

  const riziro: Riziro = {
    getContext: () => line.ask("plugin-host:get-context"),
    onContextChanged(listener) {
      // In a set the same function added twice is called once, and either of the returned
      // functions removes it.
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    storage: {
      get: (key) => line.ask("plugin-host:storage-get", key),
      set: (key, value) => line.ask("plugin-host:storage-set", key, value),
      delete: (key) => line.ask("plugin-host:storage-delete", key),
    },
    tools: createToolRunner(line),
    requests: { cancel: operation("requests.cancel") },
    models: { list: plain("models.list"), generate: operation("models.generate") },
    routing: { getRules: plain("routing.get"), setRules: operation("routing.set") },
    context: { read: plain("context.read") },
    attachments: { select: plain("attachments.select") },
    network: { fetch: operation("network.fetch") },
    workspace: {
      list: plain("workspace.list"),
      files: {
        list: operation("workspace.files.list"),
        read: operation("workspace.files.read"),
        write: operation("workspace.files.write"),
      },
    },
    sessions: {
      listPresets: operation("sessions.presets.list"),
      getPreset: operation("sessions.presets.get"),
      list: operation("sessions.list"),
      get: operation("sessions.get"),
      create: operation("sessions.create"),
      configure: operation("sessions.configure"),
      requestPreset: operation("sessions.preset.request"),
      cancel: operation("sessions.cancel"),
    },
    runtime: {
      resolve: operation("runtime.capabilities.resolve"),
      inject: operation("runtime.capabilities.inject"),
    },
    secrets: {
      listMetadata: operation("secrets.metadata.list"),
      requestConfigure: operation("secrets.configure.request"),
    },
    window: {
      floating: {
        open: plain("window.floating.open"),
        show: plain("window.floating.show"),
        hide: plain("window.floating.hide"),
        close: plain("window.floating.close"),
        isVisible: plain("window.floating.is-visible"),
        getBounds: plain("window.floating.get-bounds"),
        setBounds: operation("window.floating.set-bounds"),
        // The page gives a bare flag, but the operation takes an object.
        setIgnoreMouseEvents: (ignore) => call("window.floating.set-ignore-mouse-events", { ignore }),
      },
    },
  };
  // Being neither writable nor configurable, the property cannot be replaced or deleted by later
  // scripts.
  Object.defineProperty(window, "riziro", { value: frozen(riziro), enumerable: true });
}

/**
 * A missing or empty value leaves what the document has: a context with only a theme keeps the
 * language.
 */
function show(context: { theme?: string | undefined; locale?: string | undefined }): void {
  const { documentElement } = document;
  if (context.theme) documentElement.dataset.riziroTheme = context.theme;
  if (context.locale) documentElement.lang = context.locale;
}

/**
 * `Object.freeze` reaches only an object's own members, so nested groups such as `workspace.files`
 * are frozen first. Members must form a plain tree: null would throw in `Object.values`, and a
 * member leading back to its owner would recurse without end.
 */
function frozen<Members extends object>(members: Members): Members {
  for (const member of Object.values(members)) if (typeof member === "object") frozen(member as object);
  return Object.freeze(members);
}
