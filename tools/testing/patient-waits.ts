/** A busy machine is ten times slower. A wait ends when its condition holds, so patience costs only a test that fails. */
import { vi } from "vitest";
import { slowness } from "./wine";

const { waitFor, waitUntil } = vi;
const patiently = (options?: number | object) =>
  typeof options === "number" ? options : { timeout: 60_000 * slowness, interval: 20, ...options };
vi.waitFor = (condition, options) => waitFor(condition, patiently(options));
vi.waitUntil = (condition, options) => waitUntil(condition, patiently(options));
if (slowness > 1) vi.setConfig({ testTimeout: 480_000 * slowness, hookTimeout: 240_000 * slowness });
