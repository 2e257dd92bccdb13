/*
 * Checks small rules that need no running browser: whether a click may be repeated, how typed keys
 * are read, which elements stay under a limit and how long a reference stays good. Most cases are
 * tables of input and expected result. The last test instead takes one set of references through
 * its whole life, so the order of its steps matters.
 */
import { mostTelling } from "@riziro/shared/page-visitor";
import { expect, test } from "vitest";
import type { PageFrame } from "../page/frames";
import { kindOfTarget } from "./target-kind";
import { parseBrowserPress } from "./keys";
import { createReferences } from "./references";

// Words count before the role: 提交订单 contains 提交 and is refused a retry although it sits on a
// button, while 更多 matches no such word and the role decides.
test.each([
  ["link", "首页", "safe-retry"],
  ["button", "更多", "safe-retry"],
  ["button", "提交订单", "non-retryable"],
  ["button", "Delete account", "non-retryable"],
  // A second click would take the first one back.
  ["checkbox", "记住我", "other"],
  ["switch", "深色", "other"],
])("%s %s is %s", (role, name, kind) => expect(kindOfTarget({ role, name })).toBe(kind));

test.each([
  ["Enter", { kind: "key", key: "Enter", keyCode: 13, modifiers: 0 }],
  ["Shift+Tab", { kind: "key", key: "Tab", modifiers: 8 }],
  ["Control+a", { kind: "key", key: "a", code: "KeyA", modifiers: 2 }],
  ["Space", { kind: "text", text: " " }],
  ["1+1", { kind: "text", text: "1+1" }],
  ["一\t二\n", { kind: "text", text: "一\t二\n" }],
])("pressing %j", (input, press) => expect(parseBrowserPress(input)).toMatchObject(press));

test.each([
  ["", "需要导航键或非空文本"],
  ["\u0007", "不支持的控制字符"],
  ["长".repeat(10_001), "不能超过 10000 个字符"],
])("refuses to press %j", (input, reason) => expect(() => parseBrowserPress(input)).toThrow(reason));

const frame = { frameId: "main" } as PageFrame;

// The three lowest ranks are 0, 0 and 1, at places 1, 4 and 3; they come back in the order of
// their places.
test("controls come before texts when there is not room for all, and keep their order", () => {
  const elements = [2, 0, 3, 1, 0].map((rank, place) => ({ rank, place }));
  expect(mostTelling(elements, 3).map(({ place }) => place)).toEqual([1, 3, 4]);
});

test("a reference lives until the agent looks again, or the page shows something else", () => {
  const references = createReferences();
  const seen = { frame, id: 1, role: "button", name: "买", editable: false };
  const { signal } = new AbortController();
  references.renew([seen]);
  references.markUncertain("r1-1");
  expect(() => references.assertCertain("r1-1")).toThrow("先重新调用 BrowserObserve");
  // Taken before the second renewal, so the check belongs to the first look and throws once
  // another has replaced it.
  const check = references.guard(signal);
  references.renew([seen]);
  expect(check).toThrow("已变化");
  expect(() => references.resolve("r1-1")).toThrow("已失效");
  expect(references.resolve("r2-1").label).toBe("button「买」");
  references.invalidate();
  expect(() => references.resolve("r2-1")).toThrow("已失效");
});
