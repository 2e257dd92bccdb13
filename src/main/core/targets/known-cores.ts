/** The Cores that the person has added, and the addresses and keys by which they are reached. */
import type { SecureStorage } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import { identifyCore, type CoreAddress } from "../connection";
import {
  decryptCoreToken,
  encryptCoreToken,
  normalizeCoreBaseUrl,
  openStoredTargets,
  type StoredEndpoint,
  type StoredTarget,
  type StoredTargets,
} from "./stored-targets";

export interface KnownCorePorts {
  path: string;
  secureStorage: SecureStorage;
  /** With a pin, only the holder of that key is spoken with. */
  http(identityPin?: string): HttpClient;
}

export interface NewCore {
  name: string;
  baseUrl: string;
  token: string;
  label?: string;
  /** Who has answered there when the person tried it. */
  expectedCoreId?: string;
}

export function createKnownCores({ path, secureStorage, http }: KnownCorePorts) {
  const document = openStoredTargets(path);
  /** This process alone writes it. */
  let stored: StoredTargets | undefined;

  /** Whoever cannot read the list still works with this desktop; it is not replaced then. */
  function read(): StoredTargets {
    try {
      stored ??= document.read().value;
    } catch (error) {
      console.error("[Core] 内核连接无法读取:", error);
      stored = { preferredId: "local", targets: [] };
    }
    return stored;
  }

  /** Nothing changes when the edit throws, or the disk refuses. */
  function change(edit: (list: StoredTargets) => void): void {
    const list = structuredClone(read());
    edit(list);
    document.write(list);
    stored = list;
  }

  function find(id: string): StoredTarget {
    const target = read().targets.find((each) => each.id === id);
    if (!target) throw new Error("找不到这个内核连接，请刷新后再试");
    return target;
  }

  return {
    list: (): readonly StoredTarget[] => read().targets,
    find,
    selectedEndpoint,
    addressOf(target: StoredTarget): CoreAddress {
      const { baseUrl, identityPin, encryptedToken } = selectedEndpoint(target);
      return { baseUrl, identityPin, token: decryptCoreToken(secureStorage, encryptedToken) };
    },

    /** The target with which the next start begins. When that cannot be stored, the choice counts all the same. */
    prefer(id: string): void {
      try {
        if (read().preferredId !== id) change((list) => void (list.preferredId = id));
      } catch (error) {
        console.error("[Core] 首选内核没能保存:", error);
      }
    },

    test: async ({ baseUrl, token }: NewCore): Promise<{ coreId: string }> =>
      identifyCore(http(), { baseUrl: normalizeCoreBaseUrl(baseUrl), token: token.trim() }),

    /** Another address of a Core that is known already joins it. */
    async add({ name, label, expectedCoreId, ...given }: NewCore): Promise<StoredTarget> {
      const baseUrl = normalizeCoreBaseUrl(given.baseUrl);
      const token = given.token.trim();
      if (!name.trim()) throw new Error("请输入内核名称");
      if (!token) throw new Error("Core Token 不能为空");
      const identity = await identifyCore(http(), { baseUrl, token }, expectedCoreId);
      const { coreId, version, capabilities, platform, osId } = identity;
      const details = { version, capabilities, ...(platform && { platform }), ...(osId && { osId }) };
      const encryptedToken = encryptCoreToken(secureStorage, token);
      const endpoint = { id: crypto.randomUUID(), baseUrl, encryptedToken };
      change(({ targets }) => {
        if (targets.some(({ endpoints }) => endpoints.some((each) => each.baseUrl === baseUrl))) {
          throw new Error("该地址已保存，请在现有连接中编辑，或为新内核使用不同地址");
        }
        const known = targets.find((each) => each.coreId === coreId);
        if (known) {
          known.endpoints.push({ ...endpoint, label: label || "备用地址" });
          Object.assign(known, details);
          return;
        }
        const endpoints = [{ ...endpoint, label: label || "默认地址" }];
        const id = crypto.randomUUID();
        targets.push({ id, name: name.trim(), coreId, selectedEndpointId: endpoint.id, endpoints, ...details });
      });
      return read().targets.find((each) => each.coreId === coreId)!;
    },

    remove(id: string): void {
      find(id);
      change((list) => {
        list.targets = list.targets.filter((each) => each.id !== id);
        if (list.preferredId === id) list.preferredId = "local";
      });
    },
  };
}

const selectedEndpoint = ({ endpoints, selectedEndpointId }: StoredTarget): StoredEndpoint =>
  endpoints.find(({ id }) => id === selectedEndpointId)!;
