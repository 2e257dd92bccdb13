/**
 * Sessions, chat and planning can live on another machine, with a Core. Each window works with this desktop or with one
 * Core, and nothing of either is ever taken for the other's:
 *
 *     page → answered-by-owner (scope) → its handler here, or ask-core (capability, names, requests) → connection
 *     connection → relay (names) → news → the windows of that Core
 *
 * A message's row says whether a Core may serve it, and `shared/core/families` what goes for all of its family.
 */
import type { DesktopRuntime, DesktopWindow, PageMessages } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import type { CoreTargetSnapshot } from "@riziro/shared/core-target";
import { answeredByOwner } from "./answered-by-owner";
import { keepNewsApart } from "./news";
import { relayEvent } from "./relay";
import { createCoreTargets, type CoreTargetManager } from "./targets";

export type { CoreClient, CoreSelection, CoreTargets } from "./selection";

/** What is there only when the features are joined. */
export interface CoreSurroundings {
  http(identityPin?: string): HttpClient;
  otherWindows(): readonly DesktopWindow[];
}

export interface Core {
  targets: CoreTargetManager;
  listTargets(windowId?: string): CoreTargetSnapshot;
  /**
   * While true, a Core on this machine has taken this desktop's stores over, and they refuse writes here. Another machine's
   * Core has data of its own: what this desktop has begun goes on beside it.
   */
  ownsBusinessData(): boolean;
  /** The messages on which all features register: what a Core may serve is answered by whoever owns the data. */
  answeredByOwner(messages: PageMessages): PageMessages;
  join(surroundings: CoreSurroundings): void;
}

export function createCore(path: string, desktop: DesktopRuntime): Core {
  let surroundings: CoreSurroundings | undefined;
  const targets = createCoreTargets({
    path,
    desktop,
    http: (identityPin) => surroundings!.http(identityPin),
    otherWindows: () => surroundings?.otherWindows() ?? [],
    hear: (targetId, core, event) => tellOfCore(() => relayEvent(event, core, targets.windowsOf(targetId))),
    restore: () => {},
  });
  const tellOfCore = keepNewsApart(desktop.messages, targets);
  return {
    targets,
    listTargets: targets.snapshot,
    ownsBusinessData: () => targets.selection().owner === "local-core",
    answeredByOwner: (messages) => answeredByOwner(messages, targets),
    join: (given) => void (surroundings = given),
  };
}
