import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { CoreTarget } from "@riziro/shared/core-target";
import { expect, onTestFinished, test } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { createEnvironments, type EnvironmentPorts } from ".";

test("the environment in use is the current one, and only that of this computer cannot be deleted", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-environments-"));
  onTestFinished(() => removeFolder(folder));
  const targets = [
    { id: "local", name: "Desktop", kind: "local" },
    { id: "far", name: "工作室", kind: "remote" },
  ] as CoreTarget[];
  let currentId = "local";
  const environments = createEnvironments({
    path: join(folder, "environments.json"),
    targets: { snapshot: () => ({ currentId, generation: 0, targets }), endForward: async () => {} },
    canDeploy: () => false,
  } as unknown as EnvironmentPorts);
  // Creating reads first, and that first reading seeds one environment per target, so the new one
  // comes third.
  environments.create({ name: "备用", kind: "local", folders: [], envVars: {} });
  const { environments: all, homeId } = environments.list();
  expect(all.map(({ name }) => name)).toEqual(["这台电脑", "工作室", "备用"]);
  currentId = "far";
  expect(environments.list().currentId).toBe(all[1]!.id);
  // All three deletions overlap. The third is local too, yet it goes, because home is the first
  // local one. Each reads the file again after its wait, so none brings back what another removed.
  const outcomes = await Promise.allSettled(all.map(({ id }) => environments.delete(id)));
  expect(outcomes.map(({ status }) => status)).toEqual(["rejected", "fulfilled", "fulfilled"]);
  expect(environments.list()).toMatchObject({ homeId, environments: [{ id: homeId }] });
});
