/*
 * Checks where the keyboard focus lands once the rewind dialog has gone, that a retry which would
 * cancel an unfinished merge waits for confirmation, and how renamed files are worded. The host is
 * replaced by mocks shared across the tests, so the real commands run against its prepared
 * answers. The first test renders the dialog, the second drives the commands through a bare store,
 * and the third needs neither.
 */
import type { RewindPlanItem } from "@riziro/shared/messages";
import { withRenames } from "@riziro/shared/sessions";
import { createStore, Provider } from "jotai";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { explain } from "./file-outcomes";
import { confirmRewind, startRewind } from "./rewind-commands";
import RewindDialog from "./rewind-dialog";
import { rewindStateOf, type Rewinding } from "./rewind-state";

/**
 * The mock below is hoisted above the imports, so its factory can only reach values that were
 * hoisted as well.
 */
const host = vi.hoisted(() => ({ prepareRewind: vi.fn(), executeRewind: vi.fn(), listRewindRecoveries: () => [] }));
vi.mock("../../../lib/desktop-api", () => ({ desktopAPI: host }));

test.each([
  { last: { work: "rewinding" }, focused: "composer" },
  { last: { result: { status: "committed" } }, focused: "composer" },
  { last: {}, focused: "opener" },
] as const)("a dialog that goes after $last leaves the keys to the $focused", async ({ last, focused }) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  Object.assign(HTMLElement.prototype, { checkVisibility: () => true, scrollIntoView() {} });
  document.body.innerHTML = `<main><button id="opener"></button><textarea id="composer" data-riziro-navigation-home></textarea></main><div></div>`;
  // The opener holds the focus before the dialog mounts, so the third case can prove that the
  // focus returns to it.
  document.getElementById("opener")!.focus();
  const rewinding = { order: { intent: "rewind" }, plan: { mode: "conversation", capability: {} }, files: [] };
  const page = createRoot(document.querySelector("div")!);
  const show = (shown?: object) =>
    act(async () =>
      page.render(
        <Provider store={createStore()}>
          {shown && <RewindDialog sessionId="s" rewinding={shown as Rewinding} />}
        </Provider>,
      ),
    );
  await show({ ...rewinding, ...last });
  await show();
  // Lets one timer round pass, so that a focus move put off until after the dialog has closed is
  // over before the assertion.
  await act(async () => new Promise((resolve) => setTimeout(resolve)));
  expect(document.activeElement!.id).toBe(focused);
});

test("who sends again is asked before a merge is called off, and hears when git has not let it go", async () => {
  const store = createStore();
  const openOperations = [{ root: "/p", kind: "merge" }];
  // A retry with one prompt and an empty file list would run unasked. The open merge alone makes
  // changesGit true, and with it needsConfirmation.
  const plan = { prompts: ["合并"], files: [], openOperations, capability: {} };
  host.prepareRewind.mockResolvedValue({ plan });
  host.executeRewind.mockResolvedValue({ status: "committed", items: [], openOperations });
  await startRewind(store, "s", { intent: "retry", target: { kind: "session-start" } });
  expect(host.executeRewind).not.toHaveBeenCalled();
  await confirmRewind(store, "s");
  // The merge is still open in the result, so saysItAll is false and the dialog keeps the result
  // instead of being set to null.
  expect(store.get(rewindStateOf("s").dialog)?.result).toMatchObject({ openOperations });
});

test("a file that gets its old name back is told of once, by both names", () => {
  const item = (relativePath: string, more: object) => ({ path: `/p/${relativePath}`, relativePath, ...more });
  const items = [
    item("a.md", { action: "restore", currentRevision: "absent", renamedTo: "/p/HX-a.md" }),
    item("HX-a.md", { action: "delete" }),
    item("src/b.ts", { action: "restore", currentRevision: "absent", renamedTo: "/p/lib/b.ts" }),
    item("lib/b.ts", { action: "delete" }),
    item("c.md", { action: "restore", currentRevision: "absent", renamedTo: "/p/d.md" }),
    item("d.md", { action: "keep", reason: "edited-after-turn" }),
  ] as RewindPlanItem[];
  // Six items become four lines: a delete is folded into the restore whose renamedTo is its path.
  // d.md is kept, not deleted, so c.md is told as a plain restore and d.md keeps its own line.
  expect(withRenames(items).map((shown) => `${shown.relativePath} ${explain(shown)}`)).toEqual([
    "a.md 由“HX-a.md”改回原名",
    "src/b.ts 由“lib/b.ts”移回原处",
    "c.md 找回被 Agent 删除的文件",
    "d.md Agent 新建之后又被修改过",
  ]);
});
