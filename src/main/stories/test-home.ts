import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, vi } from "vitest";
import { addressesFile } from "../../../tools/testing/addresses-file";
import { removeFolder } from "../../../tools/testing/remove-folder";

/** A home folder for all hosts of a test file, which also keep their log to themselves. */
export function provideHome(environment: Record<string, string> = {}): string {
  const home = mkdtempSync(join(tmpdir(), "riziro-home-"));
  beforeAll(() => {
    // Nothing leaves this machine.
    const own = {
      HOME: home,
      USERPROFILE: home,
      RIZIRO_DISCOVERY_ADDRESS: "127.0.0.1",
      RIZIRO_ADDRESSES: addressesFile(),
    };
    for (const [name, value] of Object.entries({ ...own, ...environment })) vi.stubEnv(name, value);
    for (const level of ["log", "info", "warn", "error"] as const)
      vi.spyOn(console, level).mockImplementation(() => {});
  });
  afterAll(async () => {
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
    await removeFolder(home);
  });
  return home;
}
