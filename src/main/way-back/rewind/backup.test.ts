import { tmpdir } from "node:os";
import { sep } from "node:path";
import type { RewindPlanItem } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { withAfterRevisions } from "./backup";
import type { Recovery } from "./recovery-records";

test("a rewind cannot be undone when it has replaced something else than was saved", () => {
  const place = { rootPath: tmpdir() + sep, relativePath: crypto.randomUUID() };
  const before = { kind: "file", sha256: "saved", mode: 420 };
  const recovery = { metadata: { fileActions: [{ ...place, before }] } } as Recovery;
  const item = { path: place.rootPath + place.relativePath, relativePath: place.relativePath, action: "delete" };
  const after = (currentRevision: string) =>
    withAfterRevisions(recovery, [{ ...item, currentRevision, afterRevision: "absent" } as RewindPlanItem]);
  expect(after("saved:420")).toMatchObject([{ afterRevision: "absent" }]);
  expect(after("later:420")).toBeUndefined();
});
