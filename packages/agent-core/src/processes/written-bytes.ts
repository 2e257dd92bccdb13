/** How much processes have written. Only Linux tells it of those that run. */
import { readdirSync, readFileSync } from "node:fs";

const MOST_LOOKS = 3;
/** Of more, nobody should wait for the answer. */
const MOST_PROCESSES = 50;

/** With all that it has started, also what has ended. Undefined when nobody can tell. */
export function bytesWrittenBy(pid: number): number | undefined {
  if (process.platform !== "linux") return undefined;
  try {
    let members = membersOf(pid);
    for (let look = 0; look < MOST_LOOKS; look++) {
      const sum = members.reduce((bytes, member) => bytes + ownBytes(member), 0);
      // What a process has written counts for its parent once it has ended: meanwhile it would count twice, or not at all.
      const now = membersOf(pid);
      if (now.join() === members.join()) return sum;
      members = now;
    }
  } catch {
    // A process has ended while we looked, or belongs to another user.
  }
  return undefined;
}

function membersOf(root: number): number[] {
  const members = [root];
  for (const pid of members) {
    for (const thread of readdirSync(`/proc/${pid}/task`)) {
      const children = readFileSync(`/proc/${pid}/task/${thread}/children`, "utf8");
      members.push(...children.split(" ").filter(Boolean).map(Number));
    }
    if (members.length > MOST_PROCESSES) throw new Error("too many");
  }
  return members;
}

const ownBytes = (pid: number) => Number(/^wchar: (\d+)$/m.exec(readFileSync(`/proc/${pid}/io`, "utf8"))![1]);
