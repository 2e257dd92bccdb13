/*
 * Writes a message to an inbox file while the keychain answers, then opens the file again with it
 * locked, to show that the message is held back and not lost.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createSecretBox } from "@riziro/storage/secrets";
import { expect, test } from "vitest";
import { openInbox } from "./inbox";

test("a message that the keychain still guards waits for it", () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-inbox-"));
  let isUnlocked = true;
  const secrets = createSecretBox({
    secureStorage: {
      isAvailable: () => isUnlocked,
      isWaiting: () => !isUnlocked,
      encrypt: (text) => Buffer.from(text),
      decrypt: (bytes) => Buffer.from(bytes).toString(),
    },
    installationSecretPath: join(folder, "key"),
  });
  const path = join(folder, "inbox.json");
  openInbox(path, secrets).add({ id: "1", record: "你好" });

  isUnlocked = false;
  const inbox = openInbox(path, secrets);
  // It is left out of the answer only: the entry stays in waiting, so the same inbox shows it
  // below without being opened again.
  expect(inbox.list()).toEqual([]);
  isUnlocked = true;
  expect(inbox.list()).toMatchObject([{ id: "1", record: "你好" }]);
});
