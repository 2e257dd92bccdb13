/** The waits of the test library are as patient as our own. */
import { vi } from "vitest";
import { patienceMs } from "./patience.mjs";
import { slowness } from "./wine";

const { waitFor, waitUntil } = vi;
const patiently = (options?: number | object) =>
  typeof options === "number" ? options : { timeout: patienceMs * slowness, interval: 20, ...options };
vi.waitFor = (condition, options) => waitFor(condition, patiently(options));
vi.waitUntil = (condition, options) => waitUntil(condition, patiently(options));
if (slowness > 1) vi.setConfig({ testTimeout: 480_000 * slowness, hookTimeout: 240_000 * slowness });
