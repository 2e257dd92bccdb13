import { filesAt } from "./files-at";

export interface Room {
  bytes: number;
  /** Of files. */
  count: number;
}

/** What these files and folders take, with all that lies in them. */
export async function measure(...paths: readonly string[]): Promise<Room> {
  const room = { bytes: 0, count: 0 };
  for await (const { stats } of filesAt(...paths)) {
    room.bytes += stats.size;
    room.count++;
  }
  return room;
}

/** Of several things together: how many they are, and what they take. */
export const roomOf = (all: readonly Room[]): Room => ({
  bytes: all.reduce((sum, { bytes }) => sum + bytes, 0),
  count: all.length,
});
