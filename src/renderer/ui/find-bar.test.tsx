/*
 * Plays an input method's events on a `FindBar` and checks which queries come out. `Searched` owns
 * the query and logs each `onChange` in `asked`, so the field's text can be compared with what was
 * asked.
 */
import { act, useState } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { FindBar } from "./find-bar";

test("nobody looks for the letters of a word that is still being spelled", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const asked: string[] = [];
  function Searched() {
    const [query, setQuery] = useState("货");
    const change = (text: string) => {
      asked.push(text);
      setQuery(text);
    };
    const names = { previous: "上", next: "下", close: "关" };
    const none = () => {};
    return (
      <FindBar
        label="查找"
        onChange={change}
        onStep={none}
        onClose={none}
        canStep
        status=""
        toggles={[]}
        {...{ names, query }}
      />
    );
  }
  await act(async () => createRoot(document.body).render(<Searched />));
  const field = document.querySelector("input")!;
  const happens = (type: string, text: string) =>
    act(async () => {
      // React puts its own `value` property on the element to track changes. Setting through the
      // prototype goes around it; otherwise React would see no difference and drop the input
      // event.
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!.set!.call(field, text);
      field.dispatchEvent(new (type === "input" ? InputEvent : CompositionEvent)(type, { bubbles: true }));
    });
  await happens("compositionstart", "货");
  await happens("input", "货kuan");
  expect([field.value, asked]).toEqual(["货kuan", []]);
  await happens("input", "货款");
  await happens("compositionend", "货款");
  // The finished word is asked for once, at the end of the composition.
  expect([field.value, asked]).toEqual(["货款", ["货款"]]);
});
