/*
 * Checks which update sources a build gets, in what order they are asked and what comes out when
 * some fail. Each table row of the first test changes a common build in one point and compares the
 * ids that are left. The later tests build their sources in the same way and hand them to the
 * ranking and the search, with probes and attempts that answer from memory.
 */
import { expect, test, vi } from "vitest";
import { buildUpdateSources, leadsSafelyFrom, rankByReachability, trySources, type UpdateSource } from "./sources";

const feeds = {
  domestic: "https://one.test/feed",
  "domestic-fallback": "https://two.test/feed/",
  public: "https://three.test",
};
const build = { version: "1.0.0", edition: "oss", feeds, override: undefined } as const;
const ids = (sources: readonly UpdateSource[]) => sources.map(({ id }) => id).join(" ");

test.each([
  ["the open edition has one more", {}, "domestic domestic-fallback public"],
  ["than the hosted one", { edition: "commercial" }, "domestic domestic-fallback"],
  ["the person's own comes first", { override: "https://mine.test" }, "override domestic domestic-fallback public"],
  ["unless it is one of ours", { override: "https://ONE.test/feed/" }, "domestic domestic-fallback public"],
  ["without a certificate it does not count", { override: "http://mine.test" }, "domestic domestic-fallback public"],
  ["nor without a name", { override: "https://10.0.0.1/" }, "domestic domestic-fallback public"],
  ["a beta is updated by hand", { version: "1.1.0-beta.2" }, ""],
  ["an address that is missing is not asked", { feeds: { ...feeds, domestic: "" } }, "domestic-fallback public"],
] as const)("%s", (_, given, expected) => {
  // Two rows name an override that is refused, which warns on the console.
  vi.spyOn(console, "warn").mockImplementation(() => {});
  expect(ids(buildUpdateSources({ ...build, ...given }))).toBe(expected);
});

test.each([
  ["https://one.test", "https://cdn.test/x", true],
  ["https://one.test", "http://cdn.test/x", false],
  ["https://one.test", "http://127.0.0.1:631/x", false],
  ["http://127.0.0.1:8000", "http://127.0.0.1:8001/x", true],
])("from %s to %s: %s", (first, url, isSafe) => expect(leadsSafelyFrom(first)(new URL(url))).toBe(isSafe));

test("the quickest is asked first, and silent ones only when all are silent", async () => {
  const sources = buildUpdateSources(build);
  // The fallback has no entry, so its timer fires at once and its probe says no. It is the
  // quickest of the three and must still be dropped.
  const answers = { domestic: 40, public: 1 } as Partial<Record<UpdateSource["id"], number>>;
  const probe = async ({ id }: UpdateSource) => {
    await new Promise((resolve) => setTimeout(resolve, answers[id]));
    return id in answers;
  };
  expect(ids((await rankByReachability(sources, probe)).ranked)).toBe("public domestic");
  expect(ids((await rankByReachability(sources, async () => false)).ranked)).toBe(ids(sources));
});

test("a source without news does not end the search; what failed is told when none has answered", async () => {
  const sources = buildUpdateSources(build);
  const failed = vi.fn();
  // For the first two sources this gives false, so the search has to go on to the third.
  const found = await trySources(sources, async ({ id }) => id === "public" && "1.1.0", failed);
  expect(found).toBe("1.1.0");
  const refuse = async ({ id }: UpdateSource) => {
    if (id === "domestic") return false as const;
    throw new Error("HTTP 500");
  };
  expect(await trySources(sources, refuse, failed)).toBe(false);
  // Without the first source nobody answers with false, so the failures are thrown, joined in the
  // order of asking.
  await expect(trySources(sources.slice(1), refuse, failed)).rejects.toThrow(
    "备用国内更新源: HTTP 500；公开更新源: HTTP 500",
  );
  await expect(trySources([], refuse, failed)).rejects.toThrow("所有更新源均不可用");
});
