/** How this desktop gains access to a Core whose owner has invited it. */
import { hostname } from "node:os";
import type { SecureStorage } from "@riziro/desktop";
import { isRecord, parseJson } from "@riziro/shared";
import { readInvitation, routeTo, type CoreInvitation } from "@riziro/shared/core";
import type { CoreTarget } from "@riziro/shared/core-target";
import type { KnownCorePorts } from "../targets/known-cores";
import type { PairedCore } from "../targets";

/**
 * What pairing needs from outside, in the order of use: storage is asked first, then the known
 * Cores, then the network, and saving comes last.
 */
interface PairingPorts {
  http: KnownCorePorts["http"];
  secureStorage: Pick<SecureStorage, "whyUnavailable">;
  /** Rejects when another Core is known under this name. */
  checkInvited(coreId: string, identityPin: string): Promise<void>;
  savePaired(core: PairedCore): Promise<CoreTarget>;
}

const ANSWER_MS = 5000;
/**
 * In bytes or characters as readText counts them; it bounds what a Core that is not yet paired can
 * make this desktop read.
 */
const LARGEST_ANSWER = 64 * 1024;
const MOST_NAME_CHARACTERS = 128;

/** Nothing is stored unless the Core has agreed; an invitation is good for one pairing. */
export async function pairCore(text: string, tunnelUrl: unknown, ports: PairingPorts): Promise<CoreTarget> {
  // Asked before anything is sent: a credential that could not be stored would use up the
  // invitation for nothing.
  const why = ports.secureStorage.whyUnavailable();
  if (why) throw new Error(`系统安全存储不可用，无法保存 Core 授权：${why}`);
  if (tunnelUrl !== undefined && typeof tunnelUrl !== "string") throw new Error("隧道地址无效");
  // A blank address counts as none.
  const tunnel = tunnelUrl?.trim() ? tunnelOrigin(tunnelUrl) : undefined;
  const given = readInvitation(text);
  // A tunnel replaces the endpoints of the invitation instead of joining them, so no other address
  // is tried, now or from what is saved.
  const invitation = tunnel ? { ...given, endpoints: [tunnel] } : given;
  const { coreId, endpoints, pin } = invitation;
  // Must come before the invitation is accepted, so that a clash of names does not cost the person
  // the token.
  await ports.checkInvited(coreId, pin.value);
  const granted = await acceptInvitation(invitation, ports.http);
  return ports.savePaired({ ...granted, coreId, endpoints, identityPin: pin.value, ...(tunnel && { tunnel: true }) });
}

/** The tunnel only leads there: the Core shows its own key through it. */
function tunnelOrigin(text: string): string {
  const url = URL.parse(text.trim());
  if (!url) throw new Error("请输入有效的 HTTPS 隧道地址");
  // The whole href is searched because a lone "?" or "#" at the end leaves search and hash empty
  // but still stands in href.
  const isBare = !url.username && !url.password && !/[?#]/.test(url.href) && url.pathname === "/";
  if (url.protocol !== "https:" || !isBare) throw new Error("隧道地址必须为 HTTPS，且不能包含路径、凭据或参数");
  return url.origin;
}

type Granted = Pick<PairedCore, "name" | "bindingId" | "credential" | "expiresAt">;

async function acceptInvitation(invitation: CoreInvitation, http: PairingPorts["http"]): Promise<Granted> {
  const { endpoints, pin, invitationToken } = invitation;
  const clientName = hostname().slice(0, MOST_NAME_CHARACTERS) || "Riziro Desktop";
  // Thrown as it is only when the invitation lists no endpoints; otherwise the last failure takes
  // its place.
  let failure: unknown = new Error("无法连接邀请中的 Core");
  // One after another, and the first valid answer ends the loop. A refusal or an unusable answer
  // moves on to the next endpoint just as a broken connection does.
  for (const endpoint of endpoints) {
    try {
      const { method, path } = routeTo("pair");
      const answer = await http(pin.value).send({
        url: new URL(path, endpoint).href,
        method,
        headers: { "content-type": "application/json" },
        body: JSON.stringify({ invitationToken, clientName }),
        answerTimeoutMs: ANSWER_MS,
      });
      const { text } = await answer.readText(LARGEST_ANSWER);
      if (answer.status < 200 || answer.status > 299) throw new Error("Core 邀请已失效或被使用，请重新生成");
      return readGranted(parseJson(text), invitation);
    } catch (error) {
      failure = error;
    }
  }
  throw failure;
}

function readGranted(answer: unknown, { coreId }: CoreInvitation): Granted {
  // An answer that is no record becomes an empty one, which then fails the comparison of ids
  // below.
  const { bindingId, credential, name, expiresAt, ...who } = isRecord(answer) ? answer : {};
  const isText = (value: unknown): value is string => typeof value === "string" && value !== "";
  if (who.coreId !== coreId || !isText(bindingId) || !isText(credential) || !isText(name)) {
    throw new Error("Core 配对结果与邀请不一致");
  }
  if (expiresAt === undefined) return { name, bindingId, credential };
  // Written as a negated range so that NaN fails too. Infinity can really arrive, since JSON such
  // as 1e999 parses to it.
  if (typeof expiresAt !== "number" || !(expiresAt > Date.now() && expiresAt < Infinity)) {
    throw new Error("Core 配对期限无效");
  }
  return { name, bindingId, credential, expiresAt };
}
