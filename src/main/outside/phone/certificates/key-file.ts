import { chmodSync, existsSync, lstatSync, mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { atomicWriteFileSync } from "@riziro/storage/files";

interface KeyFileParts {
  directory: string;
  name: string;
  refusals: { lost: string; open: string };
}

/** Holds sealed keys that others rely on. Where there has been one, its absence is a fault and no fresh start. */
export function createKeyFile({ directory, name, refusals }: KeyFileParts) {
  const path = join(directory, name);
  const mark = join(directory, "initialized");
  return {
    exists: () => existsSync(path),
    /** Undefined when there has never been one. */
    read(): string | undefined {
      if (!existsSync(path)) {
        if (existsSync(mark)) throw new Error(refusals.lost);
        return undefined;
      }
      // A key that others could read, or that a link leads away to, is nobody's proof.
      const found = lstatSync(path);
      const isOpen = process.platform !== "win32" && (found.mode & 0o077) !== 0;
      if (!found.isFile() || isOpen) throw new Error(refusals.open);
      return readFileSync(path, "utf8");
    },
    write(content: object): void {
      mkdirSync(directory, { recursive: true, mode: 0o700 });
      if (process.platform !== "win32") chmodSync(directory, 0o700);
      atomicWriteFileSync(mark, "1", 0o600);
      atomicWriteFileSync(path, JSON.stringify(content), 0o600);
    },
  };
}
