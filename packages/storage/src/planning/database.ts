import type { DatabaseSync, SQLInputValue, StatementSync } from "node:sqlite";
import { openDatabase } from "../databases";
import { finishMending } from "./mend";
import { completeSchema } from "./schema";
import { settleWholeDays } from "./whole-days";

export type Values = Record<string, SQLInputValue>;

export interface PlanningDatabase {
  /** A column that is null is a field that the record lacks. */
  all<Row>(sql: string, values?: Values): Row[];
  get<Row>(sql: string, values?: Values): Row | undefined;
  /** The number of rows that were changed. */
  run(sql: string, values?: Values): number;
  /** All of it is written, or nothing. */
  transaction<Result>(work: () => Result): Result;
  close(): void;
}

export function openPlanningDatabase(path: string): PlanningDatabase {
  finishMending(path);
  const connection = connect(path);
  const statements = new Map<string, StatementSync>();
  // Each SQL text is prepared once and kept as long as the wrapper lives, so whatever varies
  // belongs in the values and not in the text.
  function prepared(sql: string): StatementSync {
    const statement = statements.get(sql) ?? connection.prepare(sql);
    statements.set(sql, statement);
    return statement;
  }

  const database: PlanningDatabase = {
    all: <Row>(sql: string, values: Values = {}) => prepared(sql).all(values).map(withoutNulls) as Row[],
    get<Row>(sql: string, values: Values = {}): Row | undefined {
      const row = prepared(sql).get(values);
      return row && (withoutNulls(row) as Row);
    },
    run: (sql: string, values: Values = {}): number => Number(prepared(sql).run(values).changes),
    // `work` has to be synchronous, since COMMIT follows as soon as it returns. It must not begin
    // another transaction, because SQLite refuses a BEGIN inside one.
    transaction<Result>(work: () => Result): Result {
      connection.exec("BEGIN IMMEDIATE");
      try {
        const result = work();
        connection.exec("COMMIT");
        return result;
      } catch (error) {
        // SQLite ends the transaction by itself on some errors; a ROLLBACK would then throw and
        // hide the first error.
        if (connection.isTransaction) connection.exec("ROLLBACK");
        throw error;
      }
    },
    close: () => connection.close(),
  };
  try {
    settleWholeDays(database);
  } catch (error) {
    // Held open, a damaged file could not be set aside on Windows.
    connection.close();
    throw error;
  }
  return database;
}

function connect(path: string): DatabaseSync {
  const connection = openDatabase(path);
  try {
    connection.exec(`PRAGMA busy_timeout = 300; PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON`);
    completeSchema(connection);
    return connection;
  } catch (error) {
    connection.close();
    throw error;
  }
}

const withoutNulls = (row: object) => Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null));
