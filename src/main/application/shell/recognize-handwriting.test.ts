/*
 * Runs the handwriting recognition with a fake process runner and compares its answer for each
 * platform, including an empty picture and an absent helper script. The fake reads the picture
 * file it is pointed to and returns the content as recognized text, so a right answer proves that
 * the picture was decoded and written to disk first.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { runProcess } from "@riziro/desktop/processes";
import { expect, onTestFinished, test, vi } from "vitest";
import { recognizeHandwriting } from "./recognize-handwriting";

const image = `data:image/png;base64,${Buffer.from("ink").toString("base64")}`;

/** A system whose recognition says what it was given. */
function createPorts(platform: NodeJS.Platform, isWhole = true) {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const directory = mkdtempSync(join(tmpdir(), "riziro-pen-"));
  onTestFinished(() => rmSync(directory, { recursive: true }));
  if (isWhole) writeFileSync(join(directory, "PenOcr.ps1"), "");
  let folder = "";
  const run = vi.fn((async (_: string, args: readonly string[]) => {
    const picture = args.find((arg) => arg.endsWith("ink.png"))!;
    folder = dirname(picture);
    // The space and the line break around the text must be gone from the answer, which is expected
    // to be exactly "ink".
    const text = ` ${readFileSync(picture, "utf8")}\n`;
    // On Windows the result is passed through a file whose path is the last argument, so the fake
    // has to write it there.
    if (platform === "win32") writeFileSync(args.at(-1)!, text);
    return { exitCode: 0, stdout: text, stderr: "" };
  }) as unknown as typeof runProcess);
  return { ports: { platform, directory, run }, run, isClean: () => !existsSync(folder) };
}

test.each<[NodeJS.Platform, string, boolean, object]>([
  ["linux", image, true, { text: "", error: "unsupported-platform" }],
  ["darwin", image, true, { text: "ink" }],
  ["darwin", "data:image/png;base64,", true, { text: "", error: "recognize-failed" }],
  ["win32", image, true, { text: "ink" }],
  ["win32", image, false, { text: "", error: "helper-missing" }],
])("on %s %# the answer is its system's", async (platform, given, isWhole, answer) => {
  const { ports, isClean } = createPorts(platform, isWhole);
  expect(await recognizeHandwriting(given, ports)).toEqual(answer);
  // The folder that held the picture must be gone after the answer.
  expect(isClean()).toBe(true);
});
