/** Gives a page of ours its `desktopAPI`. It runs before any other script of the page. */
import type { CoreTargetSnapshot } from "@riziro/shared/core-target";
import { messageCatalog } from "@riziro/shared/messages";
import { admissionKey, type Admission } from "@riziro/shared/wire";
import { keepPage } from "./keep-page";
import { openLine } from "./line";
import { createLocalOperations } from "./local-operations";
import { createOperations } from "./operations";
import { createSubscriptions } from "./subscriptions";
import { createSynchronousCall } from "./synchronous";

declare global {
  interface WindowEventMap {
    /** The line to the host broke or came back. `isComplete` is false when pushes were lost meanwhile. */
    "riziro:line": CustomEvent<{ connected: boolean; isComplete: boolean }>;
    /**
     * The window is about to close. What listeners save now, with synchronous messages, is saved for certain.
     * One that could not save prevents the default: then the window stays, and the listener says why.
     */
    "riziro:closing": Event;
  }
}

const holder = window as { [admissionKey]?: Admission };
const admission = holder[admissionKey];
delete holder[admissionKey];

// Only the main frame of a page of ours has been admitted.
if (admission) openBridge(admission);

function openBridge({ ticket, platform, arch }: Admission): void {
  const subscriptions = createSubscriptions();
  const line = openLine(ticket, {
    push(name, payload) {
      if (name === "core-target:changed") operations.coreTargetChanged(payload[0] as CoreTargetSnapshot);
      subscriptions.deliver(name, payload);
    },
    save: () => window.dispatchEvent(new Event("riziro:closing", { cancelable: true })),
    changed: (connected, isComplete) =>
      window.dispatchEvent(new CustomEvent("riziro:line", { detail: { connected, isComplete } })),
  });
  const operations = createOperations({
    line,
    subscribe: subscriptions.subscribe,
    callSynchronously: createSynchronousCall(ticket, () => line.framesSent),
  });

  expose("desktopAPI", {
    ...operations.operationsOf(messageCatalog, "app", "any-page"),
    ...createLocalOperations({ platform, arch }, line.filePath),
  });
  expose("agentPreviewAPI", operations.operationsOf(messageCatalog, "agent-preview"));
  keepPage(platform, line.refuseNavigation);
}

function expose(name: string, members: object): void {
  Object.defineProperty(window, name, { value: frozen(members), enumerable: true });
}

function frozen(members: object): object {
  for (const member of Object.values(members)) if (typeof member === "object") frozen(member as object);
  return Object.freeze(members);
}
