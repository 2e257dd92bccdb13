/*
 * Tests the memory and the back-off of the repository releases without network or waiting. A fake
 * client notes the paths asked for and answers with a status that the test sets, and the clock is
 * a number in the same state object, so a test moves time by assigning to it.
 */
import type { HttpRequest } from "@riziro/desktop/network";
import { expect, test, vi } from "vitest";
import { createRepositoryReleases } from "./published-releases";

function start() {
  const state = { status: 200, now: 0, asked: [] as string[] };
  const release = { tag_name: "v1.1.0", body: null, html_url: "", draft: false, prerelease: false };
  const http = {
    async send({ url }: HttpRequest) {
      state.asked.push(url.slice("https://api.test/repos/o/r".length));
      const readText = async () => ({ text: JSON.stringify(release), isComplete: true });
      return { status: state.status, headers: {}, readText } as never;
    },
  };
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const releases = createRepositoryReleases({ api: "https://api.test", owner: "o", name: "r" }, http, () => state.now);
  return { state, releases };
}

test("a release is remembered, and stands in when the service fails", async () => {
  const { state, releases } = start();
  for (let time = 0; time < 2; time++) expect((await releases.byTag("v1.1.0"))?.tag_name).toBe("v1.1.0");
  // Two calls but one request: the second was answered from memory.
  expect(state.asked).toEqual(["/releases/tags/v1.1.0"]);
  // At exactly ten minutes the remembered release is no longer fresh, so the service is asked,
  // fails with 500, and the old one is returned.
  Object.assign(state, { status: 500, now: 10 * 60_000 });
  expect((await releases.byTag("v1.1.0"))?.tag_name).toBe("v1.1.0");
});

test("a service that wants to be left alone is left alone for a quarter of an hour", async () => {
  const { state, releases } = start();
  state.status = 429;
  for (let time = 0; time < 2; time++) expect(await releases.byTag("v1.1.0")).toBeNull();
  expect(state.asked).toHaveLength(1);
  // The back-off ends at exactly this moment, so the next call goes out again.
  Object.assign(state, { status: 200, now: 15 * 60_000 });
  expect((await releases.byTag("v1.1.0"))?.body).toBe("");
  expect(state.asked.at(-1)).toBe("/releases/tags/v1.1.0");
});
