/*
 * Runs a real shell through the terminals and checks that its last output arrives before its exit,
 * though the output was paused and the shell's end stayed unnoticed.
 */
import type { TerminalRuntimeEvent } from "@riziro/shared/terminal-runtime";
import { expect, onTestFinished, test, vi } from "vitest";
import { MOST_ON_THE_WAY } from "./output";
import { createTerminals } from "./terminals";

test.runIf(process.platform !== "win32")("what a shell says last is shown, also when it ends unnoticed", async () => {
  vi.stubEnv("SHELL", "/bin/sh");
  onTestFinished(() => void vi.unstubAllEnvs());
  const events: TerminalRuntimeEvent[] = [];
  const shown = () => events.map((each) => (each.type === "terminal.output" ? each.event.data : "")).join("");
  const terminals = createTerminals((event) => void events.push(event));
  onTestFinished(terminals.endAll);
  terminals.handleRequest({ type: "terminal.create", input: { terminalId: "t", cols: 80, rows: 24 } });
  const last = "yes 汉字 | head -n 250; echo the $((1 + 1))nd; exit 3";
  // Nobody reports batches as taken, so this many characters pause the output before the last
  // commands write. The sum in `last` matters too: the echo of the typed line does not contain
  // "the 2nd", the command's result does.
  const data = `head -c ${MOST_ON_THE_WAY} /dev/zero | tr '\\0' x; sleep 0.5; ${last}\r`;
  terminals.handleRequest({ type: "terminal.input", input: { terminalId: "t", data } });
  await vi.waitFor(() => expect(shown().length).toBeGreaterThan(MOST_ON_THE_WAY));

  // A busy machine looks too late whether the shell still runs.
  const kill = vi.spyOn(process, "kill").mockReturnValue(true);
  // While `kill` answers true, the shell seems to run and the polling never resumes it.
  await vi.waitFor(
    () => expect(events.at(-1)).toMatchObject({ type: "terminal.exit", event: { exitCode: 3 } }),
    10_000,
  );
  kill.mockRestore();
  expect(shown().match(/汉字\r$/gm)).toHaveLength(250);
  expect(shown()).toContain("the 2nd\r\n");
});
