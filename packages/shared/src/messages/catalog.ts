import type { MessageKind, MessageRow } from "./row";
import { windowMessages } from "./window";

/** Every message between page and host, by name. */
export const messageCatalog = {
  ...windowMessages,
};

export type MessageCatalog = typeof messageCatalog;
export type MessageName = keyof MessageCatalog;
export type NameOfKind<Kind extends MessageKind> = {
  [Name in MessageName]: MessageCatalog[Name] extends { readonly kind: Kind } ? Name : never;
}[MessageName];

export type RequestName = NameOfKind<"request">;
export type NoticeName = NameOfKind<"notice">;
export type SynchronousName = NameOfKind<"sync">;
/** Everything that the host sends to a page. */
export type PushName = NameOfKind<"push" | "window-request">;

export type ArgumentsOf<Name extends MessageName> = MessageCatalog[Name]["types"]["arguments"];
export type AnswerOf<Name extends MessageName> = MessageCatalog[Name]["types"]["answer"];

export function messageRow(name: string): MessageRow | undefined {
  return Object.hasOwn(messageCatalog, name) ? messageCatalog[name as MessageName] : undefined;
}
