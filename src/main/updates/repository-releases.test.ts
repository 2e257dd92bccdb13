/*
 * Checks which requests the release list sends and what it answers when the service fails. The
 * HTTP port is a fake that notes each path, and the time comes from a number that the test moves
 * by hand. Both tests change the shared state between calls, so the order of their steps matters.
 */
import type { HttpRequest } from "@riziro/desktop/network";
import { expect, test, vi } from "vitest";
import { createRepositoryReleases } from "./repository-releases";

function start() {
  const state = { status: 200, now: 0, asked: [] as string[] };
  const of = (tag: string) => ({
    tag_name: tag,
    body: null,
    html_url: "",
    draft: false,
    prerelease: tag.includes("-"),
  });
  const http = {
    async send({ url }: HttpRequest) {
      state.asked.push(url.slice("https://api.test/repos/o/r".length));
      // Only requests for a list carry a query here; one for a tag gets a single release.
      const answer = url.includes("?") ? ["v2.0.0-rc", "v1.1.0", "v1.0.0"].map(of) : of("v1.1.0");
      const readText = async () => ({ text: JSON.stringify(answer), isComplete: true });
      return { status: state.status, headers: {}, readText } as never;
    },
  };
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const releases = createRepositoryReleases({ api: "https://api.test", owner: "o", name: "r" }, http, () => state.now);
  return { state, releases };
}

const tags = (all: readonly { tag_name: string }[]) => all.map(({ tag_name }) => tag_name);

test("the first page is remembered, and stands in for any that fails", async () => {
  const { state, releases } = start();
  expect(tags(await releases.list())).toEqual(["v1.1.0", "v1.0.0"]);
  expect(tags(await releases.list({ perPage: 1, includePrerelease: true }))).toEqual(["v2.0.0-rc"]);
  // One request has served both calls: the second took its single entry, the prerelease, from the
  // ten remembered.
  expect(state.asked).toEqual(["/releases?per_page=10&page=1"]);
  state.status = 500;
  expect(tags(await releases.list({ page: 2 }))).toEqual(["v1.1.0", "v1.0.0"]);
});

test("a service that wants to be left alone is left alone for a quarter of an hour", async () => {
  const { state, releases } = start();
  state.status = 429;
  await expect(releases.list()).rejects.toThrow("请 15 分钟后重试");
  expect(await releases.byTag("v1.1.0")).toBeNull();
  await expect(releases.list()).rejects.toThrow("请稍后再试");
  // Neither the look for a tag nor the second list has reached the service during the pause.
  expect(state.asked).toHaveLength(1);
  // The refusal came at 0, so at 900,000 ms the pause is just over and requests go out again.
  Object.assign(state, { status: 200, now: 15 * 60_000 });
  expect((await releases.byTag("v1.1.0"))?.body).toBe("");
  expect(state.asked.at(-1)).toBe("/releases/tags/v1.1.0");
});
