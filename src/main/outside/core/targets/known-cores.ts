/** The Cores that the person has added, and the addresses and keys by which they are reached. */
import type { SecureStorage } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import { messageOf } from "@riziro/shared";
import type { CoreIdentity } from "@riziro/shared/core";
import { tellDamage } from "@riziro/storage/files";
import type { CoreWay } from "../connection";
import type { Forwards } from "./forwards";
import {
  decryptCoreToken,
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

/** Of a Core that only a port of an ended program leads to. */
export const GONE = "它是通过 SSH 连接的，请在“设置 → 环境”里重新打开";

const NOTHING: StoredTargets = { preferredId: "local", targets: [] };

export type KnownCores = ReturnType<typeof createKnownCores>;

export function createKnownCores({ path, secureStorage, http }: KnownCorePorts, { leads }: Pick<Forwards, "leads">) {
  const document = openStoredTargets(path);
  /** This process alone writes it. */
  let stored: StoredTargets | undefined;

  const read = (): StoredTargets => (stored ??= document.read().value);

  /** Whoever cannot read the list is told, and still works with this desktop. Nothing is written then. */
  function readable(): StoredTargets {
    try {
      return read();
    } catch (error) {
      const { cause = error } = error as Error;
      const why = cause instanceof SyntaxError ? "" : `（${messageOf(cause)}）`;
      tellDamage({ path, loss: `无法读取${why}，已保存的内核连接暂时看不到` });
      return NOTHING;
    }
  }

  /** Nothing changes when the edit throws, or the disk refuses. */
  function change(edit: (list: StoredTargets) => void): void {
    const list = structuredClone(read());
    edit(list);
    document.write(list);
    stored = list;
  }

  /** For the next start. When it cannot be stored, the choice counts all the same. */
  function choose(choice: Partial<Pick<StoredTargets, "preferredId" | "keepsCoreHere">>): void {
    const isKnown = Object.entries(choice).every(([key, value]) => readable()[key as keyof typeof choice] === value);
    try {
      if (!isKnown) change((list) => Object.assign(list, choice));
    } catch (error) {
      console.error("[Core] 下次启动的内核没能保存:", error);
    }
  }

  const findIn = ({ targets }: StoredTargets, id: string): StoredTarget => {
    const target = targets.find((each) => each.id === id);
    if (!target) throw new Error("找不到这个内核连接，请刷新后再试");
    return target;
  };
  const changeTarget = (id: string, edit: (target: StoredTarget) => void) => change((list) => edit(findIn(list, id)));

  /** Whoever has taken over a port that is gone would be shown the key. */
  function assertLeads(endpoint: Parameters<typeof leads>[0]): void {
    if (!leads(endpoint)) throw new Error(GONE);
  }

  return {
    list: (): readonly StoredTarget[] => readable().targets,
    find: (id: string) => findIn(readable(), id),
    change,
    changeTarget,

    leads,
    assertLeads,
    wayThrough(endpoint: StoredEndpoint): CoreWay {
      const { baseUrl, identityPin, encryptedToken, bindingId } = endpoint;
      assertLeads(endpoint);
      const token = decryptCoreToken(secureStorage, encryptedToken);
      return { http: http(identityPin), baseUrl, token, isPaired: bindingId !== undefined };
    },

    /** The target with which the next start begins. */
    preferredId: () => readable().preferredId,
    prefer: (preferredId: string) => choose({ preferredId }),
    keepsLocalCore: () => readable().keepsCoreHere === true,
    keepLocalCore: (keepsCoreHere: boolean) => choose({ keepsCoreHere }),

    /** The Core has answered there, and that is where it is asked first from now on. */
    noteReached(id: string, endpoint: StoredEndpoint, identity: CoreIdentity): void {
      try {
        changeTarget(id, (target) => {
          if (!target.endpoints.some((each) => each.id === endpoint.id)) target.endpoints.push(endpoint);
          target.selectedEndpointId = endpoint.id;
          Object.assign(target, detailsOf(identity));
        });
      } catch (error) {
        console.error("[Core] 内核地址没能保存:", error);
      }
    },

    remove(id: string): void {
      change((list) => {
        findIn(list, id);
        list.targets = list.targets.filter((each) => each.id !== id);
        if (list.preferredId === id) list.preferredId = "local";
      });
    },
  };
}

export function checkedName(name: string): string {
  if (!name.trim()) throw new Error("请输入内核名称");
  return name.trim();
}

/** What is told of a Core that is not connected. */
export const detailsOf = ({ version, capabilities, platform, osId }: CoreIdentity) => ({
  version,
  capabilities,
  ...(platform && { platform }),
  ...(osId && { osId }),
});
