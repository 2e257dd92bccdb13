/*
 * Carries a request to the Core that owns a window's data and returns the answer in the page's
 * names. The selection is read once; the request is then given its operation, checked against the
 * Core's capabilities, put into the Core's own names and sent. A mark of that selection is checked
 * before each call and, for most families, again after the answer. `askingFor` offers the same
 * path to desktop code that asks on a window's behalf.
 */
import { MAYBE_SENT, coreFamilies, missingCapability, whyOutOfReach, type CoreService } from "@riziro/shared/core";
import { messageCatalog, type AnswerOf, type ArgumentsOf, type ServedName } from "@riziro/shared/messages";
import { assertAboutRequest, isRefusal } from "./chat-requests";
import { CoreClientError } from "./connection";
import { hasArrived } from "./has-arrived";
import { withOwnNames, withPageNames } from "./names";
import { markSelection, type CoreClient, type CoreTargets } from "./selection";
import { answersList, callFor, wireForms, type CoreCall, type Operation } from "./wire";

/** Asks for a window, as its page would. */
export type AskForWindow = <Name extends ServedName>(name: Name, ...args: ArgumentsOf<Name>) => Promise<AnswerOf<Name>>;

export const askingFor =
  (targets: CoreTargets, windowId: string | undefined): AskForWindow =>
  (name, ...args) =>
    askCore(targets, { name, service: messageCatalog[name].core, args, windowId }) as never;

export interface PageAsking {
  name: ServedName;
  /**
   * Given apart from the name, so a caller can ask for another operation, as channel logins do
   * with "writeChannelOAuth". The wire form is still looked up by name.
   */
  service: CoreService;
  args: readonly unknown[];
  windowId?: string | undefined;
  /**
   * Reaches only calls built by `callFor`; the forms with `answer` or `call` do not receive it.
   */
  profilePassword?: string | undefined;
}

/**
 * The one way to a Core that owns the data, for every request that it serves: what it must be capable of, the names by which
 * it knows its sessions, the call, and whether it is still asked when it answers. Nothing falls back to the desktop.
 */
export async function askCore(targets: CoreTargets, asking: PageAsking): Promise<unknown> {
  const { name, service, args, windowId, profilePassword } = asking;
  const selection = targets.selection(windowId);
  const { family, needs, answers } = service;
  const { carried, isHeardLate, refusalPrefix = "" } = coreFamilies[family];
  const refusal = (reason: string) => new Error(`${refusalPrefix}${reason}`);
  if (selection.owner === "desktop" || !selection.client || !carried) {
    throw refusal(whyOutOfReach(coreFamilies[family], selection.owner));
  }
  const { client } = selection;

  const form = writtenFor(name, service.operation ?? name, args);
  const [operation] = form;
  // What is asked for under another name is as old as that.
  const isRenamed = operation !== (service.operation ?? name);
  const wanted: CoreService = { family, operation, ...(needs && !isRenamed && { needs }) };
  const missing = missingCapability(client.capabilities, wanted, args);
  if (missing) throw refusal(carried.incapable(missing, operation));

  // No await lies between reading the selection and this mark, so the mark and `client` belong to
  // the same selection.
  const isCurrent = markSelection(targets, windowId);
  const request = {
    refusal: carried.foreign,
    isAboutSession: service.about === "session",
    knownCores: () => targets.snapshot(windowId).targets.map(({ coreId }) => coreId),
  };
  // From here on the Core's names count: the search for a lost request and the check of the answer
  // use these arguments too.
  const ownArgs = withOwnNames(form[1], selection, request) as readonly never[];
  // Some requests take several calls, such as listing goals before updating one. Checking before
  // each keeps the later ones from going out once the window has turned.
  const ask: CoreClient["ask"] = async (call) => {
    if (!isCurrent()) throw refusal(carried.unsent ?? carried.switched);
    return client.ask(call);
  };
  async function askForIt(): Promise<unknown> {
    const written = wireForms[name];
    if (typeof written === "object" && "answer" in written) return (written.answer as AnyAnswer)(ask, ...ownArgs);
    if (typeof written === "object" && "call" in written) return ask((written.call as AnyCall)(...ownArgs));
    return ask(callFor(family, [operation, ownArgs], profilePassword));
  }
  const answer = await askForIt().catch(async (error: unknown) => {
    if (refusalPrefix && isRefusal(error)) throw refusal((error as Error).message || "Chat请求未受理");
    if (error instanceof CoreClientError) throw error;
    const to = { targetId: selection.targetId, client };
    // Other failures leave open whether the request arrived. Undefined means that this cannot be
    // told, and false lets the first error stand.
    const isThere = await hasArrived(targets, { name, args: ownArgs, windowId, to });
    if (isThere === undefined) throw new Error(MAYBE_SENT, { cause: error });
    // If it did arrive, `answer` becomes undefined and still passes through the checks below.
    if (!isThere) throw error;
  });
  if (!isHeardLate) {
    if (!isCurrent()) throw new Error(carried.switched);
    // Reads the capabilities anew, since they may have changed while the Core was answering.
    if (missingCapability(client.capabilities, wanted, args)) throw new Error(carried.withdrawn ?? carried.switched);
  }
  if (answer === false && carried.settled) throw new Error(carried.settled[selection.owner]);
  assertAboutRequest(name, ownArgs, answer);
  // A page that is handed something else goes down with all that it shows.
  if (answersList(operation) && !(Array.isArray(answer) && answer.every((each) => each != null))) {
    // An empty list passes; one with a null entry does not.
    throw new Error("Core 的回答无法理解，可能是另一个版本");
  }
  return withPageNames(answer, selection, answers);
}

type AnyAnswer = (ask: CoreClient["ask"], ...args: readonly unknown[]) => Promise<unknown>;
type AnyCall = (...args: readonly unknown[]) => CoreCall;

/** What of the page's request goes along. */
function writtenFor(name: ServedName, operation: string, args: readonly unknown[]): Operation {
  const form = wireForms[name];
  // Keeps the leading arguments: with 1, ["t1", "ws"] becomes ["t1"].
  if (typeof form === "number") return [operation, args.slice(0, form)];
  if (typeof form === "object" && "operation" in form) {
    return (form.operation as (...args: readonly unknown[]) => Operation)(...args);
  }
  // Forms with `answer` or `call` end here too, so their capabilities are checked under the
  // service's own operation.
  return [operation, args];
}
