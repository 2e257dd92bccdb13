/**
 * One row of the message catalog: a message name with its kind, its types and the operations of the page
 * bridge that stand for it. The types exist only for the compiler; at run time a row is a small plain record.
 */

import type { CoreFamilyName, CoreService } from "../core/families";

/** How a message travels. */
export type MessageKind =
  /** page to host, the page awaits the answer */
  | "request"
  /** page to host, one way */
  | "notice"
  /** page to host, the page blocks until the answer is there */
  | "sync"
  /** host to page, one way */
  | "push"
  /** host to page with a `handoffId`; the page answers with the notice "window:move-reply" */
  | "window-request";

/**
 * Which pages may send a message: those of windows, only the one that renders previews for agents, or every page of ours,
 * whether somebody sees it or not.
 */
export type Sender = "app" | "agent-preview" | "any-page";

type List = readonly unknown[];

export interface Operation {
  /** Member name in `desktopAPI`; members of nested groups are written with dots: "composer.chat.updateModel". */
  readonly name: string;
  /** Where a page may name the Core target that it expects, counted from 0, after the other parameters. */
  readonly scopePosition?: number;
}

export class MessageRow<
  Kind extends MessageKind = MessageKind,
  Arguments extends List = List,
  Answer = unknown,
  Names extends string = string,
  ScopedAtNames extends string = string,
  Parameters extends List = List,
  From extends Sender = Sender,
  Core extends CoreService | undefined = CoreService | undefined,
> {
  /** Only for the compiler. `parameters` are those of the operations, `arguments` those of the message. */
  declare readonly types: {
    arguments: Arguments;
    answer: Answer;
    names: Names;
    scopedAtNames: ScopedAtNames;
    parameters: Parameters;
  };

  constructor(
    readonly kind: Kind,
    readonly sender: From,
    readonly operations: readonly Operation[] = [],
    /** Makes the message's arguments from an operation's parameters; absent where they are the same. */
    readonly toArguments?: (...parameters: never) => List,
    /** Present when a Core may answer the request, or tell the news, in the desktop's place. */
    readonly core: Core = undefined as Core,
    /** The requests whose answers are others after this one. */
    readonly outdates: readonly string[] = [],
  ) {}

  /** The bridge operation of this message. For a request that a Core may answer, the bridge adds for which one it is. */
  as<Name extends string>(
    name: Name,
  ): MessageRow<Kind, Arguments, Answer, Names | Name, ScopedAtNames, Parameters, From, Core> {
    return this.with({ name });
  }

  /** The same, with one more parameter at `scopePosition`: the Core target that the page expects. */
  scopedAt<Name extends string>(
    name: Name,
    scopePosition: Parameters["length"],
  ): MessageRow<Kind, Arguments, Answer, Names, ScopedAtNames | Name, Parameters, From, Core> {
    return this.with({ name, scopePosition });
  }

  /** For operations whose parameters are not simply the message's arguments: defaults, packed records. */
  sending<Own extends List>(
    toArguments: (...parameters: Own) => Arguments,
  ): MessageRow<Kind, Arguments, Answer, Names, ScopedAtNames, Own, From, Core> {
    return new MessageRow(this.kind, this.sender, this.operations, toArguments, this.core, this.outdates);
  }

  /**
   * A Core may answer the request, under the rules of the family and with this operation of its own. A push is news of
   * that data: only windows hear it that work with whoever owns it.
   */
  servedByCore(
    family: CoreFamilyName,
    operation?: string,
    details?: Omit<CoreService, "family" | "operation">,
  ): MessageRow<Kind, Arguments, Answer, Names, ScopedAtNames, Parameters, From, CoreService> {
    const core = { family, operation, ...details };
    return new MessageRow(this.kind, this.sender, this.operations, this.toArguments, core, this.outdates);
  }

  /** These pages may send the message, and no others. */
  from<Special extends Sender>(
    sender: Special,
  ): MessageRow<Kind, Arguments, Answer, Names, ScopedAtNames, Parameters, Special, Core> {
    return new MessageRow(this.kind, sender, this.operations, this.toArguments, this.core, this.outdates);
  }

  /** It changes what these requests answer: every page that shows such an answer asks again. */
  changing(...names: string[]): this {
    const { kind, sender, operations, toArguments, core } = this;
    return new MessageRow(kind, sender, operations, toArguments, core, [...this.outdates, ...names]) as this;
  }

  private with<Row>(operation: Operation): Row {
    return new MessageRow(
      this.kind,
      this.sender,
      [...this.operations, operation],
      this.toArguments,
      this.core,
      this.outdates,
    ) as Row;
  }
}

type NewRow<Kind extends MessageKind, Arguments extends List, Answer> = MessageRow<
  Kind,
  Arguments,
  Answer,
  never,
  never,
  Arguments,
  "app",
  undefined
>;

// A row's types are written as `request<[id: string], Session>()`: the arguments with their names, then the answer.
// A look-up that finds nothing answers null. An `unknown` is a record of the feature behind the message that nobody
// has needed to describe here yet.
export const request = <Arguments extends List = [], Answer = unknown>(): NewRow<"request", Arguments, Answer> =>
  new MessageRow("request", "app");
export const notice = <Arguments extends List = []>(): NewRow<"notice", Arguments, void> =>
  new MessageRow("notice", "app");
export const synchronous = <Arguments extends List, Answer>(): NewRow<"sync", Arguments, Answer> =>
  new MessageRow("sync", "app");
export const push = <Payload extends List = []>(): NewRow<"push", Payload, void> => new MessageRow("push", "app");
export const windowRequest = <Payload extends { handoffId: string }, Answer>(): NewRow<
  "window-request",
  [request: Payload],
  Answer
> => new MessageRow("window-request", "app");
