/*
 * Checks how a program's output and exit code together become a login state and label, and that
 * printed keys are masked.
 */
import { expect, test } from "vitest";
import { cleaned, parseLarkAuthStatus } from "./printed";

// The first row shows the precedence: an active status loses to an expired token.
test.each([
  [{ identities: { user: { status: "active", tokenStatus: "expired" } } }, 0, "reauthorization_required", null],
  [{ loggedIn: true, email: "a@b.cn" }, 1, "reauthorization_required", "a@b.cn"],
  [{ identities: { user: { status: "ready", userName: "王一" } } }, 0, "logged_in", "王一"],
  ["You are logged in as wang@example.com", 0, "logged_in", "wang@example.com"],
  ["Not logged in", 0, "reauthorization_required", null],
  [{}, 0, "logged_out", null],
])("%j with exit code %i means %s", (output, exitCode, state, userLabel) => {
  // Objects become JSON and are read by field, while strings are searched as text.
  const text = typeof output === "string" ? output : JSON.stringify(output);
  expect(parseLarkAuthStatus(text, exitCode)).toMatchObject({ state, userLabel });
});

test("no key that a program prints is passed on", () => {
  expect(cleaned('{"app_secret": "abc123"} token=xyz Authorization: Bearer q1 https://a.cn/b?code=9')).not.toMatch(
    /abc123|xyz|q1|code=9/,
  );
});
