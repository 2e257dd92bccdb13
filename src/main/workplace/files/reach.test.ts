/*
 * Spells one session path in three ways, with the platform reported as darwin, and expects the
 * same answers each time about its work folder and about what the program keeps for itself.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { FilesPorts } from "./ports";
import { createReach } from "./reach";
import type { WorkspaceConfigs } from "./workspace-config";

const ours = "/Users/Jos\u00e9/.riziro";
const session = "agent-workspaces/a/sessions/b";

test.skipIf(process.platform === "win32").each([
  ["as it is", ours],
  ["in small letters", ours.toLowerCase()],
  ["with é as two characters", ours.normalize("NFD")],
])("on a Mac, a page of a session reads no more than the session's folder: %s", async (_, spelled) => {
  const platform = vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  onTestFinished(() => platform.mockRestore());
  const layout = { configDir: ours, agentWorkspacesDir: `${ours}/agent-workspaces` };
  const ports = { layout, homeDir: "/Users/Jos\u00e9", sessions: { listWorkspaces: () => [] } };
  // The empty configs suffice because no workspace is listed and the page lies under
  // agentWorkspacesDir, so configs.read is not called.
  const reach = createReach(ports as unknown as FilesPorts, {} as WorkspaceConfigs);
  expect(await reach.workFolderOf(`${spelled}/${session}/site/index.html`)).toBe(`${ours}/${session}`);
  expect(await reach.isKeptByProgram(`${spelled}/${session}/site`)).toBe(false);
  expect(await reach.isKeptByProgram(`${spelled}/agent-workspaces/a/config.json`)).toBe(true);
});
