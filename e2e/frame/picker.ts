import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";

/**
 * Stands in for the person at the system's dialog for files and folders, which no page can reach. Start the application
 * with its `environment`. A dialog without a prepared answer is cancelled.
 */
export function createPicker() {
  const folder = mkdtempSync(path.join(tmpdir(), "riziro-picker-"));
  const answer = path.join(folder, "answer");
  writeFileSync(path.join(folder, "zenity"), `#!/bin/sh\ncat '${answer}' 2>/dev/null && rm '${answer}'\n`, {
    mode: 0o755,
  });
  return {
    environment: { PATH: folder + path.delimiter + process.env.PATH },
    answerNext: (chosen: string) => writeFileSync(answer, `${chosen}\n`),
    end: () => rmSync(folder, { recursive: true, force: true }),
  };
}
