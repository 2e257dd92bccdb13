/** How much processes have written. Only Linux tells it of those that run. */
import { readdirSync, readFileSync } from "node:fs";

const MOST_LOOKS = 3;
/** Of more, nobody should wait for the answer. */
const MOST_PROCESSES = 50;
/** With so much a new process tells whoever has started it that it runs, before it becomes the program. */
const BYTES_OF_START = 1;

export interface WrittenBytes {
  /** To files, and to whoever reads its output. */
  all: number;
  /** To disks only, in whole pages. What lies in memory does not count, nor what is written over at once. */
  toDisk: number;
}

/** With all that it has started, also what has ended. Undefined when nobody can tell. */
export function bytesWrittenBy(pid: number): WrittenBytes | undefined {
  if (process.platform !== "linux") return undefined;
  try {
    let members = membersOf(pid);
    for (let look = 0; look < MOST_LOOKS; look++) {
      const own = members.map(ownBytes);
      const sumOf = (kind: keyof WrittenBytes) => own.reduce((sum, bytes) => sum + bytes[kind], 0);
      // What a process has written counts for its parent once it has ended: meanwhile it would count twice, or not at all.
      const now = membersOf(pid);
      if (now.join() === members.join())
        return { all: Math.max(0, sumOf("all") - BYTES_OF_START), toDisk: sumOf("toDisk") };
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

function ownBytes(pid: number): WrittenBytes {
  const counts = readFileSync(`/proc/${pid}/io`, "utf8");
  const countOf = (name: string) => Number(new RegExp(`^${name}: (\\d+)$`, "m").exec(counts)![1]);
  return { all: countOf("wchar"), toDisk: countOf("write_bytes") };
}
