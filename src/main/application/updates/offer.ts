/** What an update server offers. Only who has the makers' private key can write it; nothing else of it is believed. */
import { createPublicKey, verify } from "node:crypto";
import { followRedirects, type HttpClient } from "@riziro/desktop/network";
import { parseJson } from "@riziro/shared";
import { feedFileFor, feedSchema, offeredReleaseSchema, type OfferedRelease } from "@riziro/shared/release-feed";
import { leadsSafelyFrom, type UpdateSource } from "./sources";

const MOST_BYTES = 1024 * 1024;

interface OfferQuestion {
  http: Pick<HttpClient, "send">;
  source: UpdateSource;
  platform: string;
  publicKey: string;
  signal: AbortSignal;
}

export async function fetchOffer(question: OfferQuestion): Promise<OfferedRelease> {
  const { http, source, platform, publicKey, signal } = question;
  // Resolved against the source, so a source URL without a slash at its end loses its last
  // segment.
  const url = new URL(feedFileFor(platform), source.url).href;
  const answer = await followRedirects(http, { url, signal }, leadsSafelyFrom(url));
  if (answer.status !== 200) throw new Error(`HTTP ${answer.status}`);
  const { text, isComplete } = await answer.readText(MOST_BYTES);
  // A text that was cut off is not even parsed; it is refused like one of the wrong shape.
  const feed = isComplete ? feedSchema.safeParse(parseJson(text)) : undefined;
  if (!feed?.success) throw new Error("更新信息的格式不正确");
  // The signature covers the offer as the very string that was sent. It is therefore checked
  // before that string is parsed, and never against JSON written anew, which could differ in its
  // bytes.
  if (!isSigned(feed.data, publicKey)) throw new Error("更新信息的签名无效，已拒绝");
  const offer = offeredReleaseSchema.parse(parseJson(feed.data.offer));
  // An offer for another platform carries a valid signature too, so the platform inside the signed
  // text has to be compared.
  if (offer.release.platform !== platform) throw new Error("更新信息属于其他系统，已拒绝");
  return offer;
}

function isSigned({ offer, signature }: { offer: string; signature: string }, publicKey: string): boolean {
  // A malformed key makes createPublicKey throw; that counts as an invalid signature, so the
  // caller has one refusal for both.
  try {
    const key = createPublicKey({ key: Buffer.from(publicKey, "base64"), format: "der", type: "spki" });
    return verify(null, Buffer.from(offer), key, Buffer.from(signature, "base64"));
  } catch {
    return false;
  }
}
