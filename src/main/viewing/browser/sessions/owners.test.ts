/*
 * Runs createOwners on stub ports, with a plain record saying which windows show which session.
 * The table takes claim through two passes and each of its four refusals, and the last test
 * follows ownerOf while a session moves.
 */
import type { DesktopWindow } from "@riziro/desktop";
import { expect, test } from "vitest";
import { createOwners } from "./owners";

const [main, other, popup] = ["main", "other", "popup"].map((id) => ({ id, isClosed: false }) as DesktopWindow) as [
  DesktopWindow,
  DesktopWindow,
  DesktopWindow,
];

function setUp(shown: Record<string, DesktopWindow[]>) {
  return createOwners({
    isAppWindow: (window) => window !== popup,
    isServedTo: (_, sessionId) => !sessionId.startsWith("core:"),
    // Looked up anew on each call, so a test moves a session by changing the record it passed in.
    windowsWith: (sessionId) => shown[sessionId] ?? [],
    primaryWindow: () => undefined,
    mayClaim: (window, sessionId) => window === other && sessionId === "opened-with",
  });
}

test.each([
  ["shown here", main, "shown", undefined],
  ["a window opened for it", other, "opened-with", undefined],
  ["a popup", popup, "shown", "仅完整应用窗口可以操作受管浏览器。"],
  ["another Core's", main, "core:a:1", "浏览器会话不属于当前 Core。"],
  ["shown elsewhere", other, "shown", "浏览器会话属于其他窗口。"],
  ["shown nowhere", main, "unshown", "窗口尚未取得浏览器会话归属。"],
])("%s", (_, window, sessionId, refusal) => {
  // Owners are fresh for each row, so "unshown" has no earlier owner and reaches the last check.
  const claim = () => setUp({ shown: [main] }).claim(window, sessionId);
  if (refusal) expect(claim).toThrow(refusal);
  else expect(claim).not.toThrow();
});

test("a session that goes to another window takes its browser along", () => {
  const shown = { session: [main] };
  const owners = setUp(shown);
  owners.claim(main, "session");
  shown.session = [main, other]; // while its tab moves
  expect(owners.ownerOf("session")).toBe(main);
  // Main no longer shows it, so ownerOf takes the first window that does, without another claim.
  shown.session = [other];
  expect(owners.ownerOf("session")).toBe(other);
});
