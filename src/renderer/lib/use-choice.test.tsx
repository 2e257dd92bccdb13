/*
 * Holds the first save open while two more choices arrive, then lets it fail, and checks what is
 * shown and saved.
 */
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { useChoice } from "./use-choice";

vi.mock("./toast", () => ({ toast: { error: vi.fn() } }));

test("of what is chosen while another choice is saved the last is saved too, whatever became of the first", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const first = Promise.withResolvers<void>();
  // Only the first call gets the open promise; later ones resolve at once.
  const save = vi.fn(async (_: string) => {}).mockReturnValueOnce(first.promise);
  let control: ReturnType<typeof useChoice<string>>;
  function Control() {
    control = useChoice("没能保存", save);
    return control.unsaved;
  }
  const page = document.body.appendChild(document.createElement("div"));
  await act(async () => createRoot(page).render(<Control />));
  // The first choice starts saving immediately; the others find that run busy and merely replace
  // what waits.
  await act(async () => ["浅色", "深色", "跟随系统"].forEach((mode) => control.choose(mode)));
  expect([page.textContent, save.mock.calls]).toEqual(["跟随系统", [["浅色"]]]);
  // With a newer choice waiting, this failure does not end the loop.
  await act(async () => first.reject(new Error("磁盘忙")));
  expect([page.textContent, save.mock.calls]).toEqual(["", [["浅色"], ["跟随系统"]]]);
});
