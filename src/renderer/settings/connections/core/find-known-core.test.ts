/*
 * Pins the four outcomes of findKnownCore against one saved Core: the address new or saved,
 * combined with a Core id that is known or new.
 */
import type { CoreTarget } from "@riziro/shared";
import { expect, test } from "vitest";
import { findKnownCore } from "./find-known-core";

/**
 * Only part of a target, hence the cast. The compiler will not tell when findKnownCore starts to
 * read a field that is absent here.
 */
const studio = {
  id: "1",
  name: "工作室",
  kind: "remote",
  coreId: "studio",
  endpoints: [{ id: "e", label: "默认地址", baseUrl: "https://studio.example" }],
} as unknown as CoreTarget;

// A string as the last item is part of the expected error message; anything else is the expected
// result, compared by identity.
test.each([
  ["an address of nobody", "https://new.example", "new", undefined],
  ["another way to a saved Core", "https://new.example", "studio", studio],
  ["a saved address", "https://studio.example", "studio", "这个地址已保存"],
  ["a saved address where another one answers", "https://studio.example", "new", "指向不同的 Core"],
])("%s", (_, baseUrl, coreId, expected) => {
  const find = () => findKnownCore([studio], { baseUrl, coreId });
  if (typeof expected === "string") expect(find).toThrow(expected);
  else expect(find()).toBe(expected);
});
