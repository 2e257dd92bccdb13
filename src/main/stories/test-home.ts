import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, vi } from "vitest";

/** A home folder for all hosts of a test file, which also keep their log to themselves. */
export function provideHome(environment: Record<string, string> = {}): string {
  const home = mkdtempSync(join(tmpdir(), "riziro-home-"));
  beforeAll(() => {
    for (const [name, value] of Object.entries({ HOME: home, ...environment })) vi.stubEnv(name, value);
    for (const level of ["log", "info", "warn", "error"] as const)
      vi.spyOn(console, level).mockImplementation(() => {});
  });
  afterAll(() => {
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true, force: true });
  });
  return home;
}
