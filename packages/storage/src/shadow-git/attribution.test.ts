/*
 * Builds made-up turns, runs attributeTurn on them and checks whose each change is found to be.
 * Calls, changes and counts of written bytes are plain data, with times in milliseconds from 0,
 * where the calls start unless a test says otherwise. One path leads through `judge`, which turns
 * the result into "agent's", "doubtful" or "another's". The tests about steps read the result of
 * `attributed` itself, as there it matters which versions a step joins.
 */
import { join, resolve } from "node:path";
import { expect, test } from "vitest";
import { attributeTurn } from "./attribution";
import { readCommandWords } from "./command-words";
import type { SeenChange } from "./records";
import type { Sighting, WritingCall } from "./writing-calls";

/**
 * Resolved, so that it is an absolute path on each platform and agrees with what attributeTurn
 * joins from the root's path.
 */
const ROOT = resolve("/p");
const MINUTE = 60_000;

/**
 * The sha may be any text, as versions are only compared. With the mode always alike, two versions
 * are the same exactly when their texts are.
 */
const version = (sha: string) => ({ sha, mode: 0o644 });

/** "+" is a new file, "-" a removed one. */
function changeOf(written: string, more: Partial<SeenChange> = {}): SeenChange {
  // Only the first sign goes: "+~$a.docx" becomes "~$a.docx".
  const path = written.replace(/^[+-]/, "");
  // The path is part of both shas, so that two files never look like a move or a copy of each
  // other unless a test gives them one version. A removed file has no time of its change, but
  // `more` comes last and can set one.
  return {
    rootId: "w",
    path,
    before: written.startsWith("+") ? null : version(`old ${path}`),
    after: written.startsWith("-") ? null : version(`new ${path}`),
    ...(!written.startsWith("-") && { changedAt: 100 }),
    seenAt: 2 * MINUTE,
    ...more,
  };
}

/**
 * `more` comes last here too: a test that gives a `command` replaces the whole of it, with its
 * places.
 */
const callOf = async (line: string, more: Partial<WritingCall> = {}): Promise<WritingCall> => {
  const command = await readCommandWords(line, ROOT);
  // No file of this project is there.
  const paths = line.split(" ").flatMap((word) => (word.includes(".") ? resolve(ROOT, word) : []));
  // The places are made from each word with a dot in it, cut at spaces only: "touch a.txt" names
  // a.txt in ROOT, "sort ./src" names the folder src, and "make" names nothing.
  return { seq: 1, toolName: "Bash", source: "bash", startedAt: 0, command: { ...command, places: paths }, ...more };
};
const fileCallOf = (path: string, more: Partial<WritingCall> = {}): WritingCall => {
  // The path must be joined to ROOT just as attributeTurn does it for a change, or the call would
  // not name the changed file.
  const file = { absolutePath: join(ROOT, path), place: { rootId: "w", path, isCovered: true } };
  return { seq: 1, toolName: "Edit", source: "edit", file, startedAt: 0, ...more };
};

/**
 * The sighting under test comes last, after the earlier ones, since the history of a file is read
 * in this order. `calls` holds only what ran during that last one. The work folder lies apart from
 * the files of these tests, so they count even where no call names them.
 */
const attributed = (changes: SeenChange[], sighting: Partial<Sighting>, ...earlier: Sighting[]) =>
  attributeTurn({
    roots: [{ rootId: "w", rootPath: ROOT, kind: "project" }],
    calls: sighting.during ?? [],
    sightings: [...earlier, { changes, during: [], elsewhere: [], ...sighting }],
    inHand: [],
    workDir: join(ROOT, ".riziro/sessions/s"),
    ofHost: [],
  });

/** Whose each of the changes is. */
function judge(changes: SeenChange[], ...sightings: [Partial<Sighting>, ...Sighting[]]) {
  const { changes: found } = attributed(changes, ...sightings);
  // Asked for by path, because attributeTurn sorts its answer. There is one answer for a path, so
  // a file that changes twice cannot be told apart here, and one without a net change would be
  // missing and make the test fail.
  return changes.map(({ path }) => {
    const { attribution, doubtfulSeq } = found.find((change) => change.path === path)!;
    // "confirmed" goes first: a file can have a confirmed step and a doubtful one at once, and
    // then counts as the agent's.
    return attribution === "confirmed" ? "agent's" : doubtfulSeq ? "doubtful" : "another's";
  });
}

const late = { changedAt: MINUTE };

// Many names read on from the row above: "which the command prints into" still speaks of a file
// that changes on its own much later. Each row has one call that starts at 0 and has no end, so
// the time of a change, 100 or a minute, is what tells early from late.
test.each<[string, string, SeenChange[], whose: string]>([
  ["what a command changes is its work", "make", ["a", "+b", "-c"].map((name) => changeOf(name)), "agent's"],
  ["so is what a program changes at the end", "make", ["a", "+b", "+c"].map((name) => changeOf(name, late)), "agent's"],
  ["and what is taken away at any time", "make", [changeOf("-a", late)], "agent's"],
  ["a file that changes on its own much later", "npm test", [changeOf("a.ts", late)], "doubtful"],
  [
    "which a slow loop goes through",
    'for f in *.txt; do sort "$f" -o "$f"; done',
    [changeOf("a.txt", late)],
    "agent's",
  ],
  ["which the command prints into", "npm test; date >> a.log", [changeOf("a.log", late)], "agent's"],
  ["of which its code speaks", `python3 -c "save('合同 终稿.docx')"`, [changeOf("合同 终稿.docx", late)], "agent's"],
  ["which it may only read", "pytest tests/a.py", [changeOf("tests/a.py", late)], "doubtful"],
  ["a document that is open", "make", [changeOf("a.docx", { isOpen: true })], "doubtful"],
  ["which the command converts", "convert a.csv", [changeOf("a.xlsx", { isOpen: true })], "agent's"],
  ["the mark that it is open", "make", [changeOf("+~$a.docx")], "another's"],
  ["another branch", "make", ["a", "b", "c"].map((name) => changeOf(name, { isByGit: "surely" })), "doubtful"],
  ["that the command has fetched", "git pull", [changeOf("a.md", { isByGit: "surely", ...late })], "agent's"],
  ["or may have", "git stash", [changeOf("a.md", { isByGit: "perhaps", ...late })], "doubtful"],
  ["the list of packages, after a long installation", "npm i a", [changeOf("package.json", late)], "agent's"],
])("%s (%s)", async (_, line, changes, whose) => {
  expect(judge(changes, { during: [await callOf(line)] })).toEqual(changes.map(() => whose));
});

test("a file that changes while a server's tool runs, which may only have looked something up", async () => {
  const call = await callOf("search ./报表.xlsx");
  // Only the flag is added. The place that the words name must stay, as it is what sets the one
  // file apart from the other.
  const during = [{ ...call, command: { ...call.command!, mayOnlyRead: true } }];
  expect(judge([changeOf("报表.xlsx"), changeOf("笔记.md")], { during })).toEqual(["agent's", "doubtful"]);
});

test("a file that comes while a server runs and the agent writes others with its tools", async () => {
  const server = await callOf("npm run dev", { isInBackground: true });
  const names = ["a.ts", "b.ts", "c.ts"];
  // All four files come at the same moment. Three have a file call that names them, and this crowd
  // must not make the fourth look like a part of the agent's work.
  const changes = ["我的.md", ...names].map((name) => changeOf(`+${name}`));
  const during = [server, ...names.map((name) => fileCallOf(name))];
  expect(judge(changes, { during })).toEqual(["doubtful", ...names.map(() => "agent's")]);
});

test.each<[string, number, others: string[], whose: string]>([
  ["on its own while a command runs", 5000, [], "doubtful"],
  ["as soon as a command begins", 500, [], "agent's"],
  ["with many others", 5000, ["b", "c"], "agent's"],
])("a file in which the person writes, and which changes %s", async (_, changedAt, others, whose) => {
  // A minute before the command starts, with no call running: this change gets neither makers nor
  // suspects, so the answer for "a" comes from the later change alone.
  const quiet = { changes: [changeOf("a", { changedAt: -MINUTE })], during: [], elsewhere: [] };
  const changes = ["a", ...others].map((name) => changeOf(name, { changedAt }));
  expect(judge(changes, { during: [await callOf("make")] }, quiet)[0]).toBe(whose);
});

// The change comes at 100, between the counts at 50 and 200, and the file has 100 bytes. From 9 to
// 109 the command has written just as much; from 9 to 9 it has written nothing. Without a count
// after 100 nothing is known, and the same holds for one that was asked for at 90 and came at 200,
// as it may be older than the change.
test.each<[string, written: [at: number, bytes: number, askedAt?: number][], change: SeenChange, whose: string]>([
  [
    "has written nothing",
    [
      [0, 9],
      [50, 9],
      [200, 9],
    ],
    changeOf("a"),
    "doubtful",
  ],
  [
    "has written nothing, of a new file",
    [
      [0, 9],
      [50, 9],
      [200, 9],
    ],
    changeOf("+a"),
    "doubtful",
  ],
  [
    "has written as much",
    [
      [0, 9],
      [50, 9],
      [200, 109],
    ],
    changeOf("a"),
    "agent's",
  ],
  [
    "may have written later",
    [
      [0, 9],
      [50, 9],
    ],
    changeOf("a"),
    "agent's",
  ],
  [
    "was just being asked how much it has written",
    [
      [0, 9],
      [50, 9],
      [200, 9, 90],
    ],
    changeOf("a"),
    "agent's",
  ],
  [
    "has written nothing and may have copied",
    [
      [0, 9],
      [50, 9],
      [200, 9],
    ],
    changeOf("a", { copyOf: "b" }),
    "agent's",
  ],
  [
    "has written nothing, and which changes the file later",
    [
      [0, 9],
      [50, 9],
      [200, 9],
    ],
    changeOf("a", { copyOf: "b", overtaken: { at: MINUTE } }),
    "doubtful",
  ],
])("a change at a time when the command %s", async (_, written, change, whose) => {
  // A count without a time of asking was asked for at the moment it came.
  const call = await callOf("make", {
    written: written.map(([at, all, askedAt = at]) => ({ askedAt, at, all, toDisk: all })),
  });
  expect(judge([{ ...change, size: 100 }], { during: [call] })).toEqual([whose]);
});

test.each<[string, line: string, whose: string]>([
  ["has written nothing", "npm test", "doubtful"],
  ["has others write", "docker compose up", "agent's"],
])("many changes at once while the command %s", async (_, line, whose) => {
  // The count stays at 9 around the change at 100, so the command itself wrote none of the twelve
  // files. That speaks against "npm test", but not against a command whose work is done by other
  // processes.
  const written = [0, 50, 200].map((at) => ({ at, all: 9, toDisk: 0 }));
  const changes = Array.from({ length: 12 }, (_, place) => changeOf(`${place}.ts`, { size: 100 }));
  const during = [await callOf(line, { written })];
  expect(judge(changes, { during })).toEqual(changes.map(() => whose));
});

test("a program that takes its time over each file has written the last one too, which nobody could count", async () => {
  const names = ["a.md", "b.md", "c.md"];
  const changes = names.map((name, place) => changeOf(name, { changedAt: (place + 1) * MINUTE, size: 100 }));
  // The counts come every half minute from 0.5 to 2.5 minutes: 0, 0, 100, 100, 200. The files
  // change at 1, 2 and 3 minutes, so the first two each fit a rise by 100, while the third comes
  // after the last count.
  const written = [0, 1, 2, 3, 4].map((half) => ({
    at: (half + 1) * 0.5 * MINUTE,
    all: 100 * (half >> 1),
    toDisk: 4096 * (half >> 1),
  }));
  const during = [await callOf("python all.py", { written })];
  expect(judge(changes, { during })).toEqual(names.map(() => "agent's"));
});

test("a file that began with a command is wholly its work, wholly another's, or wholly in doubt", async () => {
  const [own, rival] = [await callOf("python a.py"), await callOf("python b.py")];
  const versions = ["1", "12", "123"].map(version);
  // One log that grows: from nothing to "1" at 0, to "12" after a minute, to "123" after two.
  const pieces = versions.map((after, place) =>
    changeOf(place === 0 ? "+log" : "log", { before: versions[place - 1] ?? null, after, changedAt: place * MINUTE }),
  );
  const together = (change: SeenChange) => ({ changes: [change], during: [own], elsewhere: [rival] });
  // All sightings go in as earlier ones, and the last stays empty. "cut" means that the agent got
  // only a part of the file. No case expects it, so it shows up as a failure.
  const outcomeOf = (...sightings: Sighting[]) => {
    const [{ steps, doubtfulSeq } = {}] = attributed([], {}, ...sightings).changes;
    return doubtfulSeq
      ? "doubtful"
      : steps
        ? steps.length === 1 && steps[0]!.after === versions[2]
          ? "ours"
          : "cut"
        : "theirs";
  };
  const [first, second, third] = pieces.map(together) as unknown as [Sighting, Sighting, Sighting];
  // Both commands run at each piece, so none shows who wrote it. In the next case the third piece
  // comes while only the own command runs, which settles all three for the agent. In the last it
  // comes without the own command, which settles all three against it.
  expect(outcomeOf(first, second, third)).toBe("doubtful");
  expect(outcomeOf(first, second, { ...third, elsewhere: [] })).toBe("ours");
  expect(outcomeOf(first, second, { ...third, during: [] })).toBe("theirs");
});

test("a note that changes while the command is busy in another folder is doubtful", async () => {
  // All four change at 5000, but the new files share a folder in which the note does not lie.
  const changes = ["notes.md", "+dist/a.js", "+dist/b.js", "+dist/c.js"].map((name) =>
    changeOf(name, { changedAt: 5000 }),
  );
  expect(judge(changes, { during: [await callOf("make")] })).toEqual(["doubtful", "agent's", "agent's", "agent's"]);
});

/**
 * Counts at 0, 70, 140 and so on. `all` grows each time, as with a command that prints, so only
 * `toDisk` can tell whether a file was written. With 0, 0, 9, 9 the 9 bytes fall between 70 and
 * 140, around the change at 100.
 */
const counts = (...toDisk: number[]) =>
  toDisk.map((bytes, place) => ({ at: place * 70, all: place * 999, toDisk: bytes }));

// The names speak of the other session's command, the second of the two calls.
test.each<[string, own: WritingCall, rival: WritingCall, change: SeenChange, whose: string]>([
  [
    "lasts much longer",
    await callOf("make", { endedAt: 200 }),
    await callOf("make", { endedAt: 9000 }),
    changeOf("a"),
    "agent's",
  ],
  [
    "is much shorter",
    await callOf("make", { endedAt: 9000 }),
    await callOf("make", { endedAt: 200 }),
    changeOf("a"),
    "doubtful",
  ],
  [
    "has only printed",
    await callOf("make", { written: counts(0, 0, 9, 9) }),
    await callOf("make", { written: counts(0, 0, 0, 0) }),
    changeOf("a", { size: 9 }),
    "agent's",
  ],
  [
    "comes closer with its words",
    await callOf("sort ./src"),
    await callOf("sort ./src/a.ts"),
    changeOf("src/a.ts"),
    "doubtful",
  ],
  ["does not move files", await callOf("mv x y"), await callOf("make"), changeOf("-a"), "agent's"],
])("a change while another session's command runs, which %s", (_, own, rival, change, whose) => {
  expect(judge([change], { during: [own], elsewhere: [rival] })).toEqual([whose]);
});

test("new files like those that another session's command had made before are doubtful", async () => {
  const [own, rival] = [await callOf("make", { endedAt: 200 }), await callOf("make", { endedAt: 9000 })];
  // The other command ran alone when dist/a.js came. By their lengths alone the new files would be
  // the agent's, as in the first row above, so it is this earlier file that puts dist/b.js in
  // doubt.
  const before = { changes: [changeOf("+dist/a.js")], during: [], elsewhere: [rival] };
  const changes = ["+dist/b.js", "+src/b.js"].map((name) => changeOf(name));
  expect(judge(changes, { during: [own], elsewhere: [rival] }, before)).toEqual(["doubtful", "agent's"]);
});

test.each<[string, overtakenAt: number, others: string[], whose: string]>([
  ["with many others", 2000, ["b", "c"], "doubtful"],
  ["with many others, at once", 200, ["b", "c"], "agent's"],
  ["alone", 2000, [], "agent's"],
])("a version that a command replaces %s", async (_, at, others, whose) => {
  const changes = ["a", ...others].map((name) => changeOf(name, { changedAt: at }));
  const caught = changeOf("a", { overtaken: { at } });
  // Goes on from the caught version, so that both join into one step if both are the agent's: from
  // "old a" to "last". If the caught one is in doubt, the step starts at "new a", and taking it
  // back keeps that version.
  const [later] = [{ ...changes[0]!, before: caught.after, after: version("last") }];
  const { changes: found } = attributed([caught, later, ...changes.slice(1)], { during: [await callOf("make")] });
  expect(found[0]).toMatchObject({ steps: [{ before: whose === "doubtful" ? caught.after : caught.before }] });
});

test.each<[string, all: number[], whose: string]>([
  ["had written nothing yet", [0, 0, 500], "doubtful"],
  ["may have written both", [0, 200, 500], "agent's"],
])("a version that a command replaces with many others, and that came when it %s", async (_, counts, whose) => {
  // The caught version has 100 bytes and comes at 100, between the first two counts. From 0 to 0
  // the command cannot have written it; from 0 to 200 it can.
  const written = [0, 1000, 3000].map((at, place) => ({ at, all: counts[place]!, toDisk: 0 }));
  const caught = changeOf("a", { size: 100, overtaken: { at: 2000 } });
  const later = changeOf("a", { before: caught.after, after: version("last"), changedAt: 2000 });
  const others = ["b", "c", "d"].map((name) => changeOf(name, { changedAt: 2000 }));
  const during = [await callOf("sleep 2; python all.py > a", { written })];
  const { changes } = attributed([caught, later, ...others], { during });
  expect(changes[0]).toMatchObject({ steps: [{ before: whose === "doubtful" ? caught.after : caught.before }] });
});

test("a text that was saved while a command waited, and then moved and changed by it, keeps what was saved", async () => {
  const [saved, changed] = [version("saved"), version("changed")];
  const written = [0, 50, 200].map((at) => ({ at, all: 9, toDisk: 9 }));
  const changes = [
    changeOf("a", { after: saved, size: 100, overtaken: {} }),
    changeOf("-a", { before: saved }),
    changeOf("+b", { after: saved, size: 100, overtaken: { at: 300 } }),
    changeOf("b", { before: saved, after: changed, changedAt: 300 }),
  ];
  const { changes: found } = attributed(changes, { during: [await callOf("make", { written })] });
  const steps = found.map((change) => change.steps);
  // The agent's step on "a" starts at the saved text, not at "old a", so taking it back returns
  // what was saved. The two changes of "b" join into one step.
  expect(steps).toEqual([[{ before: saved, after: null }], [{ before: null, after: changed }]]);
});

test("what a server does long after its start is doubtful, and so is what goes meanwhile", async () => {
  const during = [await callOf("npm run dev", { isInBackground: true })];
  // Even the removed file is in doubt here, though a command in the foreground is given one at any
  // time.
  const changes = ["a", "+b", "c", "-d"].map((name) => changeOf(name, { changedAt: MINUTE }));
  expect(judge(changes, { during })).toEqual(changes.map(() => "doubtful"));
});

test("both halves of a move are judged alike", async () => {
  const content = version("same");
  // The shared sha makes these a move. The late arrival of "b" is in doubt, and claimAll hands its
  // suspects on to the removal of "a", which alone would count as the agent's.
  const moved = [changeOf("-a", { before: content }), changeOf("+b", { ...late, after: content })];
  expect(judge(moved, { during: [await callOf("npm test")] })).toEqual(["doubtful", "doubtful"]);
});

// The change comes at 100. A command that ended at 50 is still a suspect, as the time of its end
// does not rule it out.
test.each<[string, during: WritingCall[], elsewhere: WritingCall[], whose: string]>([
  ["no call runs", [], [], "another's"],
  ["the command had ended, but perhaps changed it before", [await callOf("make", { endedAt: 50 })], [], "doubtful"],
  ["a file tool names the file", [fileCallOf("a.txt")], [await callOf("make")], "agent's"],
  ["a file tool has failed on it", [fileCallOf("a.txt", { hasFailed: true })], [], "doubtful"],
  ["another session writes it, or the person here", [await callOf("make")], [fileCallOf("a.txt")], "another's"],
  ["another session's command runs too", [await callOf("make")], [await callOf("make")], "doubtful"],
  ["only this one names it", [await callOf("touch a.txt")], [await callOf("make")], "agent's"],
  ["the other one is a server", [await callOf("make")], [await callOf("vite", { isInBackground: true })], "agent's"],
])("a change when %s", (_, during, elsewhere, whose) => {
  expect(judge([changeOf("a.txt")], { during, elsewhere })).toEqual([whose]);
});
