import type { ExitPlanModeRequest } from "@riziro/shared/messages";
import { atom, createStore, Provider } from "jotai";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { NOTICING_MS } from "../../../lib/hands";
import { agentStateOf } from "../../../state/agents";
import { useAnswerInWords } from "./answer-in-words";
import { begunAnswerOf } from "./begun-answer";

vi.mock("../../../lib/desktop-api", () => ({
  desktopAPI: { respondExitPlanMode: () => Promise.reject(new Error("已在别处回答")) },
}));

async function composerBelowPlan() {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const store = createStore();
  const written = atom("");
  const draft = atom(
    (get) => get(written),
    (_, set, text: string) => set(written, text),
  );
  const plan = { requestId: "r", sessionId: "s" } as ExitPlanModeRequest;
  store.set(agentStateOf("s").requests, { permissions: [], questions: [], plans: [plan] });
  let answer: ReturnType<typeof useAnswerInWords>;
  function Composer() {
    answer = useAnswerInWords("s", draft);
    return null;
  }
  const page = createRoot(document.createElement("div"));
  await act(async () =>
    page.render(
      <Provider store={store}>
        <Composer />
      </Provider>,
    ),
  );
  return { store, plan, draft, answer: () => answer, write: (text: string) => act(async () => store.set(draft, text)) };
}

test("words answer only what could be read before they were begun", async () => {
  const { answer, write } = await composerBelowPlan();
  await write("ok");
  expect(answer()).toBeUndefined();
  await new Promise((resolve) => setTimeout(resolve, NOTICING_MS));
  await write("ok，开始");
  expect(answer()).toBeUndefined();
  await write("");
  await write("ok");
  expect(answer()!.isMeant()).toBe(true);
});

test("words that the agent does not get are in the composer again, before what was written since", async () => {
  const { store, plan, draft, answer } = await composerBelowPlan();
  await act(async () => {
    answer()!.send("先改第二步");
    store.set(draft, "还有");
  });
  expect(store.get(draft)).toBe("先改第二步\n\n还有");
  // The banner would send them, and leave them in the composer.
  expect(store.get(begunAnswerOf(plan, { feedback: "" })).feedback).toBe("");
});
