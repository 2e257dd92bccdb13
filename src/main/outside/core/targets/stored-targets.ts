/** The Cores that the person has added, in one file. Their keys are kept by the system's keychain alone. */
import type { SecureStorage } from "@riziro/desktop";
import { createJsonDocument } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { isPin } from "@riziro/shared/phone";

export interface StoredEndpoint {
  id: string;
  label: string;
  baseUrl: string;
  encryptedToken: string;
  /** Whoever answers there must show this key. */
  identityPin?: string;
  /** The Core's name for what an invitation has granted. */
  bindingId?: string;
  /** The address leads to the Core from anywhere, and no other one stands in for it. */
  tunnel?: true;
  /** The address is a port of this machine that leads to the host of this environment. It is gone at the next start. */
  environmentId?: string;
}

/** How such a port is called until the person names it. */
const SSH_LABEL = "ssh:";
export const labelOfForward = (environmentId: string) => `${SSH_LABEL}${environmentId}`;

export interface StoredTarget {
  id: string;
  name: string;
  coreId: string;
  selectedEndpointId: string;
  endpoints: StoredEndpoint[];
  /** As `RemoteCoreTarget` has it. */
  lendsDesktop?: boolean;
  /** When the pairing ends, in milliseconds since the Unix epoch. */
  expiresAt?: number;
  version?: string;
  capabilities?: readonly string[];
  platform?: string;
  osId?: string;
}

export interface StoredTargets {
  /** The target of the next start. */
  preferredId: string;
  targets: StoredTarget[];
  /** The person wants a Core on this machine to go on when the desktop is closed. */
  keepsCoreHere?: boolean;
}

export const openStoredTargets = (path: string) =>
  createJsonDocument<StoredTargets>({
    path,
    parse: readStoredTargets,
    initial: () => ({ preferredId: "local", targets: [] }),
    refusesDamaged: true,
  });

export const selectedEndpoint = ({ endpoints, selectedEndpointId }: StoredTarget): StoredEndpoint =>
  endpoints.find(({ id }) => id === selectedEndpointId)!;

/** All addresses of a Core that have one show the same key. */
export const pinOfTarget = ({ endpoints }: Pick<StoredTarget, "endpoints">): string | undefined =>
  endpoints.find(({ identityPin }) => identityPin)?.identityPin;

export function readStoredTargets(stored: unknown): StoredTargets {
  if (!isRecord(stored)) throw new Error("远程内核配置格式错误");
  if (!Array.isArray(stored.targets)) throw new Error("远程内核配置缺少设备列表");
  const preferredId = String(stored.preferredId ?? stored.currentId ?? "local");
  const list: StoredTargets = { preferredId, targets: [], keepsCoreHere: stored.keepsCoreHere === true };
  for (const each of stored.targets as unknown[]) {
    const target = readTarget(each);
    const same = list.targets.find(({ coreId }) => coreId === target.coreId);
    if (same) merge(list, same, target);
    else list.targets.push(target);
  }
  if (list.preferredId !== "local" && !list.targets.some(({ id }) => id === list.preferredId)) {
    throw new Error("远程内核配置缺少上次选择的内核");
  }
  return list;
}

function readTarget(stored: unknown): StoredTarget {
  const isNamed = isRecord(stored) && typeof stored.id === "string" && typeof stored.name === "string";
  if (!isNamed || !stored.id || stored.id === "local") throw new Error("远程内核配置包含无效设备");
  const { baseUrl, encryptedToken, ...target } = stored;
  if (typeof target.coreId !== "string" || !target.coreId) throw new Error("已保存的远程内核缺少身份");
  // Once a Core had one address, which stood on the target itself.
  const endpoints = target.endpoints ?? [{ id: target.id, label: "默认地址", baseUrl, encryptedToken }];
  if (!Array.isArray(endpoints) || endpoints.length === 0 || !endpoints.every(isEndpoint)) {
    throw new Error("远程内核配置包含无效地址");
  }
  // Once only its label told a forwarded port.
  for (const endpoint of endpoints) {
    const isForwarded = endpoint.label?.startsWith(SSH_LABEL) && endpoint.baseUrl.startsWith("http:");
    if (isForwarded) endpoint.environmentId ??= endpoint.label.slice(SSH_LABEL.length);
  }
  const pins = new Set(endpoints.flatMap(({ identityPin }) => identityPin ?? []));
  if (![...pins].every(isPin)) throw new Error("Core 配对身份指纹无效");
  if (pins.size > 1) throw new Error("同一 Core 包含不一致的配对身份");
  const selectedEndpointId = target.selectedEndpointId ?? target.id;
  if (!endpoints.some(({ id }) => id === selectedEndpointId)) throw new Error("远程内核配置缺少首选地址");
  return { ...target, endpoints, selectedEndpointId } as StoredTarget;
}

const isEndpoint = (value: unknown): value is StoredEndpoint =>
  isRecord(value) && [value.id, value.baseUrl, value.encryptedToken].every((each) => typeof each === "string" && each);

/** One Core is one target, however often it was stored. */
function merge(list: StoredTargets, first: StoredTarget, later: StoredTarget): void {
  const [known, other] = [pinOfTarget(first), pinOfTarget(later)];
  if (known && other && known !== other) throw new Error("Core 配对身份与已有目标不一致");
  for (const endpoint of later.endpoints) {
    if (!first.endpoints.some(({ baseUrl }) => baseUrl === endpoint.baseUrl)) first.endpoints.push(endpoint);
  }
  if (list.preferredId !== later.id) return;
  const { baseUrl } = selectedEndpoint(later);
  first.selectedEndpointId = first.endpoints.find((each) => each.baseUrl === baseUrl)!.id;
  list.preferredId = first.id;
}

export function encryptCoreToken(storage: SecureStorage, token: string): string {
  const why = storage.whyUnavailable();
  if (why) throw new Error(`系统安全存储不可用，不能安全保存 Core Token：${why}`);
  return Buffer.from(storage.encrypt(token)).toString("base64");
}

export function decryptCoreToken(storage: SecureStorage, encrypted: string): string {
  const why = storage.whyUnavailable();
  if (why) throw new Error(`系统安全存储不可用，无法读取 Core Token：${why}`);
  return storage.decrypt(Buffer.from(encrypted, "base64"));
}
