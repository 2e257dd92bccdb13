/*
 * Checks how leaving a page plays together with a save that is still running. The helper renders
 * the real editor on a folder whose `write` stays open until the test settles it, then switches
 * the main view in the store. The tests read back which view is active and whether an alert dialog
 * is on the page.
 */
import { createStore, Provider } from "jotai";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { activeMainViewAtom } from "../../state";
import { TextFileEditor } from "./text-file-editor";
import type { TextFolder } from "./text-folder";
import { useTextFiles } from "./use-text-files";

vi.mock("../../lib/desktop-api", () => ({ desktopAPI: {} }));

/** A note is changed and saved, and before the host has answered the person goes to another page. */
async function leaveWhileSaving() {
  // React asks for this flag before it accepts `act` outside a test renderer.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // Held open so that the page can be left while the write is still under way.
  const answer = Promise.withResolvers<void>();
  const folder: TextFolder = {
    list: async () => [],
    // The size fits the text: this one character takes three bytes in UTF-8.
    read: async (relativePath) => ({ relativePath, content: "旧", isText: true, size: 3 }),
    write: () => answer.promise,
  };
  const store = createStore();
  store.set(activeMainViewAtom, "agent-memory");
  // Assigned anew at each render, so the helpers below use the latest `files` and not those of the
  // first render.
  let files: ReturnType<typeof useTextFiles>;
  function Page() {
    files = useTextFiles(folder, "笔记.txt");
    return <TextFileEditor files={files} />;
  }
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  await act(async () =>
    root.render(
      <Provider store={store}>
        <Page />
      </Provider>,
    ),
  );
  const type = (text: string) => act(async () => files.edit(text));
  await type("新");
  await act(async () => files.saveAloud());
  await act(async () => store.set(activeMainViewAtom, "planning-todos"));
  return {
    type,
    // One call serves both ways: the error is the reason when rejecting and merely a value when
    // resolving. The cast satisfies both signatures.
    answer: (how: "resolve" | "reject") => act(async () => answer[how](new Error("磁盘已满") as never)),
    seen: () => [store.get(activeMainViewAtom), document.querySelector("[role=alertdialog]") ? "asked" : "not asked"],
    end: () => act(async () => root.unmount()),
  };
}

test("whoever saves and leaves at once is led on when it is saved, and asked only when something is left", async () => {
  const saved = await leaveWhileSaving();
  expect(saved.seen()).toEqual(["agent-memory", "not asked"]);
  await saved.answer("resolve");
  expect(saved.seen()).toEqual(["planning-todos", "not asked"]);
  // The departure is over by now, so a new edit alone must not bring up the question.
  await saved.type("更新");
  expect(saved.seen()).toEqual(["planning-todos", "not asked"]);
  // Unmounting matters between the cases, because `seen` searches the whole document and would
  // find a dialog left by an earlier one.
  await saved.end();

  const failed = await leaveWhileSaving();
  await failed.answer("reject");
  expect(failed.seen()).toEqual(["agent-memory", "asked"]);
  await failed.end();

  // The save covers only "新"; what is typed while it runs is still unsaved when it succeeds, so
  // the question has to come.
  const wentOn = await leaveWhileSaving();
  await wentOn.type("新，还没写完");
  await wentOn.answer("resolve");
  expect(wentOn.seen()).toEqual(["agent-memory", "asked"]);
  await wentOn.end();
});
