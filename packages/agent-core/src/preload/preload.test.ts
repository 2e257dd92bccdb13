import { createRequire } from "node:module";
import { expect, it, vi } from "vitest";
import { preload } from ".";

it("loads the whole library in many slices, with other work between them", async () => {
  const warn = vi.spyOn(console, "warn");
  const { cache } = createRequire(import.meta.url);
  const counts = new Set<number>();
  let isLoading = true;
  (function look() {
    counts.add(Object.keys(cache).length);
    if (isLoading) setImmediate(look);
  })();
  await preload("@earendil-works/pi-coding-agent");
  isLoading = false;

  expect(warn).not.toHaveBeenCalled();
  // A library that has come to hide its imports from the scan would load in a few large steps.
  expect(Object.keys(cache).length).toBeGreaterThan(1_000);
  expect(counts.size).toBeGreaterThan(10);
});
