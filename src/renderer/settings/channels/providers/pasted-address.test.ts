/*
 * Pins down which search texts count as an address: bare hosts with a path get https, local ones
 * http, full-width punctuation is converted, and plain names give undefined.
 */
import { expect, test } from "vitest";
import { addressIn } from "./pasted-address";

test.each([
  [" https://relay.example.com/v1 ", "https://relay.example.com/v1"],
  ["relay.example.com/v1", "https://relay.example.com/v1"],
  ["127.0.0.1:8000/v1", "http://127.0.0.1:8000/v1"],
  ["localhost:11434", "http://localhost:11434"],
  ["https：／／relay。example。com／v1", "https://relay.example.com/v1"],
  ["glm 4.5", undefined],
  ["node.js", undefined],
  ["通义/千问", undefined],
])("“%s” is the address %s", (typed, address) => {
  expect(addressIn(typed)).toBe(address);
});
