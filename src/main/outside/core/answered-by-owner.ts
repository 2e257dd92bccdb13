import { isAbsolute } from "node:path";
import type { PageMessages, PageRequest } from "@riziro/desktop";
import { isRecord } from "@riziro/shared";
import { coreFamilies, whyOutOfReach, type CoreService } from "@riziro/shared/core";
import { coreScopeKey, isCoreSessionId, type CoreResourceScope } from "@riziro/shared/core-target";
import { codedError } from "@riziro/shared/failures";
import {
  messageCatalog,
  type AnswerOf,
  type ArgumentsOf,
  type RequestName,
  type ServedName,
} from "@riziro/shared/messages";
import { askCore } from "./ask-core";
import type { Borrowing } from "./files/borrowed-file";
import type { StagedFiles } from "./files/staged-files";
import type { CoreTargets } from "./selection";

/** What the desktop answers itself for a Core: it has heard all of it, or the person wants it here. */
export type DesktopAnswers = {
  readonly [Name in RequestName]?: (
    request: PageRequest,
    ...args: ArgumentsOf<Name>
  ) => AnswerOf<Name> | Promise<AnswerOf<Name>>;
};

/** Such listeners hear what pages were answered, by whoever it was. */
export type AnswerListeners = { [Name in RequestName]?: (answer: AnswerOf<Name>) => void };

interface Desktop {
  answers?: DesktopAnswers;
  listeners?: AnswerListeners;
  borrowing?: Borrowing;
  stagedFiles?: StagedFiles;
}

/**
 * The messages on which all features register. A request that a Core may serve is answered only while the target that the
 * page meant is selected: by its handler when the data is the desktop's, and by the Core when that owns it.
 */
export function answeredByOwner(messages: PageMessages, targets: CoreTargets, desktop: Desktop = {}): PageMessages {
  return {
    ...messages,
    handle(name, handler) {
      const service = messageCatalog[name].core;
      if (!service) return messages.handle(name, handler);
      const family = coreFamilies[service.family];
      const refusal = (reason: string) => new Error(`${family.refusalPrefix ?? ""}${reason}`);
      const answered: typeof handler = (request, ...sent) => {
        const windowId = "window" in request ? request.window.id : undefined;
        const selection = targets.selection(windowId);
        const { scope, rest: args } = takeScope(service, sent);
        if (scope != null) {
          if (!isScope(scope)) throw refusal(family.malformed);
          const isSelected = scope.targetId === selection.targetId && scope.generation === selection.generation;
          if (!isSelected) throw codedError("WINDOW_HAS_TURNED", refusal(family.stale).message);
        }
        const isOnThisDisk = selection.owner === "local-core" && readsAttachment.has(name) && isPathHere(args[0]);
        const isOfDesktop =
          service.byDesktop || isOnThisDisk || args.some((each) => desktop.stagedFiles?.holds(pathIn(each)));
        const isMeant = !isOfDesktop && (!service.byName || args.some(namesCoreSession));
        const isForCore = selection.owner !== "desktop" && isMeant;
        if (isForCore && family.outOfReach) {
          if (!selection.client || !family.carried) throw refusal(whyOutOfReach(family, selection.owner));
          if (scope == null && family.carried.unscoped) throw refusal(family.carried.unscoped);
          const answer = desktop.answers?.[name] as typeof handler | undefined;
          if (answer) return answer(request, ...(args as typeof sent));
          const asking = { name: name as ServedName, args, windowId };
          const borrow = desktop.borrowing?.[service.family];
          const answering = borrow
            ? borrow(selection, asking, (copied) => handler(request, ...(copied as typeof sent)))
            : askCore(targets, { ...asking, service });
          return answering as ReturnType<typeof handler>;
        }
        if (!isForCore) family.checkForDesktop?.(args[0]);
        // A window may still show what another machine has; here a file of that name is another one.
        if (!isForCore && !isOfDesktop && args.some(namesCoreSession)) throw refusal("会话不属于当前 Core");
        return handler(request, ...(args as typeof sent));
      };
      return messages.handle(name, (...asked) => {
        const answer = answered(...asked);
        const hear = desktop.listeners?.[name] as ((answer: unknown) => void) | undefined;
        if (hear) Promise.resolve(answer).then(hear, () => {});
        return answer;
      });
    },
  };
}

function takeScope({ scopeAt }: CoreService, args: readonly unknown[]): { scope?: unknown; rest: unknown[] } {
  if (scopeAt !== undefined) return { scope: args[scopeAt], rest: args.slice(0, scopeAt) };
  const rest = withoutTrailingAbsent(args);
  const last = rest.at(-1);
  if (!isRecord(last) || !Object.hasOwn(last, coreScopeKey)) return { rest };
  // A wrapped null is a malformed scope, not a missing one.
  return { scope: last[coreScopeKey] ?? {}, rest: withoutTrailingAbsent(rest.slice(0, -1)) };
}

function withoutTrailingAbsent(args: readonly unknown[]): unknown[] {
  return args.slice(0, args.findLastIndex((argument) => argument !== undefined) + 1);
}

/** A Core on this machine knows only its own names for what people have attached. Files beside it are read here. */
const readsAttachment: ReadonlySet<RequestName> = new Set([
  "chat:read-attachment",
  "chat:extract-attachment-text",
  "chat:save-image-as",
]);
const isPathHere = (path: unknown): boolean => typeof path === "string" && isAbsolute(path);

const pathIn = (argument: unknown): unknown => (isRecord(argument) ? argument.filePath : argument);

/** Not as an argument of its own: that may be any text. */
const namesCoreSession = (argument: unknown): boolean =>
  isRecord(argument) && typeof argument.sessionId === "string" && isCoreSessionId(argument.sessionId);

function isScope(value: unknown): value is CoreResourceScope {
  if (!isRecord(value)) return false;
  const { targetId, generation } = value;
  return typeof targetId === "string" && Number.isSafeInteger(generation) && (generation as number) >= 0;
}
