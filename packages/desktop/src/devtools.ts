/** The DevTools protocol of a browser, as far as both its commands and its events are typed. */
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** Commands to the whole browser, or to one page when it is the session of that page. */
export interface DevToolsSession {
  send<Name extends keyof Commands>(
    name: Name,
    ...parameters: Commands[Name]["paramsType"]
  ): Promise<Commands[Name]["returnType"]>;
  /** For commands whose answer nobody needs, also when the page is gone by then. */
  tell<Name extends keyof Commands>(name: Name, ...parameters: Commands[Name]["paramsType"]): void;
}

export type DevToolsEvent = {
  [Name in keyof Events]: { name: Name; payload: Events[Name][0]; sessionId: string | undefined };
}[keyof Events];
