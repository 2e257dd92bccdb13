/*
 * Checks sessions from two sides: through the calls a page makes, and directly on the sessions as
 * the main process uses them. Each test starts on its own fresh state, and a second start on the
 * same root plays a restart that sees what reached the disk. Much of it is about limits: which
 * paths are served, what a page may see, what a child may do, and what happens to broken lines,
 * long texts and work that arrives from two places.
 */
import { appendFileSync, existsSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, test, vi } from "vitest";
import { knowsLinks } from "../../../tools/testing/wine";
import { answer, fileAt, prompt, startTestSessions, toolResult } from "./test-sessions";

test("a session has its folder, its preset and its messages, also after a restart", async () => {
  const { root, sessions, newSession, defaultWorkspace } = await startTestSessions();
  const { id } = await newSession();
  const { cwd, plansDir } = sessions.foldersOf(id);
  expect([cwd, existsSync(plansDir)]).toEqual([join(root, "agent-workspaces", "default", "sessions", id), true]);
  // One message is queued and the next appended directly; the read below shows that they keep this
  // order.
  sessions.enqueueMessages(id, [prompt("问")]);
  sessions.appendMessages(id, [answer("答")]);

  const { page } = await startTestSessions(root);
  expect(await page.call("agent:list-workspaces")).toEqual([await defaultWorkspace()]);
  expect(await page.call("agent:list-sessions")).toMatchObject([
    { id, title: "新 Agent 会话", agentRuntime: "pi", agentRuntimeLocked: true, presetId: "standard" },
  ]);
  // The new start has nothing in memory, so both messages come from the log.
  expect((await page.call("agent:get-sdk-messages", id, { turns: 2 })).messages).toEqual([prompt("问"), answer("答")]);
});

test("a conversation can be given to somebody who has no Riziro", async () => {
  const { page, root, desktop, sessions, newSession } = await startTestSessions();
  const { id } = await newSession("周报 / 3 月");
  sessions.appendMessages(id, [prompt("汇总一下"), answer("共 42 条"), toolResult("原始数据")]);
  // Accepts the suggested name but puts the file into the test's root.
  desktop.dialogs.saveFile = async ({ suggestedPath }) => join(root, basename(suggestedPath!));
  const path = await page.call("agent:export-markdown", id);
  // The slash becomes a space between the two that were there, hence three in a row. The heading
  // inside the file keeps the title as it was.
  expect(basename(path!)).toBe("周报   3 月.md");
  const text = readFileSync(path!, "utf8");
  expect(text).toMatch(new RegExp(`^# 周报 / 3 月\\n\\nSession: ${id}\\n\\n> .*工具回包已过滤`));
  // The pattern is tied to the end of the file, so a tool result after the answer would break it.
  expect(text).toMatch(/\n\n## 用户\n\n汇总一下\n\n## 助手\n\n共 42 条\n$/);
  // No path from the dialog means the person cancelled: the page gets null and no error.
  desktop.dialogs.saveFile = async () => undefined;
  expect(await page.call("agent:export-markdown", id)).toBeNull();
});

test("an agent that goes on with a chat is not told what the person has cleared there", async () => {
  const { page, conversations, sessions, newSession } = await startTestSessions();
  const chat = conversations.createConversation();
  const say = (content: string) => conversations.appendBranchTail(chat.id, { role: "user", content }).id;
  // Moves into a new session every time, so the second result cannot hold text from the first
  // move.
  const move = async () => {
    const { id } = await newSession();
    const told = await page.call("agent:migrate-chat-to-agent", chat.id, id);
    await sessions.flush(5000);
    return { told, text: JSON.stringify((await page.call("agent:get-sdk-messages", id, { turns: 9 })).messages) };
  };
  const secret = say("工资表");
  say("周报");
  expect(await move()).toEqual({ told: { isCleared: false }, text: expect.stringMatching(/工资表.*周报/) });
  // The divider names the first message, and that message counts as cleared together with what
  // lies before it.
  await page.call("chat:update-context-dividers", chat.id, [secret]);
  // The lookahead is tested at every character up to the second message, so the cleared text may
  // not stand anywhere before it.
  expect(await move()).toEqual({ told: { isCleared: true }, text: expect.stringMatching(/^((?!工资表).)*周报/) });
});

test("nothing that a page gets holds what the runtimes keep", async () => {
  const { page, sessions, newSession, pushed } = await startTestSessions();
  const { id } = await newSession();
  // The same word sits in three fields that belong to the runtimes, so one search through the
  // answers and pushes covers them.
  sessions.updateSession(id, { sdkSessionId: "SECRET", piSessionFile: "SECRET", piEntryBindings: { a: "SECRET" } });
  // The elements are awaited one after another, so the last push shows the sum of these changes.
  const answers = [
    await page.call("agent:list-sessions"),
    await page.call("agent:get-session-meta", id),
    await page.call("agent:update-title", id, "新\n名字"),
    await page.call("agent:update-session-model", id, "other", "model"),
    await page.call("agent:rebind-session-preset-reference", id, { presetId: "code", presetScope: "builtin-meta" }),
    await page.call("agent:toggle-pin", id),
    await page.call("agent:set-completion-state", id),
    await page.call("agent:toggle-archive", id),
  ];
  expect(JSON.stringify([answers, pushed()])).not.toContain("SECRET");
  // The line break in the title has become a space, which keeps a title on one line.
  expect(pushed().at(-1)).toMatchObject({ session: { title: "新 名字", revision: 7, archived: true } });
});

test("a session that is only renamed, pinned or given another model keeps its time", async () => {
  const { page, newSession } = await startTestSessions();
  const { id, updatedAt } = await newSession();
  // Waits until the clock has moved on. Within the same millisecond a wrongly renewed time would
  // look unchanged.
  await expect.poll(() => Date.now()).toBeGreaterThan(updatedAt);
  await page.call("agent:update-title", id, "新名字");
  await page.call("agent:update-session-model", id, "other", "model");
  expect(await page.call("agent:toggle-pin", id)).toMatchObject({ title: "新名字", pinned: true, updatedAt });
});

test("a workspace has one draft, until something is said in it", async () => {
  const { page, sessions, defaultWorkspace } = await startTestSessions();
  const workspace = await defaultWorkspace();
  const draft = () => page.call("agent:ensure-project-draft-session", workspace.id, "channel", "model");
  const first = await draft();
  // Asking twice gives the same session, so opening the page again does not pile up empty ones.
  expect(await draft()).toEqual({ ...first, draft: true });
  sessions.appendMessages(first.id, [prompt("问")]);
  // The first call after the message still returns that session, now without the draft mark. The
  // call after it makes a new draft.
  expect(await draft()).toMatchObject({ id: first.id, draft: false });
  const { id: writtenId } = await draft();
  expect(writtenId).not.toBe(first.id);
  // The last argument names a session that no longer counts as a draft although its log is empty:
  // it loses the mark, and another one is made.
  const next = await page.call("agent:ensure-project-draft-session", workspace.id, "channel", "model", writtenId);
  expect(next.id).not.toBe(writtenId);
  expect(sessions.getSession(writtenId)).toMatchObject({ draft: false });
  expect((await draft()).id).toBe(next.id);
  // A workspace id is looked up and not used as a path, so one that climbs is simply unknown.
  await expect(page.call("agent:ensure-project-draft-session", "../x")).rejects.toThrow("Agent 工作区不存在");
});

test("work fetches a session from the archive; a stop, a message and being read do not", async () => {
  const { page, sessions, newSession } = await startTestSessions();
  const { id } = await newSession();
  // The time after archiving is the one to compare with, as the calls that follow must leave it
  // alone.
  const { updatedAt } = await page.call("agent:toggle-archive", id);
  sessions.updateSession(id, { stoppedByUser: true }, { touchUpdatedAt: false });
  sessions.appendMessages(id, [prompt("问")]);
  await page.call("agent:set-completion-state", id);
  expect(await page.call("agent:confirm-working-done", id)).toMatchObject({ archived: true, updatedAt });
  // Archived sessions are left out of this list, so the session would show up here if one of the
  // calls had fetched it back.
  expect(await page.call("agent:list-sessions")).toEqual([]);
  expect(await page.call("agent:update-title", id, "回来")).toMatchObject({ archived: false });
});

test("the runtime can change until the session has begun, and never again", async () => {
  const { sessions, beginTurn, newSession } = await startTestSessions();
  const [{ id }, bound] = [await newSession(), await newSession()];
  // Gives back a function, since expect can catch the error only if it makes the call itself.
  const change = (session: string, agentRuntime: "pi" | "claude") => () =>
    sessions.updateSession(session, { agentRuntime });
  expect(change(id, "claude")().agentRuntimeLocked).toBe(false);
  // A running turn locks the runtime even though nothing has been written yet.
  const endTurn = beginTurn(id);
  expect(change(id, "pi")).toThrow("不能再切换内核");
  endTurn();
  // After the turn the log takes over as the reason, and a single tool result is enough.
  sessions.appendMessages(id, [toolResult("结果")]);
  expect(change(id, "pi")).toThrow("不能再切换内核");
  // The session is on claude since the first change, so naming it again changes nothing and is
  // allowed.
  expect(change(id, "claude")).not.toThrow();

  // Once a runtime has given the session an id, the lock holds, even if the id is cleared and the
  // unlocked flag is written by hand.
  sessions.updateSession(bound.id, { sdkSessionId: "a" });
  sessions.updateSession(bound.id, { sdkSessionId: undefined, agentRuntimeLocked: false });
  expect(change(bound.id, "claude")).toThrow("不能再切换内核");
});

test("a delegated session gets no more than any session above it", async () => {
  const { sessions, newSession } = await startTestSessions();
  const [top, middle, child] = [(await newSession()).id, (await newSession()).id, (await newSession()).id];
  sessions.updateSession(top, { permissionMode: "auto", permissionModeSource: "user" });
  sessions.updateSession(middle, { parentSessionId: top, sourceDelegationId: "a" });
  sessions.updateSession(child, { parentSessionId: middle, sourceDelegationId: "b" });
  // The top has nobody above it and so no cap. The child gets "auto" from two levels up, as the
  // session between them has set no mode of its own.
  expect([top, child].map(sessions.permissionCapOf)).toEqual([undefined, "auto"]);
  const raise = { permissionMode: "bypassPermissions", permissionModeSource: "user" } as const;
  expect(() => sessions.updateSession(child, raise)).toThrow("所选权限超过委派父级权限上限");
  // Two broken chains: a parent that does not exist, and a ring in which middle and child name
  // each other. Both end at "plan" and not at no cap, and the ring must not loop forever.
  for (const parentSessionId of ["gone", child]) {
    sessions.updateSession(middle, { parentSessionId });
    expect(sessions.permissionCapOf(child)).toBe("plan");
  }
});

test("a child works on the files of its parent, for as long as they share a workspace", async () => {
  const { page, sessions, newSession, defaultWorkspace } = await startTestSessions();
  const parent = await newSession();
  const { id: workspaceId } = await defaultWorkspace();
  const child = sessions.createSession({ workspaceId, fields: { parentSessionId: parent.id } });
  const { cwd, storageDir } = sessions.prepareFolders(child.id);
  // The working folder is the parent's, while the storage folder below carries the child's own id.
  expect(cwd).toBe(sessions.foldersOf(parent.id).cwd);
  expect(storageDir).toContain(child.id);
  expect(await page.call("agent:get-session-path", workspaceId, child.id)).toBe(cwd);
  // Deleting the child must not take the shared working folder, which still belongs to the parent.
  await sessions.deleteSession(child.id);
  expect(existsSync(cwd)).toBe(true);
  // A parent that cannot be found gives no folder to share, so the session works in its own.
  const stranger = sessions.createSession({ workspaceId, fields: { parentSessionId: "gone" } });
  expect(sessions.foldersOf(stranger.id).cwd).toContain(stranger.id);
});

test("pages hold whole turns and join without a gap, whatever lies between", async () => {
  const { page, layout, sessions, newSession } = await startTestSessions();
  const { id } = await newSession();
  const steps = Array.from({ length: 300 }, (_, step) => toolResult(`步骤 ${step}`));
  sessions.appendMessages(id, [prompt("一"), answer("甲"), prompt("二"), ...steps]);
  // Two bad lines, a user line without content and one that breaks off without a line end. The
  // next append must start a new line, or the answer would be lost in the torn one.
  appendFileSync(join(layout.agentSessionsDir, `${id}.jsonl`), '{"type":"user"}\n{"type":"assi');
  sessions.appendMessages(id, [answer("乙"), prompt("三"), answer("丙")]);

  const read = (request: { turns: number; before?: number }) => page.call("agent:get-sdk-messages", id, request);
  // Part of a turn is not counted: 2.7 reads as 2.
  const last = await read({ turns: 2.7 });
  expect(last).toMatchObject({ total: 308, startIndex: 2, endIndex: 307, hasMore: true });
  expect(last.messages).toEqual([prompt("二"), ...steps, answer("乙"), prompt("三"), answer("丙")]);
  expect(await read({ turns: 2, before: 2 })).toMatchObject({ messages: [prompt("一"), answer("甲")], hasMore: false });
  // Zero turns is raised to one, the turn that starts at 306.
  expect(await read({ turns: 0 })).toMatchObject({ startIndex: 306 });
  expect(await read({ turns: 1, before: 0 })).toMatchObject({ messages: [], total: 308, endIndex: -1 });
  // A tail counts lines and may begin inside a turn: 308 less 290 is 18.
  expect(await page.call("agent:get-sdk-messages", id, { tail: 290 })).toMatchObject({ startIndex: 18 });
  await expect(page.call("agent:get-sdk-messages", "../agent-runs", { tail: 1 })).rejects.toThrow("会话不存在");

  const outline = async () =>
    (await page.call("agent:get-navigation-index", id)).map(({ preview, index }) => `${index}${preview}`);
  // Tool results and bad lines are left out, but the numbers are those of the log, so a page can
  // jump to them.
  expect(await outline()).toEqual(["0一", "1甲", "2二", "305乙", "306三", "307丙"]);
  sessions.appendMessages(id, [answer("还有"), prompt("四")]);
  // The second answer in the turn, at 308, gets no entry of its own; the new question at 309 does.
  expect((await outline()).slice(3)).toEqual(["305乙", "306三", "307丙", "309四"]);
});

test("a very long text reaches a page cut, and whole when it is asked for", async () => {
  const { page, sessions, newSession } = await startTestSessions();
  const { id } = await newSession();
  const long = toolResult("长".repeat(100_000), "long");
  sessions.appendMessages(id, [long]);
  const [cut] = (await page.call("agent:get-sdk-messages", id, { tail: 1 })).messages;
  // The cut message stays under 3000 characters although its text has 100,000.
  expect(JSON.stringify(cut).length).toBeLessThan(3000);
  // The cut message itself is the request: it carries enough to find the whole text again.
  expect(await page.call("storage:session-resolve-blobs", cut!)).toMatchObject(long);
  // Readers in the main process get the whole text without asking.
  expect(await sessions.readMessages(id)).toMatchObject([long]);
});

test("the search finds what was said, behind unreadable lines and in long texts too", async () => {
  const { page, layout, sessions, newSession } = await startTestSessions();
  const [torn, long, tools] = [await newSession("断"), await newSession("长"), await newSession("工具")];
  // The log begins with two lines that hold the word but are no messages, the second without a
  // line end.
  fileAt(
    join(layout.agentSessionsDir, `${torn.id}.jsonl`),
    '{"type":"assistant","x":"needle"}\n{"type":"user","needle',
  );
  sessions.appendMessages(torn.id, [prompt("找 Needle 吧", "found"), answer("needle")]);
  sessions.appendMessages(long.id, [answer(`${"长".repeat(100_000)}NEEDLE`, "deep")]);
  // The program wrote this text around the task. The word stands in the frame and not in the task
  // itself, so it is no hit.
  const handover = "你是 Riziro 协作 Agent。needle\n\n## 子任务\n\n去找\n\n## 输出要求\nneedle";
  sessions.appendMessages(tools.id, [toolResult("needle"), prompt(handover, "written by the program")]);
  await page.call("agent:toggle-archive", long.id);

  const hits = await page.call("agent:search-messages", "needle");
  // One hit for each session, the first: the plain "needle" after the found message is not listed.
  // Its index is 2 because the two bad lines count, and the match starts at 2, after one character
  // and a space.
  expect(hits.toSorted((one, other) => one.messageId.localeCompare(other.messageId))).toMatchObject([
    { sessionTitle: "长", messageId: "deep", role: "assistant", archived: true },
    { sessionTitle: "断", messageId: "found", messageIndex: 2, snippet: "找 Needle 吧", matchStart: 2, matchLength: 6 },
  ]);
  // A single letter is too short to search for and gives an empty list.
  expect(await page.call("agent:search-messages", "n")).toEqual([]);
});

test("attached files land in the session's folder and nowhere else, and outlive the agent's deleting them", async () => {
  const { root, page, sessions, newSession } = await startTestSessions();
  const { id } = await newSession();
  const { cwd } = sessions.foldersOf(id);
  // The link leads to a path that does not exist. A plain check for the file would call the name
  // free, and writing there would land outside the folder.
  if (knowsLinks) symlinkSync(join(root, "planted"), join(cwd, "link.txt"));
  const data = btoa("content");
  // A name given twice, one that climbs, one that is nothing but dots, one taken by a link and one
  // with a line break. The names below show what becomes of each.
  const files = ["a.txt", "a.txt", "../../x.txt", "..", "link.txt", "b\n- c"].map((filename) => ({ filename, data }));
  const saved = await page.call("agent:save-files-to-session", { sessionId: id, workspaceSlug: "default", files });
  const names = ["a.txt", "a-1.txt", "x.txt", "file", knowsLinks ? "link-1.txt" : "link.txt", "b_- c"];
  expect(saved).toEqual(names.map((filename) => ({ filename, targetPath: join(cwd, filename) })));
  // The working file goes, as when an agent deletes it, and the attachment must still be readable
  // at its old path.
  rmSync(join(cwd, "a.txt"));
  expect(await page.call("chat:read-attachment", join(cwd, "a.txt"), id)).toBe(data);
  // A file that was saved as an attachment is served to another session too, unlike one that
  // merely lies in a session's folder.
  expect(await page.call("chat:read-attachment", join(cwd, "x.txt"), (await newSession()).id)).toBe(data);

  // The first has a bad session and the second a good session with a bad workspace; both are
  // refused before a file is written.
  for (const place of [{ sessionId: ".." }, { sessionId: id, workspaceSlug: "../.." }]) {
    await expect(page.call("agent:save-files-to-session", { ...place, files })).rejects.toThrow("会话不");
  }
});

test("files for a whole workspace land among its shared files, as text or as bytes", async () => {
  const { root, page, sessions, newSession } = await startTestSessions();
  const { workspaceFilesDir } = sessions.foldersOf((await newSession()).id);
  // The same letter once as base64 and once as a byte, under one climbing name, so two equal files
  // with different names must come out.
  const files = [btoa("a"), Uint8Array.of(97)].map((data) => ({ filename: "../a.txt", data }));
  const save = (workspaceSlug: string) => page.call("agent:save-files-to-workspace", { workspaceSlug, files });
  await save("default");
  for (const name of ["a.txt", "a-1.txt"]) expect(readFileSync(join(workspaceFilesDir, name), "utf8")).toBe("a");

  await expect(save("..")).rejects.toThrow("工作区不存在");
  if (!knowsLinks) return;
  rmSync(workspaceFilesDir, { recursive: true });
  // The shared folder now leads to the root, and saving must fail instead of writing through the
  // link.
  symlinkSync(root, workspaceFilesDir);
  await expect(save("default")).rejects.toThrow();
});

test("a path in a message is served from the folders of its own session only, by where it really leads", async () => {
  const { root, page, sessions, newSession } = await startTestSessions();
  const [{ id }, other] = [await newSession(), await newSession()];
  const { cwd, workspaceRoot, workspaceFilesDir } = sessions.foldersOf(id);
  for (const folder of [cwd, workspaceFilesDir]) {
    expect(await page.call("chat:read-attachment", fileAt(join(folder, "a.png"), "a"), id)).toBe(btoa("a"));
  }
  // The same file without a session's id is refused: it is the session that opens its folders.
  await expect(page.call("chat:read-attachment", join(cwd, "a.png"))).rejects.toThrow("不在安全目录内");
  // Three places just out of reach: the root, the workspace's own folder beside the shared files,
  // and the folder of another session.
  const secrets = [join(root, "key"), join(workspaceRoot, "mcp.json"), join(sessions.foldersOf(other.id).cwd, "a")];
  for (const [place, secret] of secrets.entries()) {
    const link = join(cwd, `${place}.png`);
    fileAt(secret, "secret");
    if (knowsLinks) symlinkSync(secret, link);
    // Each is tried by its own path and by a link inside the allowed folder, where the path looks
    // right and the target does not.
    for (const path of knowsLinks ? [secret, link] : [secret])
      await expect(page.call("chat:read-attachment", path, id)).rejects.toThrow("不在安全目录内");
  }
});

test("the Claude settings of a session keep what others wrote, and a broken file stays", async () => {
  const { sessions, newSession } = await startTestSessions();
  const { id } = await newSession();
  // Written before the folders are prepared, so the program meets settings that somebody else
  // made.
  const path = fileAt(join(sessions.foldersOf(id).storageDir, ".claude", "settings.json"), { own: 1 });
  sessions.prepareFolders(id);
  expect(JSON.parse(readFileSync(path, "utf8"))).toEqual({
    own: 1,
    plansDirectory: ".context",
    skipWebFetchPreflight: true,
  });
  // Half a file cannot be merged. It is left as it is, and preparing the folders goes on without
  // an error.
  fileAt(path, "{ half");
  sessions.prepareFolders(id);
  expect(readFileSync(path, "utf8")).toBe("{ half");
});

test("what is said while the same session comes from another computer stays", async () => {
  const { root, sessions, beginTurn, newSession } = await startTestSessions();
  const created = await Promise.all(["一", "二", "三", "四"].map((title) => newSession(title)));
  // The third and the fourth session have a running turn while the others arrive.
  for (const { id } of created.slice(2)) beginTurn(id);
  for (const { id } of created) sessions.appendMessages(id, [prompt("问", `${id}-1`)]);
  await sessions.flush(5_000);
  const given = created.map(({ id, title, workspaceId }) => {
    // The first three bring one answer more than is here; the fourth brings what is here already.
    const messages = [prompt("问", `${id}-1`), ...(title === "四" ? [] : [answer("答", `${id}-2`)])];
    const log = fileAt(join(root, `${id}.jsonl`), messages.map((message) => `${JSON.stringify(message)}\n`).join(""));
    const record = { id, title, updatedAt: Date.now() + 1_000 };
    const attached = { attachedDirectories: [], attachedFiles: [], attachedSessions: [] };
    return { record, log, isOwn: true, workspaceId: workspaceId!, ...attached };
  });
  const [first, second] = created.map(({ id }) => id) as [string, string];
  // While the first session is being placed, something is said in the second, after the comparison
  // could already have been made.
  const place = vi.fn(async () => {
    sessions.appendMessages(second, [prompt("还有", "new")]);
    await sessions.flush(5_000);
    return {};
  });
  // The first is taken over. The second has grown here and the third is in a turn while both bring
  // something new, so they part. The fourth is in a turn with nothing new to bring and is held.
  expect(await sessions.adoptSessions(given, place)).toEqual({
    ids: [first],
    partedTitles: ["二", "三"],
    heldTitles: ["四"],
    awayTitles: [],
  });
  // Placing happened for the first session alone, so the second was checked again after its new
  // message and was not overwritten.
  expect(place).toHaveBeenCalledTimes(1);
});
