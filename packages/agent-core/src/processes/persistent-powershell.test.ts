import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createPersistentPowerShell } from "./persistent-powershell";

test.skipIf(process.platform === "win32")("one shell answers each script, and a lost one is replaced", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-shell-"));
  onTestFinished(() => {
    vi.useRealTimers();
    rmSync(folder, { recursive: true });
  });
  const standIn = join(folder, "powershell");
  writeFileSync(standIn, '#!/bin/sh\nwhile read -r line; do eval "$(echo "$line" | sed s/^Write-Output/echo/)"; done', {
    mode: 0o700,
  });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const send = createPersistentPowerShell(standIn);

  const [first, words, again] = await Promise.all([send("echo $$"), send("echo 一; echo 二"), send("echo $$")]);
  expect([words, again]).toEqual(["一\n二", first]);
  expect(await Promise.all([send("exit"), send("echo 三")])).toEqual(["", ""]);
  expect([first, ""]).not.toContain(await send("echo $$"));

  // `read` takes the next line, the one that would print the token, so only the time limit can
  // answer this script.
  const silent = send("read swallowed");
  vi.advanceTimersByTime(10_000);
  expect([await silent, await send("echo 四"), await send("exit")]).toEqual(["", "四", ""]);
});
