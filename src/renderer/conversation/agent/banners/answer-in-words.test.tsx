/*
 * Tests how words written in the composer answer a waiting request, or do not. `openComposer`
 * renders the hook with a store and imitates sending, while a fake host records in `heard` what
 * reaches it. Time matters: a request counts as read only after a short wait, and words begun
 * before that are not taken for an answer. The tests therefore differ mainly in what is written
 * before the request, during the reply and after it.
 */
import type {
  AskUserRequest,
  ExitPlanModeRequest,
  PermissionRequest,
  PersonRequest,
  UserQuestion,
} from "@riziro/shared/messages";
import { createStore, Provider } from "jotai";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { beforeEach, expect, test, vi } from "vitest";
import { NOTICING_MS } from "../../../lib/hands";
import { entryOf } from "../../../attachments";
import { agentDraftsAtom, agentStateOf } from "../../../state/agents";
import { draftAtomOf } from "../../composer/draft";
import { agentTrayOf } from "../sending/agent-message";
import { sendDraft } from "../sending/send-draft";
import { returnIfEarly, useAnswerInWords } from "./answer-in-words";
import { begunAnswerOf } from "./begun-answer";

/**
 * Made with `vi.hoisted` because mock factories are moved above ordinary declarations. `heard`
 * lists what the host accepted, `isGone` makes it refuse, and `meanwhile` stands for what happens
 * while a reply is under way.
 */
const host = vi.hoisted(() => ({ heard: [] as unknown[], isGone: false, meanwhile() {} }));
vi.mock("../../../lib/desktop-api", () => {
  const hear =
    (name: string) =>
    async ({ behavior, userMessage, answers, action, feedback }: Record<string, unknown>) => {
      // Runs before the refusal, so a test can change the draft while the reply is still open.
      host.meanwhile();
      if (host.isGone) throw new Error("已在别处回答");
      // Records the first field that is present. The order matters for plans: feedback comes
      // before the action, so an answer with words is recorded as those words, and a plain yes as
      // "approve_edit".
      host.heard.push([name, behavior ?? userMessage ?? answers ?? feedback ?? action]);
    };
  const names = ["queueAgentMessage", "respondPermission", "respondAskUser", "respondExitPlanMode"];
  // Gives every file the same path, which is enough for tests that place one picture.
  const placeFiles = async (_: string, files: { filename: string }[]) =>
    files.map((file) => ({ ...file, path: "图.png" }));
  const files = { placeFiles, forgetHeldFile: async () => {}, forgetDrafts: async () => {} };
  return { desktopAPI: { ...files, ...Object.fromEntries(names.map((name) => [name, hear(name)])) } };
});

// Shortens the wait and leaves the rest of the module real. The import above gets this value too,
// so `2 * NOTICING_MS` is 40 ms.
vi.mock("../../../lib/hands", async (original) => ({ ...(await original<object>()), NOTICING_MS: 20 }));
vi.mock("../../../attachments/held-files", async (original) => ({
  ...(await original<object>()),
  takeEarlierFiles: async () => {},
}));
// No kept draft is read back, so the words in the composer are those that a test puts there.
vi.mock("../../../state/drafts/kept-drafts", () => ({
  openKeptDrafts: () => ({ read: async () => undefined, write() {}, follow() {} }),
}));

beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // Changes the object in place, because the mocked methods hold on to it; a new object would not
  // reach them.
  Object.assign(host, { heard: [], isGone: false, meanwhile() {} });
});

/**
 * The requests of a test belong to one session and one run and differ in their id and kind.
 */
const ids = (requestId: string) => ({ requestId, sessionId: "s", runId: "run" });

const permission = (id: string) => ({ ...ids(id), kind: "permission", toolName: "Bash" }) as PermissionRequest;
const plan = (id: string) => ({ ...ids(id), kind: "plan" }) as ExitPlanModeRequest;
const asking = (id: string, question: UserQuestion) =>
  ({ ...ids(id), kind: "question", questions: [question] }) as AskUserRequest;

async function openComposer(requests: PersonRequest[], begun = "") {
  const store = createStore();
  const draft = draftAtomOf(agentDraftsAtom, "s");
  // The draft is filled before the request is added and the hook first rendered, so `begun` stands
  // for words that were there earlier than the request.
  store.set(draft, begun);
  store.set(agentStateOf("s").requests, requests);
  let answer: ReturnType<typeof useAnswerInWords>;
  function Composer() {
    // Keeps the hook's latest result. It is replaced on a later render, so tests call `answer()`
    // anew instead of holding on to a value.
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
  return {
    store,
    draft,
    answer: () => answer,
    write: (text: string) => act(async () => store.set(draft, text)),
    /** What stands there already, or is written now that the request has been read. */
    async send(text: string) {
      // Waits out the time after which a request counts as read, before the words are set.
      await new Promise((resolve) => setTimeout(resolve, 2 * NOTICING_MS));
      await act(async () => store.set(draft, text));
      store.set(draft, "");
      await act(async () => {
        // Makes the same choice as `send` in the composer stack. `sendDraft` is awaited here, but
        // `answer.send` is not, so a test with slower steps has to wait for the host itself.
        if (answer?.isMeant(text)) answer.send(text);
        else await sendDraft(store, "s", text, returnIfEarly(store, "s", draft, text));
      });
    },
  };
}

// The same words count differently by when they were begun. They stood there before the request
// and are no answer; after the wait, emptying the draft and writing them again makes them one.
test("words answer only what could be read before they were begun", async () => {
  const { answer, write } = await openComposer([plan("read")], "顺便改错字");
  expect(answer()).toBeUndefined();
  await new Promise((resolve) => setTimeout(resolve, 2 * NOTICING_MS));
  await write("");
  await write("顺便改错字");
  expect(answer()!.placeholder).toBeDefined();
});

// The first attempt reaches nobody: the text comes back to the draft and `heard` stays empty. The
// second is written after the request could be read, and approves the plan.
test("a yes that was begun before the request waits for no other one: it counts when it is sent again", async () => {
  const { store, draft, send } = await openComposer([plan("early")], "可以");
  await send("可以");
  expect([host.heard, store.get(draft)]).toEqual([[], "可以"]);
  await send("可以");
  expect(host.heard).toEqual([["respondExitPlanMode", "approve_edit"]]);
});

test("words that the agent does not get are in the composer again, before what was written since", async () => {
  const gone = plan("gone");
  const { store, draft, send } = await openComposer([gone]);
  host.isGone = true;
  // Something new is written while the reply is on its way. The refused words must neither
  // overwrite it nor be lost, so they are put in front, with a blank line between.
  host.meanwhile = () => store.set(draft, "还有");
  await send("先改第二步");
  expect(store.get(draft)).toBe("先改第二步\n\n还有");
  // The banner would send them, and leave them in the composer.
  expect(store.get(begunAnswerOf(gone, { feedback: "" })).feedback).toBe("");
});

// The question stands first in the array, yet both permissions are answered before it. "嗯？" is
// neither yes nor no and comes back to the draft. A yes with a condition does not allow the tool:
// the words are queued for the agent, and then the permission is denied. "1" picks the question's
// first option.
test("the topmost request is answered, and what is more than a yes or no reaches the agent first", async () => {
  const question = { question: "要测试吗？", options: [{ label: "要" }], multiSelect: false };
  const { store, draft, write, send } = await openComposer([asking("q", question), permission("a"), permission("b")]);
  await send("嗯？");
  expect([host.heard, store.get(draft)]).toEqual([[], "嗯？"]);
  await write("");
  await send("可以，但是不要动 b");
  await send("不行");
  await send("1");
  expect(host.heard).toEqual([
    ["queueAgentMessage", "可以，但是不要动 b"],
    ["respondPermission", "deny"],
    ["respondPermission", "deny"],
    ["respondAskUser", { "要测试吗？": "要" }],
  ]);
});

// A plain yes needs no message of its own, but a picture does: it is queued together with the
// words, and the permission is answered after that.
test("a picture that comes with an answer is with the agent before the answer", async () => {
  const { send } = await openComposer([permission("a")]);
  const picture = { id: "1", filename: "图.png", mediaType: "image/png", localPath: "held/图.png", size: 1 };
  agentTrayOf("s").update(() => [entryOf(picture)]);
  await send("可以");
  // Placing the file takes further asynchronous steps that `send` does not wait for, so the test
  // waits until both calls have arrived.
  await vi.waitFor(() => expect(host.heard).toHaveLength(2));
  expect(host.heard).toEqual([
    ["queueAgentMessage", expect.stringMatching(/图\.png[^]*可以/)],
    ["respondPermission", "allow"],
  ]);
  // The tray is emptied, so the picture does not go along with the next message as well.
  expect(agentTrayOf("s").entries()).toEqual([]);
});

test("what was ticked and written in the request stays part of the answer", async () => {
  const options = ["甲", "乙", "丙"].map((label) => ({ label }));
  const request = asking("ticked", { question: "要哪些？", options, multiSelect: true });
  const begun = plan("begun");
  const { store, send } = await openComposer([request, begun]);
  // A ticked option and a text of one's own are there already. "丙" is added to them, and the
  // answer lists the options in their order with the text last.
  store.set(begunAnswerOf(request, {}), {
    answers: [{ selected: ["甲"], customText: "都要带图", showCustom: true }],
    place: 0,
  });
  // With feedback already begun, "可以" is no longer a bare approval: it is joined to the feedback
  // on a new line, and the host gets both as words.
  store.set(begunAnswerOf(begun, {}), { isWriting: true, feedback: "先备份" });
  await send("丙");
  await send("可以");
  expect(host.heard).toEqual([
    ["respondAskUser", { "要哪些？": "甲, 丙, 都要带图" }],
    ["respondExitPlanMode", "先备份\n可以"],
  ]);
});
