/*
 * Drives a bot store over a real file in a temporary folder, and looks at what it returns and what
 * it writes. Each test gets its own store from storeWith, which puts the given text on disk before
 * the store is made.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createBotStore, usualForm } from "./bot-store";

function storeWith(text?: string) {
  const folder = mkdtempSync(join(tmpdir(), "riziro-bots-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const path = join(folder, "dingtalk.json");
  if (text !== undefined) writeFileSync(path, text);
  // Sealing only puts seven characters in front, which slice(7) takes off again: s becomes
  // sealed:s and back.
  const secrets = { encryptToken: (plain: string) => `sealed:${plain}`, decryptToken: (text: string) => text.slice(7) };
  const store = createBotStore({
    path,
    label: "钉钉",
    form: usualForm({ account: "clientId", secret: "clientSecret", nameOfFirst: "钉钉助手" }),
    secrets,
  });
  return { store, path, folder };
}

test("a file with one bot becomes a list, and keeps its sealed secret", () => {
  const first = { enabled: true, clientId: "a", clientSecret: "sealed:s", defaultWorkspaceId: "w" };
  const { store, path } = storeWith(JSON.stringify(first));
  const [bot] = store.list();
  expect(bot).toMatchObject({ name: "钉钉助手", account: "a", allowedUserIds: [] });
  // The file has no id, so reading it makes a random one. The second list() gives the same only
  // because the first has written the new form.
  expect(store.list()[0]!.id).toBe(bot!.id);
  expect(store.secretOf(bot!.id)).toBe("s");
  const { allowedUserIds: _, ...rest } = bot!;
  // The account loses its spaces, the blank secret keeps sealed:s, and the undefined workspace
  // overrides w and then drops out of the JSON.
  store.save({ ...rest, account: " b ", secret: "", defaultWorkspaceId: undefined });
  expect(JSON.parse(readFileSync(path, "utf8"))).toEqual({
    version: 2,
    bots: [
      { id: bot!.id, name: "钉钉助手", enabled: true, clientId: "b", clientSecret: "sealed:s", allowedUserIds: [] },
    ],
  });
});

test("a damaged file is set aside when the next bot is saved", () => {
  const { store, folder, path } = storeWith('{"version":2,"bots":[');
  expect(store.list()).toEqual([]);
  store.save({ name: "新", enabled: true, account: "a", secret: "s" });
  expect(store.list()).toHaveLength(1);
  expect(readFileSync(path, "utf8")).not.toContain('"s"');
  expect(folder && store.find("nobody")).toBeUndefined();
  expect(() => store.save({ id: "nobody", name: "", enabled: true, account: "", secret: "" })).toThrow(
    "Bot nobody 不存在",
  );
});

test("only one bot at a time hears what is written to an app", () => {
  const { store } = storeWith();
  const first = store.save({ name: "一", enabled: true, account: "a", secret: "s" });
  const second = { name: "二", account: " a ", secret: "s" };
  expect(() => store.save({ ...second, enabled: true })).toThrow("Bot「一」已经在用这个应用");
  const { id } = store.save({ ...second, enabled: false });
  // What save returned carries the sealed secret, so a blank goes in its place; otherwise it would
  // be sealed a second time. Once this bot is off, the check for a twin lets the other one on.
  store.save({ ...first, secret: "", enabled: false });
  store.save({ ...second, id, enabled: true });
  expect(store.list().map(({ enabled }) => enabled)).toEqual([false, true]);
});
