/** A file at one moment. Its content is the object that its SHA-256 names. */
export type FileVersion =
  { kind: "absent" } | { kind: "file"; contentRef: string; sha256: string; size: number; mode?: number };

export interface RewindRecoveryManifest<Metadata = unknown> {
  recoveryId: string;
  sessionId: string;
  /** While "applying" or "recovery-required" it is kept however old it is. */
  status: "ready" | "applying" | "committed" | "recovery-required";
  createdAt: number;
  /** The objects that it keeps alive. */
  refs: string[];
  metadata: Metadata;
}

export interface RewindOperationJournal {
  operationId: string;
  sessionId: string;
  /** Until "committed" it keeps its objects alive. */
  status: "started" | "committed" | "recovery-required";
  phase: string;
  createdAt: number;
  updatedAt: number;
  refs: string[];
}

export class RewindStoreError extends Error {
  constructor(
    readonly code: "INVALID_ID" | "INVALID_HASH" | "OBJECT_HASH_MISMATCH" | "OBJECT_MISSING" | "SESSION_MISMATCH",
    message: string,
  ) {
    super(message);
    this.name = "RewindStoreError";
  }
}

export const isHash = (text: string): boolean => /^[a-f0-9]{64}$/.test(text);

export function checkedHash(hash: string): string {
  if (!isHash(hash)) throw new RewindStoreError("INVALID_HASH", "无效内容 hash");
  return hash;
}

export function checkedId(id: string): string {
  if (!/^[\w-]{1,160}$/.test(id)) throw new RewindStoreError("INVALID_ID", "无效恢复记录标识");
  return id;
}
