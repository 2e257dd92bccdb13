/*
 * Draws a preview tab with one entry in the state map and looks for its folder name in the text of
 * the page. The desktop API and the panel are replaced, so what is left to read comes from the
 * tab's own header.
 */
import { createStore, Provider } from "jotai";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { filePreviewStatesAtom, type FilePreviewState } from "../../state";
import { PreviewTab } from "./preview-tab";

// Each call gets a promise that never settles, so no answer can change the tab after it is drawn.
vi.mock("../../lib/desktop-api", () => ({
  desktopAPI: new Proxy({}, { get: () => () => new Promise(() => {}) }),
}));
vi.mock("./preview-panel", () => ({ PreviewPanel: () => null }));

test.each<{ state: Pick<FilePreviewState, "readOnly" | "isCopy">; shown: boolean }>([
  { state: { readOnly: true }, shown: true },
  { state: { readOnly: true, isCopy: true }, shown: false },
])("the path of a file that is shown as $state", async ({ state, shown }) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const filePath = "/项目/合同/甲.docx";
  const store = createStore();
  store.set(filePreviewStatesAtom, new Map([["p", { filePath, previewOnly: true, ...state }]]));
  const tab = { id: "p", type: "preview", sessionId: "s", title: "甲.docx", filePath } as const;
  await act(async () =>
    createRoot(document.body).render(
      <Provider store={store}>
        <PreviewTab tab={tab} />
      </Provider>,
    ),
  );
  // `合同` is a folder in the path and no part of the title, so the title alone cannot make this
  // true.
  expect(document.body.textContent!.includes("合同")).toBe(shown);
});
