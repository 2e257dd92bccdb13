/*
 * Renders the view with a fake reader that refuses whatever password it gets and asks again. Three
 * passwords typed and sent in turn must all arrive, which needs a form that can be sent again
 * after each refusal.
 */
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { PdfView } from "./pdf-view";

/**
 * Mocks are moved above the imports, so what they refer to is hoisted with them.
 */
const asked = vi.hoisted(() => ({ tried: [] as string[] }));
vi.mock("../../../lib/desktop-api", () => ({ desktopAPI: { resolveFilePath: async () => ({ url: "a.pdf" }) } }));
vi.mock("./pdf-reader", () => ({
  createPdfReader: (
    _: unknown,
    events: { askPassword(isRetry: boolean, answer: (password: string) => void): void },
  ) => ({
    finder: null,
    end() {},
    // Never settles: the document stays locked, and no outline is asked for.
    open: () =>
      new Promise(() => {
        const ask = () =>
          events.askPassword(asked.tried.length > 0, (password) => {
            asked.tried.push(password);
            ask();
          });
        ask();
      }),
  }),
}));

test("a locked document takes a password after any number of wrong ones", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const file = { filePath: "/a.pdf", access: {}, revision: "1", size: 1, isReadOnly: true, hasContents: false };
  await act(async () => createRoot(document.body).render(<PdfView {...file} />));
  for (const password of ["一", "二", "三"]) {
    // Looked up in each round, because a new question mounts a new form.
    const field = document.querySelector("input")!;
    await act(async () => {
      // React watches the value property on the element itself. The prototype's setter goes past
      // that, so the input event counts as a change.
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!.set!.call(field, password);
      field.dispatchEvent(new Event("input", { bubbles: true }));
    });
    await act(async () => document.querySelector<HTMLButtonElement>("[type=submit]")!.click());
  }
  expect(asked.tried).toEqual(["一", "二", "三"]);
});
