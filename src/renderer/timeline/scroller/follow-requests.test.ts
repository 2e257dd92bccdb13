/*
 * Changes one field at a time of a loaded, active view with one new request. An expected baseline
 * of 1 means the request is used up; 0 keeps it for later.
 */
import { expect, test } from "vitest";
import { decideFollowIntent } from "./follow-requests";

test.each([
  ["is followed", {}, 1, true],
  ["waits until the messages are there", { isLoaded: false }, 0, false],
  ["is dropped by a view that is not active", { isActive: false }, 1, false],
  ["of another conversation is not ours", { sessionId: "b" }, 1, false],
])("a request %s", (_, change, count, follows) => {
  const now = { sessionId: "a", count: 1, isLoaded: true, isActive: true, ...change };
  expect(decideFollowIntent({ sessionId: "a", count: 0 }, now)).toMatchObject({ baseline: { count }, follows });
});
