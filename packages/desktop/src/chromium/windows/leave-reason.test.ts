/*
 * Plays browser events into a fresh tracker and checks which reason it gives when a frame is asked
 * whether it may be left. Each row holds the events in order of arrival, the expected reason and
 * the asked frame, the main one by default. Order matters, since a later announcement for the main
 * frame replaces the earlier one.
 */
import { expect, test } from "vitest";
import type { DevToolsEvent } from "../../devtools";
import { createLeaveReasons, type LeaveReason } from "./leave-reason";

const requested = (frameId: string, reason: string, disposition = "currentTab") =>
  ({
    name: "Page.frameRequestedNavigation",
    payload: { frameId, reason, disposition, url: "http://a/" },
  }) as DevToolsEvent;
const started = (navigationType: string) =>
  ({
    name: "Page.frameStartedNavigating",
    payload: { frameId: "main", navigationType, url: "http://b/" },
  }) as DevToolsEvent;
/**
 * Calls off only what the browser announced: a link that has started ends as a close, while a
 * reload requested by the page survives.
 */
const stopped = { name: "Page.frameStoppedLoading", payload: { frameId: "main" } } as DevToolsEvent;
const cleared = { name: "Page.frameClearedScheduledNavigation", payload: { frameId: "main" } } as DevToolsEvent;

test.each<[string, DevToolsEvent[], LeaveReason | undefined, string?]>([
  ["nothing announced", [], { kind: "close" }],
  ["a reload key", [started("reloadBypassingCache")], { kind: "reload" }],
  ["the page reloads itself", [requested("main", "reload")], { kind: "reload" }],
  ["a link", [requested("main", "anchorClick")], { kind: "navigation", address: "http://a/" }],
  ["the browser's history", [started("historyDifferentDocument")], { kind: "navigation", address: "http://b/" }],
  ["a link within an embedded frame", [requested("inner", "anchorClick")], undefined, "inner"],
  ["a frame that is asked because its page closes", [], { kind: "close" }, "inner"],
  ["a frame that is asked because its page reloads", [requested("main", "reload")], { kind: "reload" }, "inner"],
  ["a page that closes while a frame loads", [requested("inner", "anchorClick")], { kind: "close" }],
  ["a link into a new tab", [requested("main", "anchorClick", "newTab")], { kind: "close" }],
  [
    "a navigation that has ended",
    [requested("main", "anchorClick"), started("differentDocument"), stopped],
    { kind: "close" },
  ],
  ["a navigation that the page gave up", [requested("main", "anchorClick"), cleared], { kind: "close" }],
  ["a reload while the last load still ends", [requested("main", "reload"), stopped], { kind: "reload" }],
  ["the host's reload while the page's own still ends", [started("reload"), cleared], { kind: "reload" }],
])("%s", (_, events, reason, frameId = "main") => {
  const reasons = createLeaveReasons("main");
  events.forEach(reasons.note);
  expect(reasons.take(frameId)).toEqual(reason);
  // Taking a reason uses it up, so the same question asked again means a close.
  expect(reasons.take(frameId)).toEqual({ kind: "close" });
});
