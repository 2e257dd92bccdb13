/**
 * The root says in which form its data is. Versions of Riziro can meet the same root in any order: an older archive that
 * was unpacked again, a second installation. One that is too old for it ends before it touches anything.
 */
import { readFileSync } from "node:fs";
import { DATA_FORMAT } from "@riziro/shared/releases";
import { atomicWriteFileSync, errorCode } from "../files";
import type { ConfigLayout } from "./layout";

type Place = Pick<ConfigLayout, "dataFormatPath">;

export function assertReadableData(place: Place): void {
  if (formatOf(place) <= DATA_FORMAT) return;
  throw new Error("这里的数据已由更新版本的 Riziro 保存，当前版本读不了。请启动新版本；数据没有改动。");
}

/** From now on no older version opens it. */
export function markDataFormat(place: Place): void {
  if (formatOf(place) !== DATA_FORMAT) atomicWriteFileSync(place.dataFormatPath, `${DATA_FORMAT}\n`);
}

/** Zero for a root without a mark. */
function formatOf({ dataFormatPath }: Place): number {
  try {
    return Number.parseInt(readFileSync(dataFormatPath, "utf8")) || 0;
  } catch (error) {
    if (errorCode(error) === "ENOENT") return 0;
    throw error;
  }
}
