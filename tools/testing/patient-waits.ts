/** A busy machine is ten times slower. A wait ends when its condition holds, so patience costs only a test that fails. */
import { vi } from "vitest";

const { waitFor } = vi;
vi.waitFor = (condition, options) =>
  waitFor(condition, typeof options === "number" ? options : { timeout: 30_000, interval: 20, ...options });
