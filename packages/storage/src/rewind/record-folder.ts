/** A folder of JSON records, one file each, that all belong to one session. */
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile, errorCode, setAside, tellDamage } from "../files";
import { namesIn } from "../files/disk-names";
import { checkedHash, checkedId, RewindStoreError } from "./records";

/**
 * The least a record needs here: own compares its session, and write checks its refs.
 */
interface SessionRecord {
  sessionId: string;
  refs: string[];
}

export function createRecordFolder<Stored extends SessionRecord>(folder: string, sessionId: string, mismatch: string) {
  const pathOf = (id: string) => join(folder, `${checkedId(id)}.json`);

  // Runs on reading as well as writing, so a record of another session is neither returned nor
  // stored.
  function own(record: Stored): Stored {
    if (record.sessionId !== sessionId) throw new RewindStoreError("SESSION_MISMATCH", mismatch);
    return record;
  }

  /** One damaged record must not bar the way to the others. */
  async function read(id: string): Promise<Stored | undefined> {
    const path = pathOf(id);
    try {
      return own(JSON.parse(await readFile(path, "utf8")) as Stored);
    } catch (error) {
      // Only broken JSON is set aside and reported, and a missing file is simply undefined.
      // Everything else is thrown on, also a session mismatch, which therefore ends a whole list.
      if (error instanceof SyntaxError) tellDamage({ path: setAside(path), loss: "无法读取，少了一次可以回退的改动" });
      else if (errorCode(error) !== "ENOENT") throw error;
      return undefined;
    }
  }

  return {
    read,
    async write(id: string, record: Stored): Promise<void> {
      // Both checks come before the write, so a refused record leaves the disk as it was.
      own(record).refs.forEach(checkedHash);
      await atomicWriteFile(pathOf(id), JSON.stringify(record));
    },
    async list(idPrefix = ""): Promise<Stored[]> {
      const records: Stored[] = [];
      for (const name of await namesIn(folder)) {
        // Only names with the single ending .json count: "a.json" is read, "a.json.tmp" is not.
        const isWanted = name.startsWith(idPrefix) && /^[\w-]+\.json$/.test(name);
        const record = isWanted && (await read(name.slice(0, -".json".length)));
        if (record) records.push(record);
      }
      return records;
    },
    // Removing a record that is already gone is no error.
    remove: (id: string) => rm(pathOf(id), { force: true }),
  };
}
