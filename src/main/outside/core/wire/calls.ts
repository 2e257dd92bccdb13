/** What goes to a Core over HTTP. */
import { operationPlace, type CoreFamilyName, type CoreOperation, type CoreRoute } from "@riziro/shared/core";

export interface CoreCall {
  route: CoreRoute;
  /** What stands in the route's path. */
  id?: string | undefined;
  query?: Readonly<Record<string, unknown>>;
  body?: unknown;
  /** For what is answered at once or not at all. */
  timeoutMs?: number;
  /** A session: it must not overtake a message that is on its way there. */
  behindMessageTo?: string;
  /** Who has lost its answer can ask for it again. */
  isDoneOnce?: boolean;
}

/** What the Core calls it, and with what it is asked. */
export type Operation = readonly [operation: string, args: readonly unknown[]];

/** Who hears nothing of these asks again what became of them. */
const promptOperations = new Set(["chat:submit-request", "chat:request-status", "chat:stop-generation"]);
const PROMPT_MS = 20_000;
/** Somebody sits before an empty list. */
const LIST_MS = 30_000;

/** The operation's answer is a list; of files it is a tree. */
export const answersList = (operation: string): boolean => /list/i.test(operation) && !operation.endsWith("Files");

export const callFor = (family: CoreFamilyName, [operation, args]: Operation, profilePassword?: string): CoreCall => ({
  route: "operation",
  id: operationPlace(family),
  ...(answersList(operation) && { timeoutMs: LIST_MS }),
  ...(promptOperations.has(operation) && { timeoutMs: PROMPT_MS }),
  ...(family === "planning" && operation.startsWith("create") && { isDoneOnce: true }),
  ...(operation === "agent:stop" && { behindMessageTo: String(args[0]) }),
  body: { operation, args, ...(profilePassword && { profilePassword }) } satisfies CoreOperation,
});
