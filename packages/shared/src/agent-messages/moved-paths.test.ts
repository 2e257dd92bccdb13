/*
 * Checks that paths into one folder lead into another, within one kind of system and between two.
 * The table covers the spellings of a Windows path: plain, with forward slashes, as a bash writes
 * it, and escaped in JSON.
 */
import { expect, test } from "vitest";
import { withPathsMoved } from "./moved-paths";

test.each([
  ["/home/me/one", "/home/me/two", "cat /home/me/one/a.txt", "cat /home/me/two/a.txt"],
  ["C:\\work\\one", "C:\\work\\two", "C:\\work\\one\\a.txt", "C:\\work\\two\\a.txt"],
  ["C:\\work\\one", "C:\\work\\two", "cat C:/work/one/a.txt", "cat C:/work/two/a.txt"],
  ["C:\\work\\one", "D:\\two", "cd /c/work/one && ls", "cd /d/two && ls"],
  ["C:\\work\\one", "D:\\two", '{"path":"C:\\\\work\\\\one"}', '{"path":"D:\\\\two"}'],
  ["C:\\work\\one", "/home/me/two", "cat C:/work/one/a.txt", "cat /home/me/two/a.txt"],
])("from %s to %s: %s", (from, to, text, moved) => {
  // Holds the same path as the text beside it, yet must come back unchanged.
  const thought = { type: "thinking", thinking: text };
  expect(withPathsMoved([{ text }, thought], from, to)).toEqual([{ text: moved }, thought]);
});

test("from one kind of system to the other the names behind the folder are separated as there", () => {
  const [windows, other] = ["C:\\Users\\小明\\项目", "/home/小明/项目"];
  // The first text is nothing but a path, so the blank in its file name belongs to it. In the
  // second the path ends at "。", and the slashes of the address behind it must stay.
  const texts = (folder: string, sign: string) => [
    [folder, "src", "说明 一.txt"].join(sign),
    `已写入 ${[folder, "src", "a.txt"].join(sign)}。见 https://a.test/b`,
  ];
  expect(withPathsMoved(texts(windows, "\\"), windows, other)).toEqual(texts(other, "/"));
  expect(withPathsMoved(texts(other, "/"), other, windows)).toEqual(texts(windows, "\\"));
  // The doubled backslashes of JSON become a single slash.
  expect(withPathsMoved([JSON.stringify(`${windows}\\b.txt`), `cat /c/Users/小明/项目/b.txt`], windows, other)).toEqual(
    [JSON.stringify(`${other}/b.txt`), `cat ${other}/b.txt`],
  );
});
