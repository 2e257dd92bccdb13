/*
 * These tests check when a question is put to the person and when an earlier answer spares it. The
 * message box is a stub that records each text and returns the index of a button, where 0 refuses.
 * Answers belong to the view object, so each test passes one view through its calls.
 */
import { expect, test } from "vitest";
import type { PluginPageView } from "../pages/views";
import type { OperationCall } from "./operation";
import { createPerson, type PersonPorts } from "./person";

const personWho = (showMessage: PersonPorts["dialogs"]["showMessage"]) =>
  createPerson({ dialogs: { showMessage }, mainWindow: () => ({}) as never, nameOfWorkspace: (id) => `工作 ${id}` });
const callOf = (view: Partial<PluginPageView>, inputHash: string, signal = new AbortController().signal) =>
  ({ plugin: { manifest: { id: "a.b", name: "日历" } }, view, inputHash, signal }) as unknown as OperationCall;

test("a yes counts for what the person saw, and only while the page still waits for it", async () => {
  const asked: string[] = [];
  const given = new AbortController();
  const person = personWho(async ({ text }) => {
    // `push` returns the new length, so only the first question aborts its own signal. Its yes is
    // then thrown away, which is why the next call has to ask again.
    if (asked.push(text) === 1) given.abort();
    return 1;
  });
  const view = {};
  const confirm = (inputHash: string, signal?: AbortSignal) =>
    person.confirm(callOf(view, inputHash, signal), "sessions.preset.request", {
      confirmationId: "1",
      deed: "把预设换成「安全」\n• 什么都可以",
    });
  await expect(confirm("safe", given.signal)).rejects.toThrow();
  await confirm("safe");
  await confirm("safe");
  expect(asked).toEqual(Array(2).fill("「日历」想要把预设换成「安全」 • 什么都可以"));
  await expect(confirm("automatic")).rejects.toThrow("confirmationId 已用于另一项更改");
});

test("a person is asked no more about one workspace, and a page that they refuse waits for their click", async () => {
  const asked: string[] = [];
  let answer = 2;
  const person = personWho(async ({ text }) => {
    asked.push(text);
    return answer;
  });
  const view: Partial<PluginPageView> = { lastClick: 0 };
  let count = 0;
  const write = (workspaceId: string) => {
    const change = { confirmationId: `${++count}`, deed: "修改文件", workspaceId, always: "修改文件" };
    return person.confirm(callOf(view, `${count}`), "workspace.files.write", change);
  };
  await write("a");
  await write("a");
  // The second write has another confirmationId and hash, so only the answer 2 kept for this
  // workspace can spare the question.
  expect(asked).toEqual([expect.stringContaining("它可以直接在工作区「工作 a」里修改文件")]);

  answer = 0;
  for (let times = 0; times < 3; times++) await expect(write("b")).rejects.toThrow("用户没有允许这项更改");
  await expect(write("b")).rejects.toThrow("请等用户再次点击页面后再试");
  // The click must be later than the last refusal, even within the same millisecond.
  view.lastClick = Date.now() + 1;
  await expect(write("b")).rejects.toThrow("用户没有允许这项更改");
  // One question for workspace a, three refused ones, and one after the click.
  expect(asked).toHaveLength(5);
});
