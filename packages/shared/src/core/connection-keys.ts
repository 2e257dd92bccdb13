/** The keys of the record by which a device describes how to reach it. */
export const PROFILE_KEYS = ["schemaVersion", "deviceId", "deviceName", "updatedAt", "endpoints"] as const;
/** The same record as it stands in a pairing code. */
export const QR_KEYS = [...PROFILE_KEYS, "kind", "issuedAt", "expiresAt", "pairingCode"] as const;

export const readProfileKeys = (value: unknown) => readOnlyKeys(value, PROFILE_KEYS);
export const readPairingKeys = (value: unknown) => readOnlyKeys(value, QR_KEYS);

/** The values are still unchecked; a key that nobody knows refuses the whole record. */
function readOnlyKeys<Key extends string>(value: unknown, keys: readonly Key[]): Partial<Record<Key, unknown>> {
  if (!isPlainRecord(value)) throw new Error("连接资料必须是普通对象");
  const known: readonly PropertyKey[] = keys;
  if (Reflect.ownKeys(value).some((key) => !known.includes(key))) throw new Error("连接资料包含未知字段");
  return value as Partial<Record<Key, unknown>>;
}

function isPlainRecord(value: unknown): value is object {
  if (typeof value !== "object" || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}
