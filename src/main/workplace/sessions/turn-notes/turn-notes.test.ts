/*
 * Runs the turn notes against real files in a temporary folder, with one last value, "mode", that
 * lives in a plain object. The first test plays random stories of turns, choices, rewinds, undos
 * and restarts, and compares the value after each step with a simple model. The other two follow
 * news through rewinds, and notes through damaged or unreadable files. Calling `open` again stands
 * for a restart: only what reached the disk is known afterwards.
 */
import { appendFileSync, mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createTurnNotes } from ".";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import type { SessionRewind } from "../interface";

function start() {
  const folder = mkdtempSync(join(tmpdir(), "riziro-notes-"));
  onTestFinished(() => removeFolder(folder));
  const holder = { value: "first" };
  // Putting back writes to the same holder that `now` reads, so a test sees the effect of `follow`
  // directly in `holder.value`.
  const row = { now: () => holder.value, putBack: (_: string, value: unknown) => (holder.value = value as string) };
  const open = () => createTurnNotes(folder, () => new Map([["mode", row]]));
  const prompt = (uuid: string) =>
    ({ type: "user", uuid, parent_tool_use_id: null, message: { content: uuid } }) as const;
  // Prompts, runs and calls share their names here, so a rewind of prompt "two" also takes back
  // the call "two".
  const rewindOf = (id: string, promptIds: string[], isUndo = false, files?: string[]): SessionRewind => ({
    sessionId: "s",
    id,
    isUndo,
    turns: { promptIds, runIds: promptIds, callIds: promptIds },
    conversation: { callIds: new Set(), cutAt: 0 },
    files,
  });
  return { holder, open, prompt, rewindOf, path: join(folder, "s.jsonl") };
}

/** A small generator of its own, so that a failing case can be repeated by its number. */
function dice(seed: number) {
  let state = seed * 2654435761 + 1;
  return (sides: number) => {
    // `>>> 0` keeps the state between 0 and 2 ** 32 - 1, so the quotient stays below 1 and
    // `roll(6)` gives 0 to 5.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * sides);
  };
}

test("a last value is that of all turns that stand, and of the person's own word, whatever was taken back and undone", async () => {
  for (let seed = 0; seed < 100; seed++) {
    const { holder, open, prompt, rewindOf } = start();
    const roll = dice(seed);
    let notes = open();
    /** All that has set the value, in order; a turn has a name. */
    let deeds: { turn?: string; value: string }[] = [{ value: holder.value }];
    let turns: string[] = [];
    // Rewinds that can still be undone, the latest last. Each keeps the model as it was before,
    // and in `at` how many deeds there were.
    let undoable: { id: string; went: string[]; deeds: typeof deeds; turns: string[]; value: string; at: number }[] =
      [];
    const story: string[] = [];
    for (let step = 0; step < 12; step++) {
      const name = `${step}`;
      const kind = roll(6);
      if (kind <= 1) {
        notes.hear("s", [prompt(name)]);
        turns.push(name);
        // A new turn ends the chance to undo what was taken back before it.
        undoable = [];
        // Only after `hear`, which has to note the value that stood before the turn. About one
        // turn in three changes nothing.
        if (roll(3) > 0) deeds.push({ turn: name, value: (holder.value = `turn${roll(3)}`) });
      } else if (kind === 2) {
        deeds.push({ value: (holder.value = `own${roll(3)}`) });
        notes.noteChoice("s", "mode");
      } else if (kind === 3 && turns.length > 0) {
        const keep = roll(turns.length);
        const went = turns.slice(keep);
        undoable.push({ id: name, went, deeds, turns, value: holder.value, at: deeds.length });
        await notes.follow(rewindOf(name, went));
        turns = turns.slice(0, keep);
        // Deeds that go are overwritten, not removed: the positions that `at` holds must stay
        // right.
        deeds = deeds.map((deed) => (deed.turn && went.includes(deed.turn) ? { turn: "gone", value: "" } : deed));
      } else if (kind === 4 && undoable.length > 0) {
        const last = undoable.pop()!;
        // With `at` 3, a choice made after the rewind is the deed at index 3 or later. It outlives
        // the undo.
        const since = deeds.slice(last.at).filter(({ turn }) => turn === undefined);
        await notes.follow(rewindOf(last.id, last.went, true));
        deeds = [...last.deeds, ...since];
        turns = last.turns;
        // Without such a choice the undo brings back the value that the rewind found, so the model
        // books it on the last turn that stands again.
        if (since.length === 0) deeds.push({ turn: last.turns.at(-1)!, value: last.value });
      } else notes = open();
      story.push(`${name}:${kind}`);
      // The first deed belongs to no turn and can never be gone, so one is always found.
      const expected = deeds.findLast(({ turn }) => turn !== "gone")!.value;
      expect(holder.value, `seed ${seed}, ${story.join(" ")}`).toBe(expected);
    }
  }
});

test("news are due again when their prompt goes, and void when nobody knows of what they tell", async () => {
  const { open, rewindOf } = start();
  let notes = open();
  const take = (promptId: string) => notes.news.take("s", promptId);
  notes.news.add("s", { text: "服务停了", frame: ["<t>", "</t>"], about: { callId: "one" } });
  notes.news.add("s", { text: "文件回退了", ofRewind: "files" });
  notes.news.add("s", { text: "构建好了", frame: ["<t>", "</t>"], about: { callId: "two" } });
  await notes.follow({ ...rewindOf("files", [], false, ["a"]), conversation: undefined });
  expect(take("three")).toBe("<t>\n服务停了\n构建好了\n</t>\n\n文件回退了");
  expect(take("four")).toBe("");

  // The call "two" goes, and its news with it. The rest was told by "three", which goes too, and
  // is due again.
  await notes.follow(rewindOf("r", ["two", "three", "four"]));
  notes = open();
  expect(take("five")).toBe("<t>\n服务停了\n</t>\n\n文件回退了");
  await notes.follow(rewindOf("again", ["five"]));
  // Undoing the rewind of files makes the news about it void, while the other is due again because
  // "five" has gone.
  await notes.follow({ ...rewindOf("files", [], true, ["a"]), conversation: undefined });
  expect(take("six")).toBe("<t>\n服务停了\n</t>");
});

test("notes that are damaged or cannot be read keep no turn from beginning, and cost only what they have held", async () => {
  const { holder, open, prompt, rewindOf, path } = start();
  open().hear("s", [prompt("one")]);
  holder.value = "second";
  const damaged = ["5", "[]", '{"type":"turn","promptId":"x"}', '{"type":"news","news":[null]}', '{"type":"rewind"}'];
  // No line break follows the last piece, as after a write that was cut short. What is noted next
  // must be readable all the same.
  appendFileSync(path, [...damaged, '{"type":"cho'].join("\n"));
  let notes = open();
  notes.news.add("s", { text: "服务停了" });
  notes = open();
  expect(notes.news.take("s", "two")).toBe("服务停了");
  await notes.follow(rewindOf("r", ["one", "two"]));
  expect(holder.value).toBe("first");

  // A folder in place of the file makes reading fail with something other than a missing file, so
  // the notes have to live in memory.
  rmSync(path);
  mkdirSync(path);
  notes = open();
  notes.hear("s", [prompt("three")]);
  notes.news.add("s", { text: "构建好了" });
  expect(notes.news.take("s", "four")).toBe("构建好了");
  holder.value = "third";
  await notes.follow(rewindOf("s", ["three", "four"]));
  expect(holder.value).toBe("first");
});
