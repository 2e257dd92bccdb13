/*
 * Runs the preparation three times on one temporary profile, each time over a different earlier
 * state: no files, a remembered crash, and a misplaced window position. Each step reads back what
 * the one before has written.
 */
import { mkdtemp, mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, test } from "vitest";
import { preparePreferences } from "./profile-preferences";

test("our preferences join what the browser remembers", async () => {
  const profile = await mkdtemp(path.join(tmpdir(), "riziro-profile-"));
  const file = path.join(profile, "Default/Preferences");
  const read = async () => JSON.parse(await readFile(file, "utf8")) as unknown;
  try {
    await preparePreferences(profile);
    expect(await read()).toMatchObject({ download: { prompt_for_download: true } });

    const state = path.join(profile, "Local State");
    expect(JSON.parse(await readFile(state, "utf8"))).toMatchObject({ dns_over_https: { mode: "secure" } });

    await mkdir(path.dirname(file), { recursive: true });
    // The merge goes down into `profile`: "Crashed" gives way to "Normal", while `name` beside it
    // and `zoom` stay.
    await writeFile(file, JSON.stringify({ profile: { exit_type: "Crashed", name: "甲" }, zoom: 2 }));
    await preparePreferences(profile);
    expect(await read()).toMatchObject({ profile: { exit_type: "Normal", name: "甲" }, zoom: 2 });

    const place = { left: 100, top: 67, right: 1500, bottom: 960 };
    // "app" and "localhost_/" join to "app.localhost_/", whose `left` goes from 1 to 100. The old
    // entry's own `left` is a number and no place, so it yields no key.
    const written = { "app.localhost_/": { left: 1 }, app: { "localhost_/": place } };
    await writeFile(file, JSON.stringify({ browser: { app_window_placement: written } }));
    await preparePreferences(profile);
    expect(await read()).toMatchObject({ browser: { app_window_placement: { "app.localhost_/": place } } });
  } finally {
    await rm(profile, { recursive: true });
  }
});
