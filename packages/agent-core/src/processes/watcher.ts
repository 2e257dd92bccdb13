/**
 * A program of its own that outlives the host by a moment. The host tells it of every root, one line each; however the
 * host ends, that input closes, and whatever its agents have left running is ended.
 */
import { createInterface } from "node:readline";
import { noteRunning } from "./left-running";
import { sweep, type Root } from "./sweep";

export type WatcherNotice = { root: Root } | { forget: Root };

const [mark, recordFile] = process.argv.slice(2);
if (!mark || !recordFile) throw new Error("The mark of the host's processes is missing, or the place of their record.");

// A logout or a service manager signals everybody at once; the work here begins only then.
for (const name of ["SIGTERM", "SIGINT", "SIGHUP"]) process.on(name, () => {});

const roots = new Map<string, Root>();
const keyOf = ({ pid, startedAt }: Root) => `${pid}@${startedAt}`;

function note(): void {
  try {
    noteRunning(recordFile!, mark!, [...roots.values()]);
  } catch {
    // On a full disk they are still ended here.
  }
}

for await (const line of createInterface({ input: process.stdin })) {
  const notice = JSON.parse(line) as WatcherNotice;
  if ("root" in notice) roots.set(keyOf(notice.root), notice.root);
  else roots.delete(keyOf(notice.forget));
  note();
}
await sweep({ mark, roots: [...roots.values()] });
roots.clear();
note();
