/*
 * Leads one trail through several pages and jumps, with made-up page histories in place of a
 * browser. The steps build on each other: what `follow`, `leaveFor`, `begin` and `ended` leave
 * behind is what the next expectation sees, so their order counts.
 */
import { expect, test } from "vitest";
import { createTrail } from "./trail";

const history = (currentIndex: number, ...urls: string[]) => ({
  currentIndex,
  entries: urls.map((url, id) => ({ id, url }) as never),
});

test("the way back and forward outlives the page", () => {
  const trail = createTrail();
  const ways = () => [trail.canGo(-1), trail.canGo(1)];
  trail.follow(history(1, "about:blank", "a"));
  expect(ways()).toEqual([false, false]);
  trail.follow(history(2, "about:blank", "a", "b", "c"));
  expect(trail.entryAfter(history(2, "about:blank", "a", "b", "c"), -1)).toMatchObject({ url: "a" });

  trail.ended();
  const next = history(1, "about:blank", "b");
  trail.follow(next);
  expect(ways()).toEqual([true, true]);
  expect(trail.entryAfter(next, -1)).toBeUndefined();
  expect(trail.leaveFor(-1)).toBe("a");
  trail.follow(next); // "a" is still on its way
  trail.begin(2);
  trail.follow(history(2, "about:blank", "b", "a"));
  expect(ways()).toEqual([false, true]);
  expect(trail.leaveFor(1)).toBe("b");
  trail.begin(3);
  trail.follow(history(3, "about:blank", "b", "a", "b"));
  expect(ways()).toEqual([true, true]);

  // Whoever goes elsewhere does not come forward any more.
  trail.follow(history(4, "about:blank", "b", "a", "b", "d"));
  // Back is "b", which the page itself has shown before "d". The "c" that lay ahead is gone,
  // because `follow` empties `after` once the page has more than one entry of its own.
  expect(ways()).toEqual([true, false]);
  expect(trail.leaveFor("e")).toBe("e");
  trail.ended();
  trail.follow(history(1, "about:blank", "e"));
  expect(trail.leaveFor(-1)).toBe("d");
  expect(() => createTrail().leaveFor(1)).toThrow("当前标签没有可前进的导航记录。");
});
