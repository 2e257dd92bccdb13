/*
 * Checks that the user who made the shared temporary folder keeps its plain name, while another
 * user is given one that ends in their id.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "./private-folder";

test.skipIf(process.platform === "win32")("two users of one machine do not get in each other's way", () => {
  const shared = mkdtempSync(join(tmpdir(), "shared-"));
  vi.stubEnv("TMPDIR", shared);
  const user = vi.spyOn(process as { getuid(): number }, "getuid");
  onTestFinished(() => {
    vi.unstubAllEnvs();
    user.mockRestore();
    rmSync(shared, { recursive: true });
  });
  expect(temporaryFolder("copies")).toBe(join(shared, "copies"));
  expect(temporaryFolder("copies")).toBe(join(shared, "copies"));
  // The folder on disk still belongs to the real user, so the owner check fails and 4242 is
  // appended.
  user.mockReturnValue(4242);
  expect(temporaryFolder("copies")).toBe(join(shared, "copies-4242"));
});
