export * from "./ledger";
export { createRunLedgerStore, type RunLedgerStore } from "./run-ledger-store";
