import { join, resolve } from "node:path";
import { expect, test } from "vitest";
import { attributeTurn, type Sighting, type WritingCall } from "./attribution";
import { filesInCode } from "./code-files";
import { readCommandEffects } from "./command-effects";
import type { SeenChange } from "./records";

const ROOT = resolve("/p");

const version = (sha: string) => ({ sha, mode: 0o644 });

/** "+" is a new file, "-" a removed one; "new/" was not there before. */
function changeOf(written: string): SeenChange {
  const path = written.replace(/^[+-]/, "");
  return {
    rootId: "w",
    path,
    changedAt: 100,
    ...(path.startsWith("new/") && { newFolder: "new" }),
    before: written.startsWith("+") ? null : version(`old ${path}`),
    after: written.startsWith("-") ? null : version(`new ${path}`),
  };
}

const callOf = (line: string): WritingCall => ({
  seq: 1,
  toolName: "Bash",
  source: "bash",
  startedAt: 0,
  endedAt: 200,
  command: readCommandEffects(line, ROOT),
});

function judge(seen: string[], sighting: Partial<Sighting>) {
  const { changes } = attributeTurn({
    roots: [{ rootId: "w", rootPath: ROOT, kind: "project" }],
    calls: sighting.during ?? [],
    sightings: [{ changes: seen.map(changeOf), during: [], elsewhere: [], followsRewind: false, ...sighting }],
    workDir: join(ROOT, ".riziro/sessions/s"),
    errorsLogPath: "",
  });
  const recordOf = (one: string) => changes.find(({ path }) => path === changeOf(one).path)!;
  return {
    agents: seen.filter((one) => recordOf(one).attribution === "confirmed"),
    doubtful: seen.filter((one) => recordOf(one).stepsWithDoubtful),
    likely: seen.filter((one) => recordOf(one).isLikely),
  };
}

test.each<[string, agents: string[], doubtful: string[]]>([
  ["echo x > a.txt 2>&1; sleep 1", ["a.txt"], ["b.txt", "+c.txt"]],
  ["cd docs && sed -i 's/a/b/' *.md \"my notes.txt\"", ["docs/a.md", "docs/my notes.txt"], ["a.md"]],
  ["cat > run.sh <<'EOF'\nrm b.txt; python x\nEOF\nchmod +x run.sh", ["+run.sh"], ["-b.txt"]],
  ["rm -rf old {a,b}.log", ["-old/x/y", "-a.log"], ["old/kept", "-c.log"]],
  ["cp a.txt docs/ && cp -r src new", ["+docs/a.txt", "+new/x/y"], ["a.txt", "docs/b.txt", "+docs/c.txt"]],
  ["cp ../x . && rm ../x; echo >> a.txt", ["a.txt"], ["+x"]],
  ["cat ~/x > y; mv ~/x /tmp", [], ["+y"]],
  ["cp ../x . && rm old", ["+x", "-old"], []],
  ["python make.py", [], ["+report.xlsx", "data.csv", "-old.csv"]],
  ['for f in *.txt; do mv "$f" "$f.bak"; done', [], ["-a.txt", "+a.txt.bak"]],
  ["pytest tests tests/a.py", [], ["tests/a.py", "+tests/b.py", "notes.md"]],
  ["sed -i s/a/b/ *.md; pytest tests/*.py", [], ["a.md", "+tests/b.py"]],
  ["npx create-app new", ["+new/src/main.ts"], ["+mine.md"]],
  ["pandoc a.md -o a.pdf && prettier --write b.ts", ["a.pdf", "b.ts"], ["a.md"]],
])("%s", (line, agents, doubtful) => {
  expect(judge([...agents, ...doubtful], { during: [callOf(line)] })).toMatchObject({ agents, doubtful });
});

test.each<[string, likely: string[], others: string[]]>([
  ["python3 <<'EOF'\nopen('a.md', 'w')\nEOF", ["a.md"], ["b.md", "+new/x.js"]],
  [`python3 -c "save('合同 终稿.docx')"`, ["合同 终稿.docx", "+合同 终稿.docx"], ["合同.docx"]],
  ["node -e 'for (const one of [1, 2]) write(`${one}.xlsx`)'", ["1.xlsx", "+2.xlsx"], ["1.csv"]],
  ["python3 replace_text.py 合同.docx 合同.docx words.json", ["合同.docx"], ["words.json", "别的.docx"]],
  ["pytest tests/a.py", [], ["tests/a.py"]],
  ["npm test", [], ["a.docx", "a.ts"]],
])("%s", async (line, likely, others) => {
  const codeFiles = await filesInCode(line, []);
  const seen = [...likely, ...others];
  const during = [{ ...callOf(line), codeFiles }];
  expect(judge(seen, { during })).toMatchObject({ doubtful: seen, likely });
  expect(judge(seen, { during, elsewhere: [callOf("make")] })).toMatchObject({ likely: [] });
});

test("a named file that changes long after another program of the line began is doubtful", () => {
  const judgeLate = (line: string) => judge(["a.txt", "+b.txt"], { during: [{ ...callOf(line), startedAt: -60_000 }] });
  expect(judgeLate("echo >> a.txt; npm test > b.txt")).toMatchObject({ agents: ["+b.txt"], doubtful: ["a.txt"] });
  expect(judgeLate("touch a.txt b.txt")).toMatchObject({ agents: ["a.txt", "+b.txt"], doubtful: [] });
});

test.each<[string, appended: string, "agent's" | "doubtful"]>([
  ["echo '完成 了' >> a.txt", "完成 了\n", "agent's"],
  ["cat >> a.txt <<EOF\n一\n二\nEOF", "一\n二\n", "agent's"],
  ["printf 'x\\ny' >> a.txt", "x\ny", "agent's"],
  ["date >> a.txt", "Mon Dec 28\n", "agent's"],
  ["echo *.md >> a.txt", "b.md\n", "agent's"],
  ["echo 完成 >> a.txt; sleep 9", "完成\n我写的\n", "doubtful"],
  ["git mv b c; echo 完成 >> a.txt", "完成\n", "agent's"],
  ["npm test; echo 完成 >> a.txt", "我写的\n", "doubtful"],
])("a minute ago: %s, and the file has got %j", (line, appended, whose) => {
  const change = { ...changeOf("a.txt"), appended };
  const { changes } = attributeTurn({
    roots: [{ rootId: "w", rootPath: ROOT, kind: "project" }],
    calls: [],
    sightings: [
      { changes: [change], during: [{ ...callOf(line), startedAt: -60_000 }], elsewhere: [], followsRewind: false },
    ],
    workDir: join(ROOT, ".riziro/sessions/s"),
    errorsLogPath: "",
  });
  const [{ attribution, doubtfulSeq }] = changes as [(typeof changes)[0]];
  expect([attribution, doubtfulSeq]).toEqual(whose === "doubtful" ? ["unconfirmed", [1]] : ["confirmed", undefined]);
});

test("what changes under a file tool that fails is doubtful", () => {
  const file = { absolutePath: join(ROOT, "a.txt"), place: { rootId: "w", path: "a.txt", isCovered: true } };
  const during: WritingCall[] = [{ seq: 1, toolName: "Edit", source: "edit", file, startedAt: 0, hasFailed: true }];
  expect(judge(["a.txt", "b.txt"], { during })).toMatchObject({ agents: [], doubtful: ["a.txt"] });
});

test.each<[string, Partial<Sighting>]>([
  ["no command runs", {}],
  ["the command has ended", { during: [{ ...callOf("make"), endedAt: 50 }] }],
  ["another session names the file", { during: [callOf("make")], elsewhere: [callOf("touch a.txt")] }],
  ["a rewind has written", { during: [callOf("make")], followsRewind: true }],
])("a change is not even doubtful when %s", (_, sighting) => {
  expect(judge(["a.txt"], sighting)).toMatchObject({ agents: [], doubtful: [] });
});

test.each([
  ["sed -i s/a/b/ /c/Work/项目/A.txt", "C:/work/项目/a.txt"],
  ["cd /c/work && rm '项目/a.txt'", "C:/work/项目/a.txt"],
  ["Set-Content SRC\\a.txt x", "C:/work/src/A.txt"],
  ["mv D:/x.txt 'C:\\work\\x.txt'", "D:/X.txt"],
])("on Windows %s", (line, path) => {
  const { targets } = readCommandEffects(line, "C:\\work", "win32");
  expect(targets.some((target) => target.test(path))).toBe(true);
});
