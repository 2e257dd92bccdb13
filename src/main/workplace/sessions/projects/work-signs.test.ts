/*
 * Plants a symbolic link where a session's sign belongs, has one installation mark its work there,
 * and checks that a second one reads the sign while the link's target keeps its text.
 */
import { mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { needs } from "../../../../../tools/testing/needs";
import { knowsLinks } from "../../../../../tools/testing/wine";
import { createWorkSigns } from "./work-signs";

test("a link that a clone has put in the place of a sign leads to nothing that is written over", () => {
  needs(knowsLinks, "link");
  const folder = mkdtempSync(join(tmpdir(), "signs-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [log, profile] = [join(folder, "messages.jsonl"), join(folder, ".profile")];
  writeFileSync(profile, "export A=1");
  symlinkSync(profile, `${log}.at-work`);
  const place = { id: "a" };
  // Only the root differs, so on one host the two get different tokens and each takes the other's
  // sign as foreign.
  const signsOf = (root: string) => createWorkSigns({ projectOf: () => folder, logOf: () => log }, root);
  const end = signsOf("here").showWork(place);
  expect(signsOf("elsewhere").workerElsewhere(place)).toBeTruthy();
  end();
  expect(readFileSync(profile, "utf8")).toBe("export A=1");
});
