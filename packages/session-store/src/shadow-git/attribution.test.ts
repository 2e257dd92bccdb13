/*
 * Checks which of the file changes seen around one shell command are credited to it. A row gives
 * the command, how long it ran, the changes expected to be confirmed as its own and those that
 * must not be. The short notation becomes change records, the command line is read for its
 * effects, and both go through attributeTurn.
 */
import type { SeenChange } from "./records";
import { expect, test } from "vitest";
import { attributeTurn, type Sighting } from "./attribution";
import { readCommandEffects } from "./command-effects";

/**
 * Durations in milliseconds. Every change is dated 100, so it falls within the call in both cases.
 */
const [BRIEF, LONG] = [200, 60_000];
const version = (sha: string) => ({ sha, mode: 0o644 });

/** "+" is a new file, "-" a removed one; "new/" was not there before. */
function changeOf(written: string): SeenChange {
  const path = written.replace(/^[+-]/, "");
  return {
    ...{ rootId: "w", path, changedAt: 100, ...(path.startsWith("new/") && { newFolder: "new" }) },
    before: written.startsWith("+") ? null : version(`old ${path}`),
    after: written.startsWith("-") ? null : version(`new ${path}`),
  };
}

/**
 * Returns the confirmed ones in the notation and order of `seen`. Listing the agent's changes
 * first therefore lets the result be compared with them directly.
 */
function confirmedOf(line: string, lasts: number, seen: string[], later: Sighting[] = []): string[] {
  const command = readCommandEffects(line, "/p");
  const call = { seq: 1, toolName: "Bash", source: "bash" as const, command, startedAt: 0, endedAt: lasts };
  const { changes } = attributeTurn({
    roots: [{ rootId: "w", rootPath: "/p", kind: "project" }],
    calls: [call],
    sightings: [{ changes: seen.map(changeOf), during: [call], isContested: false }, ...later],
    storageDir: "/p/.riziro/sessions/s",
    errorsLogPath: "",
  });
  return seen.filter((one) => changes.find(({ path }) => path === changeOf(one).path)?.attribution === "confirmed");
}

// The length of the run matters: the short python script is expected to get files it never names,
// while the long pytest run gets none, not even the test file on its command line.
test.each<[string, number, agents: string[], persons: string[]]>([
  ["echo x > a.txt 2>&1; sleep 1", BRIEF, ["a.txt"], ["b.txt", "+c.txt"]],
  ["cd docs && sed -i 's/a/b/' *.md \"my notes.txt\"", LONG, ["docs/a.md", "docs/my notes.txt"], ["a.md"]],
  ["cat > run.sh <<'EOF'\nrm b.txt; python x\nEOF\nchmod +x run.sh", BRIEF, ["+run.sh"], ["-b.txt"]],
  ["rm -rf old {a,b}.log", LONG, ["-old/x/y", "-a.log"], ["old/kept", "-c.log"]],
  ["cp a.txt docs/ && cp -r src new", LONG, ["+docs/a.txt", "+new/x/y"], ["a.txt", "docs/b.txt", "+docs/c.txt"]],
  ["python make.py", BRIEF, ["+report.xlsx", "data.csv", "-old.csv"], []],
  ['for f in *.txt; do mv "$f" "$f.bak"; done', BRIEF, ["-a.txt", "+a.txt.bak"], []],
  ["pytest tests tests/a.py", LONG, [], ["tests/a.py", "+tests/b.py", "notes.md"]],
  ["npx create-app new", LONG, ["+new/src/main.ts"], ["+mine.md"]],
  ["pandoc a.md -o a.pdf && prettier --write b.ts", LONG, ["a.pdf", "b.ts"], ["a.md"]],
])("%s", (line, lasts, agents, persons) => {
  expect(confirmedOf(line, lasts, [...agents, ...persons])).toEqual(agents);
});

test("a file that somebody also saves between the calls is not given to a command that does not name it", () => {
  // A sighting with no call during it. In the table the same short command is credited with
  // unnamed files, so only this later save keeps notes.md from it.
  const later = [{ changes: [changeOf("notes.md")], during: [], isContested: false }];
  expect(confirmedOf("python make.py", BRIEF, ["notes.md", "out.txt"], later)).toEqual(["out.txt"]);
});
