/*
 * Checks how files attached to a conversation are stored, read, copied for opening, deleted,
 * backed up and sent. Before each test a fresh chat with one conversation and one channel is
 * started, and it is ended afterwards, so `chat` and `id` belong to the running test alone. Files
 * come into being in two ways: `save` goes through the page's message and yields an attachment
 * record, while `fileAt` writes straight below the configuration directory, past the store. The
 * assertions compare the answer to the page with what is really on disk.
 */
import {
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { dirname, join, relative } from "node:path";
import type { ChatAttachment } from "@riziro/shared/conversations";
import { MAX_ATTACHMENT_SIZE } from "@riziro/shared/limits";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startTestChat } from "./test-chat";
import { knowsLinks } from "../../../../tools/testing/wine";

let chat: Awaited<ReturnType<typeof startTestChat>>;
let id: string;
beforeEach(async () => {
  chat = await startTestChat();
  ({ id } = await chat.page.call("chat:create-conversation"));
  // No answer is expected from this address. The tests that send are either refused beforehand or
  // stopped while a document is still being read.
  chat.addChannel({ id: "channel", provider: "openai", baseUrl: "http://127.0.0.1:1", models: ["model"] });
});
afterEach(() => chat.end());

/**
 * Latin-1 turns each character into one byte, which gives the 6 bytes that the tests expect as
 * size. In UTF-8 the first character would take two.
 */
const png = Buffer.from("\x89PNG\r\n", "latin1");
async function save(filename: string, conversationId = id): Promise<ChatAttachment> {
  const upload = { conversationId, filename, mediaType: "text/plain", data: png.toString("base64") };
  return (await chat.page.call("chat:save-attachment", upload)).attachment;
}
/**
 * The content is the names joined by commas, so a file tells where it was made:
 * `fileAt("attachments", "left", "a.png")` holds `attachments,left,a.png`. Later tests recognise
 * copies by that.
 */
function fileAt(...names: string[]): string {
  const path = join(chat.layout.configDir, ...names);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, names.join());
  return path;
}
/**
 * `localPath` is relative to the attachments directory, in the form `conversation/file`.
 */
const storedPath = ({ localPath }: ChatAttachment) => join(chat.layout.attachmentsDir, localPath);
/**
 * Takes unknown values so that a test can send records that the types would forbid, such as
 * `null`.
 */
const send = (attachments: unknown[]) =>
  chat.page.call("chat:send-message", {
    conversationId: id,
    runId: "run",
    channelId: "channel",
    modelId: "model",
    userMessage: "看",
    messageHistory: [],
    attachments: attachments as ChatAttachment[],
  });

// In the third name the dot of `a.b` stands in an earlier part of the path. The last part, `c`,
// has no extension, so the file gets `.bin` just as `README` does.
test.each([
  ["a.png", ".png"],
  ["README", ".bin"],
  ["../../a.b\\..\\c", ".bin"],
])("%s is stored under a name of our own", async (filename, extension) => {
  const saved = await save(filename);
  expect(saved).toMatchObject({ filename, size: 6, localPath: `${id}/${saved.id}${extension}` });
  expect(await chat.page.call("chat:read-attachment", saved.localPath)).toBe(png.toString("base64"));
});

test("a copy that the person has changed in another program is never written over", async () => {
  const { localPath } = await save("合同/第一版.docx");
  const open = () => chat.page.call("attachment:copy-to-open", localPath, "合同/第一版.docx");
  const copy = await open();
  expect(copy).toEqual({ filePath: expect.stringMatching(/合同_第一版\.docx$/), isChanged: false });
  // The mask keeps the owner's bits: the copy may be read but not written, so a program has to
  // replace it to change it.
  expect([readFileSync(copy.filePath), statSync(copy.filePath).mode & 0o700]).toEqual([png, 0o400]);
  expect(await open()).toEqual(copy);
  // The copy is read-only, so it is removed first and then written anew.
  rmSync(copy.filePath);
  writeFileSync(copy.filePath, "第二版");
  expect(await open()).toEqual({ ...copy, isChanged: true });
  expect(readFileSync(copy.filePath, "utf8")).toBe("第二版");
});

test("what is too large or belongs to no conversation is not stored", async () => {
  // One byte above the limit is enough. The store is called directly here, without the page's
  // message.
  await expect(chat.attachments.save(id, "大", "", Buffer.alloc(MAX_ATTACHMENT_SIZE + 1))).rejects.toThrow(
    "文件 大 超过 100MB 大小限制，无法保存",
  );
  for (const foreign of ["..", `${id}/..`, "unknown"]) await expect(save("a", foreign)).rejects.toThrow("对话不存在");
  // Not even the directory exists, so each refusal came before anything was created on disk.
  expect(existsSync(chat.layout.attachmentsDir)).toBe(false);
});

test.skipIf(!knowsLinks)("no path leads to a file that is no attachment", async () => {
  const own = await save("a.txt");
  const secret = fileAt("secret.key");
  // Both links lie inside the attachments directory and lead out of it, one to a file and one to a
  // whole directory. Comparing path texts alone would let them pass.
  symlinkSync(secret, join(chat.layout.attachmentsDir, id, "link.txt"));
  symlinkSync(chat.layout.configDir, join(chat.layout.attachmentsDir, "linked"));
  const linked = [`${id}/link.txt`, "linked/secret.key", join(chat.layout.attachmentsDir, id, "link.txt")];
  const uses = ["read-attachment", "extract-attachment-text", "delete-attachment", "save-image-as"] as const;
  // Besides the links, the list has paths that climb out with `..`, the conversation's own
  // directory, and absolute paths. Each must be refused by every use and also when it comes with a
  // question.
  for (const localPath of ["../secret.key", `${id}/../../secret.key`, `${id}/..`, id, "", secret, ...linked]) {
    for (const use of uses) await expect(chat.page.call(`chat:${use}`, localPath)).rejects.toThrow("不在安全目录内");
    await expect(send([{ ...own, localPath }])).rejects.toThrow("不在安全目录内");
  }
  // Deleting was among the uses, so both files must still be there.
  expect([secret, storedPath(own)].every(existsSync)).toBe(true);
});

test("a question names files of its own conversation, and an edit may keep one that is lost", async () => {
  const foreign = await save("b.txt", (await chat.page.call("chat:create-conversation")).id);
  const [sent, unsent] = [await save("a.txt"), await save("c.txt")];
  // Stores a message that names the file without asking a model. From here on `sent` belongs to
  // the conversation's history and `unsent` does not.
  const question = chat.conversations.appendBranchTail(id, { role: "user", content: "问", attachments: [sent] });
  const edit = (changes: object) =>
    chat.page.call("chat:fork-branch-at", id, question.id, { role: "user", content: "改", ...changes });

  // The same request removes the file that no message names and leaves the one that a stored
  // message still needs.
  for (const { localPath } of [sent, unsent]) await chat.page.call("chat:delete-attachment", localPath);
  expect([sent, unsent].map(storedPath).map(existsSync)).toEqual([true, false]);
  await expect(send([unsent])).rejects.toThrow("附件「c.txt」数据已丢失，请重新添加后再发送");
  await expect(send([null])).rejects.toThrow("附件信息不完整");
  await expect(send([foreign])).rejects.toThrow("不在安全目录内");
  await expect(edit({ attachments: [foreign] })).rejects.toThrow("不在安全目录内");
  for (const changes of [{ role: "system" }, { content: 1 }]) await expect(edit(changes)).rejects.toThrow("不完整");
  await expect(edit({ content: " " })).rejects.toThrow("消息不能为空");
  // The file is now missing, but the conversation already names it, so the edit may keep it. The
  // extra field `more` is dropped on the way.
  rmSync(storedPath(sent));
  expect((await edit({ attachments: [{ ...sent, more: 1 }] })).attachments).toEqual([sent]);
});

test("a stop does not wait for a document that is still being read", async () => {
  // This promise never settles, so the test can end only if stopping does not wait for the text.
  chat.extractText.mockReturnValue(new Promise(() => {}));
  await send([await save("long.pdf")]);
  // The stop must arrive while the document is being read, not before.
  await vi.waitFor(() => expect(chat.extractText).toHaveBeenCalled());
  await chat.page.call("chat:stop-generation", id);
  expect(chat.conversations.getConversationBranch(id).at(-1)).toMatchObject({ stopped: true });
});

test("two files of one name that were given to an agent stay two after they are deleted", async () => {
  const { backUp, read } = chat.attachments;
  const paths = ["left", "right"].map((folder) => fileAt("attachments", folder, "a.png"));
  for (const path of paths) await backUp("session", path);
  // A session name that would climb out of the backup directory yields no copy and no error.
  expect(await backUp("..", paths[0]!)).toBeUndefined();
  for (const path of paths) rmSync(path);
  // The originals are gone, so the bytes come from the copies. The second name in each content is
  // the folder, which shows that the two `a.png` were not mixed up.
  expect((await Promise.all(paths.map((path) => read(path)))).map((bytes) => String(bytes).split(",")[1])).toEqual([
    "left",
    "right",
  ]);
  await expect(read(`${paths[0]}.never`)).rejects.toThrow("附件文件不存在");
});

test("of a file that is gone, the copy of an earlier version is found, and never another session's", async () => {
  const { attachmentsDir, attachmentBackupsDir } = chat.layout;
  // Puts copies in place for two sessions without `backUp`. Each content includes the session's
  // name.
  for (const session of ["old", "other"])
    fileAt(relative(chat.layout.configDir, attachmentBackupsDir), session, "a.png");
  const copyRead = async (path: string, sessionId?: string) => String(await chat.attachments.read(path, sessionId));
  expect(await copyRead(join(attachmentsDir, "gone", "a.png"), "old")).toContain("old");
  // Without a session ID the folder in the path, `other`, leads to the copy. The next call has the
  // folder `gone` and no ID, and is refused although both sessions hold an `a.png`.
  expect(await copyRead(join(attachmentsDir, "other", "a.png"))).toContain("other");
  await expect(copyRead(join(attachmentsDir, "gone", "a.png"))).rejects.toThrow(/^附件/);
  await expect(copyRead(join(attachmentsDir, "gone", "b.png"), "old")).rejects.toThrow(/^附件/);
});

test("the system's dialogs pick and save", async () => {
  const { dialogs } = chat.desktop;
  expect(await chat.page.call("chat:open-file-dialog")).toEqual({ files: [] });
  const [small, large] = [fileAt("a.md"), fileAt("large.pdf")];
  // Lengthens the file to one byte above the limit without having to build that much data in
  // memory.
  truncateSync(large, MAX_ATTACHMENT_SIZE + 1);
  // One choice for each outcome: a readable file, one that is too large, a directory, and a path
  // where nothing exists.
  dialogs.answerNext("openFiles", [small, large, chat.layout.configDir, `${small}.gone`]);
  expect(await chat.page.call("chat:open-file-dialog")).toMatchObject({
    files: [{ filename: "a.md", mediaType: "text/markdown", size: 4, data: btoa("a.md") }],
    largeFiles: [{ path: large }],
    skippedFiles: [{ message: "不是普通文件" }, { filename: "a.md.gone", reason: "unreadable" }],
  });

  const { localPath } = await save("a.png");
  // Both kinds of slash count as separators, so only `图.png` is suggested. No answer was prepared
  // for the dialog, which counts as cancelled.
  expect(await chat.page.call("chat:save-image-as", localPath, "/etc\\图.png")).toBe(false);
  expect(dialogs.asked("saveFile")).toMatchObject([{ suggestedPath: "图.png" }]);
  dialogs.answerNext("saveFile", small);
  expect(await chat.page.call("chat:save-image-as", localPath)).toBe(true);
  expect(readFileSync(small)).toEqual(png);
});

test("the welcome conversation greets and holds the tutorial; under a Core there is none", async () => {
  const welcome = (await chat.page.call("chat:create-welcome-conversation"))!;
  const [greeting] = await chat.page.call("chat:get-branch", welcome.id);
  expect(welcome).toMatchObject({ title: "了解 Riziro", isWelcome: true });
  expect(greeting).toMatchObject({
    role: "assistant",
    model: "Riziro",
    attachments: [{ filename: "Riziro 使用教程.md" }],
  });
  expect(readFileSync(storedPath(greeting!.attachments![0]!), "utf8")).toBe(
    await chat.page.call("chat:get-tutorial-content"),
  );

  // `afterEach` ends only the shared chat, so this second one is ended here.
  const owned = await startTestChat({ isAway: true });
  expect(await owned.page.call("chat:create-welcome-conversation")).toBeNull();
  await owned.end();
});
