/*
 * Pins down the sidebar's list helpers with literal results: which day heading a session falls
 * under, how an age is worded, and which sessions of a group are shown while the rest are merely
 * counted. Time is passed in as a fixed local date, so the outcome does not depend on the day of
 * the run. The partition tests squeeze the shown ids into one string, which makes both choice and
 * order visible.
 */
import type { ConversationMeta } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { groupSessionsByDate } from "./date-groups";
import { partitionSessionGroup } from "./list-items";
import type { SessionStatus } from "../../../state/agents";
import { relativeTime } from "../../../lib/relative-time";

const now = new Date(2026, 2, 10, 9, 30);
const at = (day: number, hour: number) => new Date(2026, 2, day, hour).getTime();
const conversation = (id: string, updatedAt: number, pinned = false): ConversationMeta => ({
  id,
  title: id,
  createdAt: 0,
  updatedAt,
  pinned,
});

test("groups follow the calendar, pinned conversations stand above it", () => {
  // The calendar day decides, not the elapsed time: at 9:30 "midnight" is 9.5 hours old and counts
  // as today, while "last evening" is 10.5 hours old and already belongs to yesterday.
  const groups = groupSessionsByDate(
    [
      conversation("midnight", at(10, 0)),
      conversation("last evening", at(9, 23)),
      conversation("this morning", at(10, 8)),
      conversation("pinned", at(1, 8), true),
    ],
    now,
  );
  expect(groups.map(({ label, sessions }) => [label, sessions.map(({ id }) => id)])).toEqual([
    ["置顶", ["pinned"]],
    ["今天", ["this morning", "midnight"]],
    ["昨天", ["last evening"]],
  ]);
});

test.each([
  [30_000, "刚刚"],
  [59 * 60_000, "59 分钟"],
  [23 * 3_600_000, "23 小时"],
  [6 * 86_400_000, "6 天"],
  [9 * 86_400_000, "3/1"],
  [90 * 86_400_000, "2025/12/10"],
])("%d ms ago reads %s", (ago, text) => {
  expect(relativeTime(now.getTime() - ago, now.getTime())).toBe(text);
});

test("a workspace shows what is pinned, waits, runs, is unread or in front, however old, and the newest of the rest", () => {
  const sessions = [..."abcdefghi"].map((id) => conversation(id, 0, id === "i"));
  const statuses: Record<string, SessionStatus> = { b: "running", h: "blocked", g: "completed" };
  const partition = (limit: number, inFront?: string) => {
    const { shown, hiddenCount } = partitionSessionGroup(sessions, ({ id }) => statuses[id] ?? "idle", limit, inFront);
    return [shown.map(({ id }) => id).join(""), hiddenCount];
  };
  // With a limit of 2, i is pinned, h is blocked and b runs; a and c fill the limit, and g is
  // added as completed, which leaves d, e and f hidden. With a limit of 4 only f would remain, and
  // it is shown rather than counted.
  expect(partition(2)).toEqual(["ihbacg", 3]);
  expect(partition(2, "f")).toEqual(["ihbacfg", 2]);
  expect(partition(4)).toEqual(["ihbacdefg", 0]);
});

test("a session that begins or ends its work moves the list by one line at most", () => {
  const sessions = [..."abcdefghi"].map((id) => conversation(id, 0));
  const linesWith = (working: number) => {
    const statusOf = ({ id }: { id: string }) => ("abcdefghi".indexOf(id) < working ? "running" : "idle");
    const { shown, hiddenCount } = partitionSessionGroup(sessions, statusOf, 6);
    return shown.length + (hiddenCount > 0 ? 1 : 0);
  };
  // Working sessions come on top of the limit of 6: none gives 6 rows and the line for the hidden
  // ones, one gives 7 rows and that line, and from two on the total stays at 9.
  expect([0, 1, 2, 3].map(linesWith)).toEqual([7, 8, 9, 9]);
});
