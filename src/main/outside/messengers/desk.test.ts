/*
 * Saves files through a desk on another Core whose `ask` throws when the data of one request
 * passes 100 MiB.
 */
import type { SessionFileDrop } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { deskOf } from "./desk";

test("files from a chat reach another machine however much they are together: one request has room for 100 MiB", async () => {
  async function ask(_: string, { files }: SessionFileDrop) {
    const size = files.reduce((sum, { data }) => sum + data.length, 0);
    if (size > 100 * 2 ** 20) throw new Error("Core 请求失败 (413)");
    return files.map(({ filename }) => ({ filename, targetPath: `/there/${filename}` }));
  }
  const desk = deskOf({ findCore: () => ({ ask }) } as never, "studio:1");
  // Four times 20 MiB is 80 MiB raw but about 107 MiB as base64, too much for one request; a file
  // alone is about 27 MiB.
  const data = new Uint8Array(20 * 2 ** 20);
  const files = ["一", "二", "三", "四"].map((filename) => ({ filename, data }));
  const saved = await desk.saveFiles("s", files);
  expect(saved.map(({ targetPath }) => targetPath)).toEqual(["/there/一", "/there/二", "/there/三", "/there/四"]);
});
