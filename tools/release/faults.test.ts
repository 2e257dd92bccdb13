/*
 * Runs faultsOf on a set of inputs that has no fault, with one or two fields changed in each row.
 * A row names a piece of the message it expects, or undefined where the release should pass.
 */
import { generateKeyPairSync } from "node:crypto";
import { expect, test } from "vitest";
import { faultsOf } from "./faults";

/**
 * A real key, since faultsOf derives the public key from it and reports a text from which that
 * fails.
 */
const privateKey = generateKeyPairSync("ed25519").privateKey.export({ type: "pkcs8", format: "pem" }).toString();
const wanted = { version: "1.2.0", notes: "新", addresses: "{}", privateKey: undefined };
const feed = (domestic: string) => JSON.stringify({ updateFeeds: { domestic } });

test.each<[string, Partial<Parameters<typeof faultsOf>[0]>, string | undefined]>([
  ["no addresses at all", {}, undefined],
  ["a feed and a key", { addresses: feed("https://updates.example.com/riziro"), privateKey }, undefined],
  ["no notes", { notes: undefined }, "更新说明"],
  ["a key that is none", { addresses: feed("https://a.example.com"), privateKey: "x" }, "不是 ed25519 私钥"],
  ["a key and no feed", { privateKey }, "收不到更新"],
  ["a feed without its protocol", { addresses: feed("updates.example.com") }, "不是完整的地址"],
  ["a feed without encryption", { addresses: feed("http://updates.example.com") }, "应以 https:// 开头"],
  ["a feed on the builder's machine", { addresses: feed("https://localhost:8443") }, "指向本机"],
  ["a relay for pages", { addresses: `{"relay":"https://relay.example.com"}` }, "应以 wss:// 开头"],
  ["a name that nobody reads", { addresses: `{"updateFeed":"https://a.example.com"}` }, "updateFeed"],
  ["a comma too many", { addresses: `{"website":"https://a.example.com",}` }, "无法使用"],
])("%s", (_, changed, fault) => {
  const faults = faultsOf({ ...wanted, ...changed });
  expect(faults.join()).toContain(fault ?? "");
  // Exactly one fault, so a row must not set off a second. The rows with a bad feed therefore give
  // no key, which keeps the check for missing update servers out of them.
  expect(faults).toHaveLength(fault ? 1 : 0);
});
