/**
 * How a plugin's page speaks with the host. The page is a frame in a window of ours, which passes on what the page says
 * (`plugin:page-request`) and what it is told (`plugin:page-push`). The window alone knows which frame is which plugin's.
 */
import type { PluginContext, PluginErrorCode, PluginToolArguments } from "@riziro/plugin-api";

/** What a page asks, with its arguments and the answer. */
export interface PluginPageRequests {
  /** A document begins. Whatever the one before it in the frame has asked for ends. */
  "plugin-host:begin": { args: []; answer: void };
  "plugin-host:get-context": { args: []; answer: PluginContext };
  /** Every operation travels in one envelope. */
  "plugin-host:call": { args: [request: unknown]; answer: PluginHostResponse };
  "plugin-host:storage-get": { args: [key: unknown]; answer: unknown };
  "plugin-host:storage-set": { args: [key: unknown, value: unknown]; answer: void };
  "plugin-host:storage-delete": { args: [key: unknown]; answer: void };
  "plugin-host:tool-register": { args: [toolId: unknown]; answer: void };
  "plugin-host:tool-result": { args: [callId: unknown, value: unknown, failure?: unknown]; answer: void };
}
export type PluginPageRequestName = keyof PluginPageRequests;

/** What a page is told. */
export interface PluginPagePushes {
  "plugin-host:context-changed": [context: PluginContext];
  "plugin-host:tool-call": [call: { callId: string; toolId: string; args: PluginToolArguments }];
  /** The call has ended, or nobody waits for it any more. */
  "plugin-host:tool-cancel": [callId: string];
}
export type PluginPagePushName = keyof PluginPagePushes;

export const PLUGIN_PROTOCOL = "plugin-host.rpc.v1";

export interface PluginHostRequest {
  protocol: typeof PLUGIN_PROTOCOL;
  requestId: string;
  operation: string;
  payload: unknown;
  timeoutMs?: number;
}

export type PluginHostResponse =
  | { ok: true; value?: unknown }
  | {
      protocol: typeof PLUGIN_PROTOCOL;
      ok: false;
      requestId: string;
      operation: string;
      error: PluginFailure;
    };

export interface PluginFailure {
  code: PluginErrorCode;
  message: string;
  retryable: boolean;
  details?: Record<string, unknown>;
}

/** From the frame to its window. */
export interface FrameQuestion {
  /** No two documents use the same: the answer may come when the frame shows another. */
  readonly ask: string;
  readonly name: string;
  readonly args: readonly unknown[];
}

/** From the window to its frame. */
export type FrameNews =
  | { readonly answer: string; readonly value: unknown }
  | { readonly answer: string; readonly failure: string }
  | { readonly push: PluginPagePushName; readonly payload: readonly unknown[] };
