/*
 * Checks how idle agent sessions are archived and how a session is found for reference, both
 * against real wiring from startTestSessions. The first test runs on a faked clock and follows one
 * session into the archive, out of it and back in. The second searches titles and logged messages
 * through the page's own call.
 */
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { fileAt, prompt, startTestSessions } from "./test-sessions";

const DAY = 86_400_000;

test("idle sessions go to the archive, which remembers when; who is needed stays", async () => {
  const { sessions, beginTurn, page, defaultWorkspace } = await startTestSessions();
  const { id: workspaceId } = await defaultWorkspace();
  // Only Date is faked, so real timers and file access still run, while Date.now() stands still
  // between the explicit advances and can be compared exactly.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  // Each session is made one second after the last, which gives the list a definite order, newest
  // first.
  const made = (title: string, patch = {}) => {
    vi.advanceTimersByTime(1000);
    return sessions.updateSession(sessions.createSession({ title, workspaceId }).id, patch);
  };
  const old = made("旧的");
  made("置顶的分支", { pinned: true, explorationParentSessionId: old.id });
  made("置顶", { pinned: true });
  made("未读", { completedButUnconfirmed: true });
  made("日报", { completedButUnconfirmed: true, sourceAutomationId: "a" });
  made("接着做的日报", { completedButUnconfirmed: true, sourceAutomationId: "a", automationGraduated: true });
  const running = made("运行中");
  made("最新");
  made("草稿", { draft: true });
  beginTurn(running.id);
  // Nothing is seven days old yet, so even the sessions without a flag stay.
  expect(sessions.autoArchiveAgentSessions(7, 1)).toBe(0);
  vi.advanceTimersByTime(8 * DAY);
  // All are now eight days old, yet zero, negative and NaN days archive nothing.
  expect([0, -1, NaN].map((days) => sessions.autoArchiveAgentSessions(days))).toEqual([0, 0, 0]);

  // Of nine sessions three go: the old one, its branch although pinned, and the automation's
  // unread report that was not graduated.
  expect(sessions.autoArchiveAgentSessions(7, 1)).toBe(3);
  const left = ["草稿", "最新", "运行中", "接着做的日报", "未读", "置顶"];
  expect(sessions.listSessions().map(({ title }) => title)).toEqual(left);
  // Compared with the earlier copy, nothing but the two archive fields may have changed.
  expect(sessions.getSession(old.id)).toEqual({ ...old, archived: true, archivedAt: Date.now() });
  expect(page.received("agent-workspaces:changed")).not.toEqual([]);

  // Changing an archived session brings it back and removes the time altogether.
  sessions.updateSession(old.id, { title: "接着做" });
  expect(sessions.getSession(old.id)).toMatchObject({ archived: false });
  expect(sessions.getSession(old.id)).not.toHaveProperty("archivedAt");
  vi.advanceTimersByTime(DAY);
  await page.call("agent:toggle-archive", old.id);
  expect(sessions.getSession(old.id)?.archivedAt).toBe(Date.now());
});

test("a session to refer to is found by its title, or by what was said behind an unreadable line", async () => {
  const { sessions, layout, page, newSession } = await startTestSessions();
  const [asking, titled, spoken] = [
    await newSession("Redis"),
    await newSession("迁移 redis"),
    await newSession("缓存"),
  ];
  // The broken line itself contains the word, so the search must get past it to the message
  // appended after it.
  fileAt(join(layout.agentSessionsDir, `${spoken.id}.jsonl`), '{"redis\n');
  for (const { id } of [titled, spoken]) sessions.appendMessages(id, [prompt("为什么用 REDIS？")]);
  const find = (query: string, limit = 20) =>
    page.call("agent:search-session-references", {
      workspaceId: asking.workspaceId!,
      excludeSessionId: asking.id,
      query,
      limit,
    });
  // Spaces and case are ignored, the asking session is left out, and a session matching by both
  // title and message appears once, by title. Sorting keeps the result order out of the check.
  expect((await find(" Redis ")).toSorted((a, b) => a.matchSource.localeCompare(b.matchSource))).toMatchObject([
    { sessionId: spoken.id, matchSource: "message", snippet: "为什么用 REDIS？" },
    { sessionId: titled.id, matchSource: "title" },
  ]);
  // Both logs contain this character, but a single one is too short to match messages.
  expect(await find("为")).toEqual([]);
  // Without a query recent sessions are offered, and a limit of 0 still gives one of the two.
  expect(await find("", 0)).toMatchObject([{ matchSource: "recent" }]);
});
