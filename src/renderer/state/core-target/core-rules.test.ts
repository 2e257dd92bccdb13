/*
 * Checks the rules on which Core serves the window, and what may be chosen or retried, with small
 * hand-made snapshots. `local` and `far` make a target, and `selected` wraps it in a snapshot in
 * which it is the current one. Most rules are pure functions of that snapshot;
 * `isCurrentCoreScope` reads it from a store.
 */
import type { CoreTargetSnapshot } from "@riziro/shared";
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";
import { canChoose, canRetry, coreKey, isCoreReady, isOwnedByCore, unknownCoreTarget } from "./core-rules";

vi.mock("../../lib/desktop-api", () => ({ desktopAPI: {} }));
/**
 * Imported only here, after the mock, because this module takes `desktopAPI` from the mocked one
 * when it loads.
 */
const { coreTargetStateAtom, isCurrentCoreScope } = await import("./core-target-atoms");

type Target = CoreTargetSnapshot["targets"][number];
/**
 * Both kinds of local target have the same id and status; `executionOwner` alone decides whether a
 * Core owns the data.
 */
const local = (executionOwner: string) =>
  ({ id: "local", kind: "local", status: "connected", executionOwner }) as Target;
const far = (status: string) => ({ id: "t1", kind: "remote", coreId: "far", status }) as Target;
/**
 * `more` is spread last, so a case can set another `currentId` and make the target one that is not
 * selected.
 */
const selected = (target: Target, more: Partial<CoreTargetSnapshot> = {}): CoreTargetSnapshot => ({
  currentId: target.id,
  generation: 3,
  targets: [target],
  ...more,
});

// The key takes the `coreId` and not the target's id: `t1` gives `core:far`, whether connected or
// still connecting. A restored Core is not ready even when connected, because `startup` is still
// set.
test.each([
  ["nothing known yet", unknownCoreTarget, { ready: false, core: false, key: "local" }],
  ["this desktop", selected(local("legacy")), { ready: true, core: false, key: "local" }],
  ["a Core on this machine", selected(local("core")), { ready: true, core: true, key: "local" }],
  ["a connected Core", selected(far("connected")), { ready: true, core: true, key: "core:far" }],
  ["one that connects", selected(far("connecting")), { ready: false, core: true, key: "core:far" }],
  [
    "one of the last start",
    selected(far("connected"), { startup: "restoring" }),
    { ready: false, core: true, key: "core:far" },
  ],
])("%s", (_, state, { ready, core, key }) => {
  expect([isCoreReady(state), isOwnedByCore(state), coreKey(state)]).toEqual([ready, core, key]);
});

// The state has target `t1`, generation 3 and Core `far`. Parts that a scope leaves out are not
// compared, so `targetId` alone is enough; a part that is given must match.
test.each([
  [{ targetId: "t1" }, true],
  [{ targetId: "t1", generation: 3, coreId: "far" }, true],
  [{ targetId: "t1", generation: 2 }, false],
  [{ targetId: "t1", coreId: "other" }, false],
  [{ targetId: "local" }, false],
])("the host speaks of this window's Core as %o: %s", (scope, isCurrent) => {
  const store = createStore();
  store.set(coreTargetStateAtom, selected(far("connected")));
  expect(isCurrentCoreScope(store, scope)).toBe(isCurrent);
});

// The expected pair is `canChoose`, then `canRetry`. The selected target can be chosen again only
// when it can be retried, so the two differ just for targets that are not selected. During a
// restore the local target alone can be chosen, and no retry is offered.
test.each([
  ["a connected one", far("connected"), {}, [false, false]],
  ["one that is away", far("error"), {}, [true, true]],
  ["one that is tried again by itself", { ...far("error"), reconnecting: true } as Target, {}, [false, false]],
  ["one of the last start", far("error"), { startup: "restoring" as const }, [false, false]],
  ["another one", far("disconnected"), { currentId: "local" }, [true, false]],
  [
    "another one, during the start",
    far("disconnected"),
    { currentId: "t2", startup: "restoring" as const },
    [false, false],
  ],
  [
    "this desktop, during the start",
    local("legacy"),
    { currentId: "t1", startup: "restoring" as const },
    [true, false],
  ],
])("who can be chosen: %s", (_, target, more, expected) => {
  const state = selected(target, more);
  expect([canChoose(state, target), canRetry(state, target)]).toEqual(expected);
});
