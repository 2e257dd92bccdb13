import type { DatabaseSync } from "node:sqlite";

/** Node.js warns people that this module of it is young, and they cannot do anything about that. */
export function openDatabase(path: string): DatabaseSync {
  const { emitWarning } = process;
  process.emitWarning = () => {};
  try {
    const { DatabaseSync } = process.getBuiltinModule("node:sqlite");
    return new DatabaseSync(path);
  } finally {
    process.emitWarning = emitWarning;
  }
}
