import type { AnswerOf, ArgumentsOf, ServedName } from "@riziro/shared/messages";
import type { CoreClient } from "../selection";
import type { CoreCall, Operation } from "./calls";

export type Ask = CoreClient["ask"];

/** How a page's request is written for a Core, and its answer for the page. */
type WireForm<Name extends ServedName> =
  /** So many of the page's arguments go along as they are. Those after them are between the page and this desktop. */
  | ArgumentsOf<Name>["length"]
  /** The Core calls it otherwise, or takes something else. */
  | { readonly operation: (...args: ArgumentsOf<Name>) => Operation }
  /** The request has a route of its own. The sessions in it have the Core's names already. */
  | { readonly call: (...args: ArgumentsOf<Name>) => CoreCall }
  /** The request takes several calls, or the answer has to be made for the page. */
  | { readonly answer: (ask: Ask, ...args: ArgumentsOf<Name>) => Promise<AnswerOf<Name>> }
  /** This desktop answers it for the Core. */
  | "here";

export type WireForms<Name extends ServedName> = { readonly [Each in Name]: WireForm<Each> };
