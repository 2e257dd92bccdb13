/**
 * One row of the message catalog: a message name with its kind, its types and the operations of the page
 * bridge that stand for it. The types exist only for the compiler; at run time a row is a small plain record.
 */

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

/** What an operation of the page bridge does with its message. */
export type OperationKind =
  /** sends a request and returns a promise of its answer */
  | "invoke"
  /** the same, bound to the Core target that is current at the call */
  | "scoped"
  /** the same, with an expected Core target as last parameter */
  | "scoped-at"
  /** subscribes a callback to a push */
  | "push"
  | "send"
  | "sync"
  /** subscribes a callback to a window request and answers it */
  | "move";

/** Which pages may send a message: any app page, or only the page of one special window. */
export type Sender = "app" | "agent-preview";

export interface Operation<Name extends string = string> {
  /** Member name in `desktopAPI`; members of nested groups are written with dots: "composer.chat.updateModel". */
  readonly name: Name;
  readonly kind: OperationKind;
}

export class MessageRow<
  Kind extends MessageKind = MessageKind,
  Arguments extends readonly unknown[] = readonly unknown[],
  Answer = unknown,
  Names extends string = string,
  ScopedAtNames extends string = string,
> {
  /** Only for the compiler. */
  declare readonly types: { arguments: Arguments; answer: Answer; names: Names; scopedAtNames: ScopedAtNames };

  constructor(
    readonly kind: Kind,
    readonly operations: readonly Operation[] = [],
    readonly sender: Sender = "app",
  ) {}

  /** The plain bridge operation of this message; its kind follows from the message's kind. */
  as<Name extends string>(name: Name): MessageRow<Kind, Arguments, Answer, Names | Name, ScopedAtNames> {
    return this.with(name, plainOperation[this.kind]);
  }

  /** A request that goes to the Core target that is current when the page calls. */
  scoped<Name extends string>(name: Name): MessageRow<Kind, Arguments, Answer, Names | Name, ScopedAtNames> {
    return this.with(name, "scoped");
  }

  /** A scoped request whose last parameter names the expected Core target. */
  scopedAt<Name extends string>(name: Name): MessageRow<Kind, Arguments, Answer, Names, ScopedAtNames | Name> {
    return this.with(name, "scoped-at");
  }

  /** Only this special window may send the message. */
  from(sender: Sender): MessageRow<Kind, Arguments, Answer, Names, ScopedAtNames> {
    return new MessageRow(this.kind, this.operations, sender);
  }

  private with<Row>(name: string, kind: OperationKind): Row {
    return new MessageRow(this.kind, [...this.operations, { name, kind }], this.sender) as Row;
  }
}

const plainOperation = {
  request: "invoke",
  notice: "send",
  sync: "sync",
  push: "push",
  "window-request": "move",
} as const satisfies Record<MessageKind, OperationKind>;

// A row's types are written as `request<[id: string], Session>()`: the arguments with their names, then the answer.
export const request = <Arguments extends readonly unknown[] = [], Answer = void>() =>
  new MessageRow<"request", Arguments, Answer, never, never>("request");
export const notice = <Arguments extends readonly unknown[] = []>() =>
  new MessageRow<"notice", Arguments, void, never, never>("notice");
export const synchronous = <Arguments extends readonly unknown[], Answer>() =>
  new MessageRow<"sync", Arguments, Answer, never, never>("sync");
export const push = <Payload extends readonly unknown[] = []>() =>
  new MessageRow<"push", Payload, void, never, never>("push");
export const windowRequest = <Payload extends { handoffId: string }, Answer>() =>
  new MessageRow<"window-request", [request: Payload], Answer, never, never>("window-request");
