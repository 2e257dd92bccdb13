/*
 * Places the things of one day so that those which overlap share its width. They are clipped to
 * the day, sorted by start, and each takes the lowest lane that is free when it begins. Those
 * linked by a chain of overlaps form a cluster, and when it closes they all get the same lane
 * count.
 */
import { addDays } from "@riziro/shared/calendar-day";
/** Things that overlap stand side by side, in lanes. */

export interface Timed {
  startAt: number;
  endAt: number;
}

export interface TimedSegment<Item extends Timed> {
  item: Item;
  /** Clipped to the day. */
  start: number;
  end: number;
  lane: number;
  /** Of those that overlap, one way or another. */
  laneCount: number;
}

export function layoutTimedLanes<Item extends Timed>(items: readonly Item[], day: number): TimedSegment<Item>[] {
  const dayEnd = addDays(day, 1);
  const segments: TimedSegment<Item>[] = [];
  let cluster: TimedSegment<Item>[] = [];
  let clusterEnd = -Infinity;
  // The first call meets an empty cluster: Math.max gives -Infinity, but there is no segment to
  // write it to.
  const close = () => {
    const laneCount = Math.max(...cluster.map(({ lane }) => lane + 1));
    for (const segment of cluster) segment.laneCount = laneCount;
    cluster = [];
  };
  // An item that ends exactly at midnight does not reach into the next day. The filter also makes
  // a new array, so the sort below leaves the caller's order alone.
  const today = items.filter(({ startAt, endAt }) => startAt < dayEnd && endAt > day);
  for (const item of today.sort((one, other) => one.startAt - other.startAt || one.endAt - other.endAt)) {
    const start = Math.max(item.startAt, day);
    const end = Math.min(item.endAt, dayEnd);
    if (start >= clusterEnd) {
      close();
      clusterEnd = -Infinity;
    }
    // With 9:00–10:00, 9:30–11:00 and 10:00–12:00 the lanes are 0, 1 and 0 again, and all three
    // get a laneCount of 2.
    const taken = new Set(cluster.filter((other) => other.end > start).map(({ lane }) => lane));
    let lane = 0;
    while (taken.has(lane)) lane++;
    const segment = { item, start, end, lane, laneCount: 1 };
    segments.push(segment);
    cluster.push(segment);
    clusterEnd = Math.max(clusterEnd, end);
  }
  close();
  return segments;
}
