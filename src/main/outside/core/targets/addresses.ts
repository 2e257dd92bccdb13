/** Adding a Core and changing how it is reached. Who answers at an address is asked before anything is stored. */
import type { SecureStorage } from "@riziro/desktop";
import { normalizeCoreBaseUrl, type CoreIdentity } from "@riziro/shared/core";
import { isPin } from "@riziro/shared/phone";
import type { CoreAddressInput, CoreEndpointInput, CoreEndpointTest } from "@riziro/shared/messages";
import { identifyCore } from "../connection";
import { checkedName, detailsOf, type KnownCorePorts, type KnownCores } from "./known-cores";
import {
  decryptCoreToken,
  encryptCoreToken,
  pinOfTarget,
  type StoredEndpoint,
  type StoredTarget,
} from "./stored-targets";

export interface NewCore extends CoreAddressInput {
  label?: string;
  /** Behind the address, which is this machine's own. */
  environmentId?: string;
  /** Who has answered there when the person tried it. */
  expectedCoreId?: string;
}

/** What a Core has granted for an invitation. */
export interface PairedCore {
  name: string;
  coreId: string;
  endpoints: readonly string[];
  /**
   * Must pass isPin in savePaired, and must equal the pin already stored for this Core if there is
   * one.
   */
  identityPin: string;
  bindingId: string;
  credential: string;
  /**
   * Left out, it clears an expiry stored by an earlier pairing.
   */
  expiresAt?: number;
  tunnel?: boolean;
}

interface AddressPorts {
  known: KnownCores;
  http: KnownCorePorts["http"];
  secureStorage: SecureStorage;
}

export type Addresses = ReturnType<typeof createAddresses>;

export function createAddresses({ known, http, secureStorage }: AddressPorts) {
  // Asks the Core at an address who it is, over the http that belongs to the pin, or to no pin. A
  // given coreId is the one expected there. Callers rely on a rejection to stop before they store
  // anything.
  const probe = (address: { baseUrl: string; token: string; identityPin?: string | undefined }, coreId?: string) =>
    identifyCore({ ...address, http: http(address.identityPin) }, coreId);

  // Looks through the endpoints of every target, not just one. `except` lets an edited endpoint
  // keep its own address.
  const isTaken = (baseUrl: string, except?: string) =>
    known
      .list()
      // A port that leads elsewhere has another number each time.
      .some(({ endpoints }) =>
        endpoints.some((each) => each.baseUrl === baseUrl && each.id !== except && !each.environmentId),
      );

  const findEndpoint = (target: StoredTarget, id: string, refusal = "找不到指定的 Core 地址"): StoredEndpoint => {
    const endpoint = target.endpoints.find((each) => each.id === id);
    if (!endpoint) throw new Error(refusal);
    return endpoint;
  };

  return {
    findEndpoint,

    // Expects no particular Core and stores nothing, so it also serves for an address not yet
    // added.
    test: async ({ baseUrl, token }: CoreAddressInput): Promise<{ coreId: string }> =>
      probe({ baseUrl: normalizeCoreBaseUrl(baseUrl), token: token.trim() }),

    /** Another address of a Core that is known already joins it. */
    async add({ label, environmentId, expectedCoreId, ...given }: NewCore): Promise<StoredTarget> {
      const name = checkedName(given.name);
      const baseUrl = normalizeCoreBaseUrl(given.baseUrl);
      const token = given.token.trim();
      if (!token) throw new Error("Core Token 不能为空");
      // The first probe goes without a pin, because which Core this is, and so which pin applies,
      // is known only from its answer.
      const identity = await probe({ baseUrl, token }, expectedCoreId);
      const { coreId } = identity;
      const before = known.list().find((each) => each.coreId === coreId);
      const identityPin = before && pinOfTarget(before);
      // A Core known by a pin has to answer once more over the pinned http. Otherwise a stranger
      // that merely states the same coreId could join the stored target.
      if (identityPin) await probe({ baseUrl, token, identityPin }, coreId);
      const encryptedToken = encryptCoreToken(secureStorage, token);
      const endpoint = {
        id: crypto.randomUUID(),
        baseUrl,
        encryptedToken,
        ...(identityPin && { identityPin }),
        ...(environmentId && { environmentId }),
      };
      // The probes took time and the list may have changed, so both the address and the target are
      // looked up again here rather than taken from `before`.
      known.change(({ targets }) => {
        // Two adds of the same address can both be waiting for their probe. The one that stores
        // second fails here.
        if (isTaken(baseUrl)) throw new Error("该地址已保存，请在现有连接中编辑，或为新内核使用不同地址");
        const target = targets.find((each) => each.coreId === coreId);
        // A known Core keeps its name and its selected endpoint; the name given this time is
        // checked but not used.
        if (target) {
          target.endpoints.push({ ...endpoint, label: label?.trim() || "备用地址" });
          Object.assign(target, detailsOf(identity));
          return;
        }
        const endpoints = [{ ...endpoint, label: label?.trim() || "默认地址" }];
        const id = crypto.randomUUID();
        targets.push({ id, name, coreId, selectedEndpointId: endpoint.id, endpoints, ...detailsOf(identity) });
      });
      return known.list().find((each) => each.coreId === coreId)!;
    },

    /**
     * An invitation names its Core, and anybody can write a name. So a Core that is known already has to show the key that
     * the invitation gives; where it cannot, the person says whether both are one.
     */
    async checkInvited(coreId: string, identityPin: string, isSame: (name: string) => Promise<boolean>): Promise<void> {
      const target = known.list().find((each) => each.coreId === coreId);
      const knownPin = target && pinOfTarget(target);
      // A Core that is new here, or known by this very pin, needs no further proof.
      if (!target || knownPin === identityPin) return;
      const refusal = new Error("Core 身份与已有配对不一致，请先移除旧连接");
      // A different pin on record settles it: neither the addresses nor the person are asked.
      if (knownPin) throw refusal;
      // Each https address is asked with the invitation's pin first. An answer proves it is the
      // same Core. If it answers only without the pin, the Core is there but lacks that key, which
      // refuses the invitation. If it answers neither way, nothing is learnt and the next address
      // is tried. With the first address down and the second answering to the pin, the check
      // passes without a question.
      for (const { baseUrl, encryptedToken } of target.endpoints) {
        if (!baseUrl.startsWith("https:")) continue;
        const token = decryptCoreToken(secureStorage, encryptedToken);
        // Every failure becomes false, so a rejected token counts the same as a host that is down.
        const answers = (pin?: string) =>
          probe({ baseUrl, token, identityPin: pin }, coreId).then(
            () => true,
            () => false,
          );
        if (await answers(identityPin)) return;
        if (await answers()) throw refusal;
      }
      // Reached only when no address could decide either way.
      if (!(await isSame(target.name))) throw refusal;
    },

    /** Also when none of its addresses answers just now: the invitation is used up. */
    async savePaired(paired: PairedCore): Promise<StoredTarget> {
      const { coreId, identityPin, bindingId, credential, expiresAt } = paired;
      const name = checkedName(paired.name);
      if (!isPin(identityPin) || !bindingId || !credential) throw new Error("Core 配对结果无效");
      // Normalized before the Set, so two spellings of one address become a single endpoint. The
      // order of the invitation is kept.
      const urls = [...new Set(paired.endpoints.map(normalizeCoreBaseUrl))];
      if (urls.length === 0) throw new Error("Core 邀请缺少连接地址");
      const encryptedToken = encryptCoreToken(secureStorage, credential);
      // Undefined when nobody answers. That only costs the details and the choice of the best
      // address; the pairing is still saved.
      const answering = await firstToAnswer(urls, (baseUrl) =>
        probe({ baseUrl, token: credential, identityPin }, coreId),
      );
      known.change(({ targets }) => {
        let target = targets.find((each) => each.coreId === coreId);
        // A target without a pin falls back to the new one, compares equal and so takes it over.
        // Only a different stored pin throws.
        if (target && (pinOfTarget(target) ?? identityPin) !== identityPin) {
          throw new Error("Core 身份与已有配对不一致，请先移除旧连接");
        }
        // Pushed before it is filled; the lines below work on the same object, so they complete
        // the entry in the list.
        if (!target) targets.push((target = newTarget(name, coreId)));
        delete target.expiresAt;
        if (expiresAt !== undefined) target.expiresAt = expiresAt;
        const { endpoints } = target;
        for (const baseUrl of urls) {
          // For an unknown address this is -1: `endpoints[-1]` is undefined, which gives a fresh
          // id, and the splice below appends. A known address is replaced in its place and keeps
          // its id, so a selection that points to it stays valid.
          const place = endpoints.findIndex((each) => each.baseUrl === baseUrl);
          const endpoint: StoredEndpoint = {
            id: endpoints[place]?.id ?? crypto.randomUUID(),
            label: paired.tunnel ? "隧道" : "局域网",
            baseUrl,
            encryptedToken,
            identityPin,
            bindingId,
            ...(paired.tunnel && { tunnel: true }),
          };
          endpoints.splice(place < 0 ? endpoints.length : place, 1, endpoint);
          // Say a, b and c are saved, nothing is selected yet and b answered: a is selected first,
          // b takes over, c changes nothing. With a tunnel each address takes over in turn, so the
          // last one stays selected.
          const isBest = baseUrl === answering?.url || paired.tunnel;
          if (isBest || !target.selectedEndpointId) target.selectedEndpointId = endpoint.id;
        }
        if (answering) Object.assign(target, detailsOf(answering.identity));
      });
      return known.list().find((each) => each.coreId === coreId)!;
    },

    /** `environmentId` for an address of this machine behind which that one lies. */
    async save(targetId: string, input: CoreEndpointInput, environmentId?: string): Promise<StoredEndpoint> {
      const target = known.find(targetId);
      const { endpointId } = input;
      const edited = endpointId ? findEndpoint(target, endpointId, "找不到要编辑的 Core 地址") : undefined;
      const baseUrl = normalizeCoreBaseUrl(input.baseUrl);
      const given = input.token?.trim();
      // An empty token field while editing means the stored token stays in use. A new endpoint has
      // none to fall back on and is refused below.
      const token = given || (edited && decryptCoreToken(secureStorage, edited.encryptedToken));
      if (!token) throw new Error("Core Token 不能为空");
      // An address of this machine that leads elsewhere is probed and stored without a pin. Others
      // take the endpoint's own pin, then that of the target.
      const identityPin = environmentId ? undefined : (edited?.identityPin ?? pinOfTarget(target));
      if (isTaken(baseUrl, edited?.id)) throw new Error("该 Core 地址已保存");
      // Editing only the label or token keeps the environment. Another baseUrl no longer belongs
      // to that forward, so the environment is dropped unless the caller names one.
      const leadsTo = environmentId ?? (edited?.baseUrl === baseUrl ? edited.environmentId : undefined);
      // Has to come before the probe, which hands the token to whoever listens at that port.
      known.assertLeads({ baseUrl, environmentId: leadsTo });
      const identity = await probe({ baseUrl, token, identityPin }, target.coreId);
      // The old encrypted token is reused when none was typed. saveEndpoint compares these strings
      // to see whether the connection must change, so encrypting again could look like a new
      // token.
      const endpoint: StoredEndpoint = {
        id: edited?.id ?? crypto.randomUUID(),
        label: input.label?.trim() || edited?.label || "备用地址",
        baseUrl,
        encryptedToken: given || !edited ? encryptCoreToken(secureStorage, token) : edited.encryptedToken,
        ...(identityPin && { identityPin, ...(edited?.bindingId && { bindingId: edited.bindingId }) }),
        ...(edited?.tunnel && { tunnel: true }),
        ...(leadsTo && { environmentId: leadsTo }),
      };
      known.changeTarget(targetId, (current) => {
        // Asked a second time because another save may have taken the address during the probe.
        if (isTaken(baseUrl, edited?.id)) throw new Error("该 Core 地址已保存");
        const place = current.endpoints.findIndex(({ id }) => id === endpoint.id);
        current.endpoints.splice(place < 0 ? current.endpoints.length : place, 1, endpoint);
        Object.assign(current, detailsOf(identity));
      });
      return endpoint;
    },

    async testEndpoint(targetId: string, endpointId: string): Promise<CoreEndpointTest> {
      const target = known.find(targetId);
      const way = known.wayThrough(findEndpoint(target, endpointId));
      const startedAt = performance.now();
      const { coreId, version, platform, osId } = await identifyCore(way, target.coreId);
      // At least 1, so an answer after 0.3 ms, which rounds to 0, is still reported as 1.
      const latencyMs = Math.max(1, Math.round(performance.now() - startedAt));
      return { latencyMs, coreId, version, ...(platform && { platform }), ...(osId && { osId }) };
    },

    removeEndpoint(targetId: string, endpointId: string): void {
      known.changeTarget(targetId, (target) => {
        findEndpoint(target, endpointId);
        const rest = target.endpoints.filter(({ id }) => id !== endpointId);
        if (rest.length === 0) throw new Error("这是唯一的地址。不再需要这个内核时，请移除整个连接");
        target.endpoints = rest;
        // The selection must name an endpoint that exists, so it moves to the first one left.
        if (target.selectedEndpointId === endpointId) target.selectedEndpointId = rest[0]!.id;
      });
    },
  };
}

/**
 * Has no endpoints yet: the caller must add and select one within the same change, as savePaired
 * does.
 */
const newTarget = (name: string, coreId: string): StoredTarget => ({
  id: crypto.randomUUID(),
  name,
  coreId,
  selectedEndpointId: "",
  endpoints: [],
});

/**
 * Asks one after the other, so earlier urls are preferred and later ones are not asked once one
 * has answered. The await inside the try is what lets a rejection lead on to the next url.
 */
async function firstToAnswer(urls: readonly string[], ask: (url: string) => Promise<CoreIdentity>) {
  for (const url of urls) {
    try {
      return { url, identity: await ask(url) };
    } catch (error) {
      console.warn("[Core] 配对地址暂时没有应答:", error);
    }
  }
  return undefined;
}
