import type {
  AnswerOf,
  ArgumentsOf,
  MessageCatalog,
  MessageName,
  NoticeName,
  PushName,
  RequestName,
  SynchronousName,
} from "@riziro/shared/messages";
import type { HiddenPage } from "./hidden-pages";
import type { Release } from "./release";
import type { DesktopWindow } from "./windows";

/** Who sent a message: always the main frame of one of our own pages. */
export interface PageRequest {
  readonly window: DesktopWindow;
}

export interface HiddenPageRequest {
  readonly page: HiddenPage;
}

/** Some messages come from hidden pages alone. Of all others these may send only what is for every page. */
type RequestFor<Name extends MessageName> = {
  app: PageRequest;
  "agent-preview": HiddenPageRequest;
  "any-page": PageRequest | HiddenPageRequest;
}[MessageCatalog[Name]["sender"]];

/** Whether a page may send this message with these arguments. */
export type PageCheck = (name: string, args: readonly unknown[]) => boolean;

/** Whether the page of this window may be told it. */
export type PushCheck = (windowId: string, name: PushName, payload: readonly unknown[]) => boolean;

export interface PageMessages {
  /** Each name has exactly one handler; a second one is a programming error and throws. */
  handle<Name extends RequestName>(
    name: Name,
    handler: (request: RequestFor<Name>, ...args: ArgumentsOf<Name>) => AnswerOf<Name> | Promise<AnswerOf<Name>>,
  ): Release;
  handleSync<Name extends SynchronousName>(
    name: Name,
    handler: (request: RequestFor<Name>, ...args: ArgumentsOf<Name>) => AnswerOf<Name>,
  ): Release;
  onNotice<Name extends NoticeName>(
    name: Name,
    listener: (request: RequestFor<Name>, ...args: ArgumentsOf<Name>) => void,
  ): Release;
  /** Sends to the page of every open window, or to all but one. */
  sendToAll<Name extends PushName>(name: Name, ...payload: ArgumentsOf<Name>): void;
  sendToOthers<Name extends PushName>(except: DesktopWindow, name: Name, ...payload: ArgumentsOf<Name>): void;
  /** From now on the page of this window may send only what passes the check. */
  limit(window: DesktopWindow, mayAsk: PageCheck): void;
  /** From now on a window hears only the pushes that pass the check. A later check takes the place of this one. */
  tellOnly(mayHear: PushCheck): void;
  /** Names that have a handler or listener. */
  handledNames(): readonly string[];
}
