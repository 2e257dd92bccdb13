import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";

export type Picker = ReturnType<typeof createPicker>;

/**
 * Stands in for the person at the system's dialogs, which no page can reach. Start the application with its `environment`.
 * A dialog without a prepared answer is cancelled; any answer to a question is a yes.
 */
export function createPicker() {
  const folder = mkdtempSync(path.join(tmpdir(), "riziro-picker-"));
  const answer = path.join(folder, "answer");
  const program = `#!/bin/sh\n[ -s '${answer}' ] && head -n 1 '${answer}' && sed -i 1d '${answer}'\n`;
  writeFileSync(path.join(folder, "zenity"), program, { mode: 0o755 });
  return {
    environment: { PATH: folder + path.delimiter + process.env.PATH },
    answerNext: (...answers: string[]) => writeFileSync(answer, answers.map((each) => `${each}\n`).join("")),
    end: () => rmSync(folder, { recursive: true, force: true }),
  };
}
