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
  const thought = { type: "thinking", thinking: text };
  expect(withPathsMoved([{ text }, thought], from, to)).toEqual([{ text: moved }, thought]);
});
