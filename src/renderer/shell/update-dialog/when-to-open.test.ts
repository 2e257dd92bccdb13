/*
 * Checks when the update dialog opens and closes, without rendering it. follow sends statuses and
 * closings through afterStatus and afterClosing and collects isOpen after each. Every row of the
 * table has a name, the events and one expected flag per event.
 */
import type { UpdateStatus } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { afterClosing, afterStatus, type DialogState } from "./when-to-open";

const available = { status: "available", version: "0.2.0" } as const;
const progress = { percent: 0, transferred: 0, total: 0, bytesPerSecond: 0 };
const downloading = { status: "downloading", version: "0.2.0", progress } as const;
/**
 * An error with a version is news of that version. The errors without one in the table are looks
 * that failed, which open nothing.
 */
const broken = { status: "error", error: "下载更新失败", version: "0.2.0" } as const;
const downloaded = { status: "downloaded", version: "0.2.0" } as const;

/** What the person sees after each status; "close" is their own deed. */
function follow(...events: (UpdateStatus | "close")[]): boolean[] {
  // Starts closed and with no version known, as the component does. Here opening takes effect at
  // once, without the wait for a quiet moment.
  let state: DialogState = { isOpen: false };
  return events.map((event) => {
    state = event === "close" ? afterClosing(state) : afterStatus(state, event);
    return state.isOpen;
  });
}

// In the second row "downloading" opens the dialog and sets foundVersion to 0.2.0. "downloaded"
// opens it again, as closedVersion is not set; closing then sets that to 0.2.0, so the last
// "downloaded" changes nothing.
test.each<[string, (UpdateStatus | "close")[], boolean[]]>([
  ["it opens once while a version is found and fetched", [available, "close", downloading], [true, false, false]],
  [
    "and once more when it is ready",
    [downloading, "close", downloaded, "close", downloaded],
    [true, false, true, false, false],
  ],
  ["a newer one opens it again", [downloaded, "close", { ...downloaded, version: "0.3.0" }], [true, false, true]],
  ["what must be fetched by hand never does", [{ ...available, manualUrl: "https://riziro.test" }], [false]],
  [
    "what was read in another window closes in this one",
    [{ status: "taken-back", version: "0.2.0" }, { status: "unchecked" }],
    [true, false],
  ],
  [
    "a version that was taken back is told once",
    [{ status: "taken-back", version: "0.2.0" }, "close", { status: "checking" }],
    [true, false, false],
  ],
  [
    "that it could not be fetched stays to be read while the next look begins and fails",
    [downloading, broken, { status: "checking" }, { status: "error", error: "没有网络" }, "close", available, broken],
    [true, true, true, true, false, false, false],
  ],
  ["who has not seen it begin hears of it too", [broken, "close", broken], [true, false, false]],
  ["a look that fails says nothing here", [{ status: "error", error: "没有网络" }], [false]],
])("%s", (_, events, open) => expect(follow(...events)).toEqual(open));
