/**
 * Looks at the files of a large root beside the walk, whose thread would mostly wait for the system. It begins with those
 * that the walk comes to last, until the two meet. Nothing waits for it: what it has not seen, the walk looks at itself.
 */
import { lstatSync, type Stats } from "node:fs";
import { sep } from "node:path";
import { parentPort, Worker } from "node:worker_threads";
import type { ShadowManifestEntry } from "./manifest";

export type Scout = ReturnType<typeof createScout>;

/** Both threads have the arrays' memory. */
export interface ScoutOrder {
  rootPath: string;
  /** As the last walk came to them. */
  paths: readonly string[];
  /** The number of the walk, and the place that it has reached. */
  walk: Int32Array;
  /** In which walk each was seen. It is written last: who reads it finds the rest there. */
  seenIn: Int32Array;
  identities: Float64Array;
}

/** A thread takes longer to start than a walk to look at fewer files. */
const WORTH_A_THREAD = 4000;

const identityOf = ({ size, mtimeMs, ctimeMs, ino, mode }: Stats | ShadowManifestEntry) => [
  size,
  mtimeMs,
  ctimeMs,
  ino,
  mode & 0o777,
];
const FIELDS = 5;

/** `program` is "thread-program.ts", built. */
export function createScout(program: string, rootPath: string) {
  let thread: Worker | undefined;
  let order: ScoutOrder | undefined;
  let places = new Map<string, number>();
  let unknownCount = 0;

  function send(paths: readonly string[]): void {
    const shared = (bytes: number) => new SharedArrayBuffer(bytes * paths.length);
    order = {
      rootPath,
      paths,
      walk: new Int32Array(new SharedArrayBuffer(8)),
      seenIn: new Int32Array(shared(4)),
      identities: new Float64Array(shared(8 * FIELDS)),
    };
    places = new Map(paths.map((path, place) => [path, place]));
    void thread?.terminate();
    thread = new Worker(program, { workerData: order, execArgv: [] });
    thread.on("error", (error) => console.warn("[Shadow Git] 辅助线程出错，采集会慢一些:", error));
    thread.unref();
  }

  return {
    begin(): void {
      unknownCount = 0;
      if (!order) return;
      Atomics.store(order.walk, 1, -1);
      Atomics.add(order.walk, 0, 1);
      thread!.postMessage("look");
    },

    /** Whether it has seen the file since the walk began, and as it is known. The walk asks for each file that it finds. */
    confirms(path: string, known: ShadowManifestEntry | undefined): boolean {
      const place = places.get(path);
      if (!order || place === undefined) {
        unknownCount++;
        return false;
      }
      const { walk, seenIn, identities } = order;
      Atomics.store(walk, 1, place);
      if (!known || Atomics.load(seenIn, place) !== Atomics.load(walk, 0)) return false;
      return identityOf(known).every((value, field) => value === identities[place * FIELDS + field]);
    },

    /** With all files that the walk has found. */
    end(paths: readonly string[]): void {
      if (order) Atomics.store(order.walk, 1, order.paths.length);
      if (unknownCount >= WORTH_A_THREAD) send(paths);
    },
  };
}

/** What runs in the scout's thread. */
export function lookAhead({ rootPath, paths, walk, seenIn, identities }: ScoutOrder): void {
  const base = rootPath + sep;
  parentPort!.on("message", () => {
    for (let place = paths.length - 1; place > Atomics.load(walk, 1); place--) {
      // Before the look: one that a new walk has overtaken counts for the old one.
      const number = Atomics.load(walk, 0);
      const stats = statsOf(base + paths[place]);
      if (!stats?.isFile()) continue;
      identities.set(identityOf(stats), place * FIELDS);
      Atomics.store(seenIn, place, number);
    }
  });
}

function statsOf(path: string): Stats | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch {
    // The walk finds out why.
    return undefined;
  }
}
