/*
 * Renders the form view with an editor id that the list does not hold, and checks the message, the
 * absence of inputs and the way back.
 */
import { createStore, Provider } from "jotai";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { automationEditorAtom, automationsAtom } from "../../../../state/automations";
import { AutomationFormView } from "./automation-form";

// An empty object is enough, as this path calls no host method.
vi.mock("../../../../lib/desktop-api", () => ({ desktopAPI: {} }));

test("who is led to a task that is not here finds no form for a new one, and gets to the list", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const store = createStore();
  // Empty but loaded: with null the view would render nothing at all.
  store.set(automationsAtom, []);
  store.set(automationEditorAtom, { id: "of-another-computer" });
  const place = document.body.appendChild(document.createElement("div"));
  const view = (
    <Provider store={store}>
      <AutomationFormView />
    </Provider>
  );
  await act(async () => createRoot(place).render(view));
  expect(place.textContent).toContain("这里没有这个定时任务");
  expect(place.querySelectorAll("input, textarea, [contenteditable]")).toHaveLength(0);
  // The only button rendered here clears the editor atom.
  await act(async () => place.querySelector("button")!.click());
  expect(store.get(automationEditorAtom)).toBeNull();
});
