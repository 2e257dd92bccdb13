/*
 * Checks that a change of Core does not pass for a change of Skills. A mocked host serves whatever
 * Skills the test has set and lets it announce changes, while mocked toasts record what the person
 * would be told. The steps run in order on one store: first reading, change of Core, announcement
 * without a difference, announcement with one.
 */
import type { WindowBootstrap, WorkspaceCapabilities } from "@riziro/shared/messages";
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";
import { toast } from "../../lib/toast";
import { coreTargetStateAtom } from "../core-target/core-target-atoms";
import { windowBootstrapAtom } from "../window/window-atoms";
import { followCapabilities } from "./capabilities";
import { agentWorkspacesAtom } from "./workspaces";

/**
 * Vitest moves the mocks above the imports, so what their factories use has to be hoisted as well.
 */
const host = vi.hoisted(() => ({ skills: ["写周报"], tellOfChange: () => {} }));
vi.mock("../../lib/toast", () => ({ toast: { success: vi.fn(), info: vi.fn() } }));
vi.mock("../../lib/desktop-api", () => ({
  desktopAPI: {
    getWorkspaceCapabilities: async () =>
      ({
        mcpServers: [],
        skills: host.skills.map((name) => ({ slug: name, name, enabled: true })),
      }) as unknown as WorkspaceCapabilities,
    // Keeps the reload function, with which the test later plays the host's announcement.
    onCapabilitiesChanged(reload: () => void) {
      host.tellOfChange = reload;
      return () => {};
    },
  },
}));

test("Skills of another Core are no news, although its workspace is called the same", async () => {
  const store = createStore();
  store.set(windowBootstrapAtom, { windowId: "main", isPrimary: true } as WindowBootstrap);
  store.set(agentWorkspacesAtom, [{ id: "w", slug: "default" }] as never);
  const release = followCapabilities(store);
  // By the time an immediate runs, the promises of the mocked host have settled and the reading
  // has been taken in.
  await new Promise(setImmediate);

  const targets = [{ id: "far", kind: "remote", status: "connected", coreId: "far" }];
  host.skills = ["翻译"];
  // The slug stays "default" and only the Core differs.
  store.set(coreTargetStateAtom, { currentId: "far", generation: 1, targets } as never);
  await new Promise(setImmediate);
  host.tellOfChange();
  await new Promise(setImmediate);
  expect(toast.success).not.toHaveBeenCalled();
  host.skills = ["翻译", "校对"];
  host.tellOfChange();
  await new Promise(setImmediate);
  // Exactly one notice: "翻译" was there at the first reading from this Core, so only "校对" is new.
  expect(vi.mocked(toast.success).mock.calls).toEqual([["工作区有了新的 Skill: 校对"]]);
  expect(toast.info).not.toHaveBeenCalled();
  release();
});
