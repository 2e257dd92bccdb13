import { createStore, Provider } from "jotai";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import RewindDialog from "./rewind-dialog";
import type { Rewinding } from "./rewind-state";

vi.mock("../../../lib/desktop-api", () => ({ desktopAPI: {} }));

test.each([
  { last: { work: "rewinding" }, focused: "composer" },
  { last: { result: { status: "committed" } }, focused: "composer" },
  { last: {}, focused: "opener" },
] as const)("a dialog that goes after $last leaves the keys to the $focused", async ({ last, focused }) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  Object.assign(HTMLElement.prototype, { checkVisibility: () => true, scrollIntoView() {} });
  document.body.innerHTML = `<main><button id="opener"></button><textarea id="composer" data-riziro-navigation-home></textarea></main><div></div>`;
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
  await act(async () => new Promise((resolve) => setTimeout(resolve)));
  expect(document.activeElement!.id).toBe(focused);
});
