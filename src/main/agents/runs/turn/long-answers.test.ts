/*
 * Runs a stub tool through keepingLongAnswers against real temporary folders and looks at both
 * halves of the result: what the model is given, and what lies in the file. The path is read out
 * of the Chinese note that ends a cut answer, so the test depends on that wording.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { textOutcome, type AgentTool, type ToolOutcome } from "@riziro/agent-core/contract";
import { textsIn } from "@riziro/shared";
import { expect, onTestFinished, test } from "vitest";
import * as z from "zod";
import { keepingLongAnswers } from "./long-answers";

const answerWith = (outcome: ToolOutcome, folder: string) => {
  const tool: AgentTool = {
    server: "表",
    name: "read",
    description: "",
    input: z.object({}),
    run: async () => outcome,
  };
  return keepingLongAnswers(tool, folder).run({}, { toolUseId: "1", signal: new AbortController().signal });
};

test("a long answer is cut for the model, and kept whole for it to read on", async () => {
  const folder = mkdtempSync(path.join(tmpdir(), "long-answers-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const short = textOutcome("短");
  expect(await answerWith(short, folder)).toBe(short);

  // The emoji takes two UTF-16 units, at 100,000 and 100,001, so the limit falls inside it. It has
  // to go whole, which leaves 99,999 characters.
  const text = `${"长".repeat(99_999)}😀后面的数字 42`;
  const picture = { type: "image", data: "", mimeType: "image/png" } as const;
  const { content } = await answerWith({ content: [{ type: "text", text }, picture] }, path.join(folder, "kept"));
  const [beginning, note = ""] = textsIn(content);
  expect(beginning).toBe("长".repeat(99_999));
  expect(content).toContainEqual(picture);
  expect(readFileSync(/全文在 (.+)，请/.exec(note)![1]!, "utf8")).toBe(text);

  const rows = Array.from({ length: 30_000 }, (_, row) => row);
  const table = await answerWith(textOutcome(JSON.stringify(rows)), folder);
  const kept = readFileSync(/全文在 (.+)，请/.exec(textsIn(table.content).at(-1)!)![1]!, "utf8");
  // Each of the 30,000 numbers has its own line, and the two brackets add two.
  expect(kept.split("\n")).toHaveLength(30_002);

  // A plain file stands where the folder should be, so mkdir fails.
  writeFileSync(path.join(folder, "file"), "");
  const failed = await answerWith(textOutcome(text), path.join(folder, "file"));
  expect(textsIn(failed.content).at(-1)).toContain("其余内容无法保存");
});
