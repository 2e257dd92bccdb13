/*
 * Gives raw values straight to readStoredTargets, with no disk between, and checks what doubled
 * and older lists become and which message refuses a broken one. The builders make records that
 * pass, so a refused case need only spoil one thing.
 */
import { expect, test } from "vitest";
import { readStoredTargets } from "./stored-targets";

const pin = (character: string) => `sha256/${character.repeat(43)}=`;
const endpoint = (id: string, more: object = {}) => ({
  id,
  label: "默认地址",
  baseUrl: `https://${id}.example`,
  encryptedToken: "t",
  ...more,
});
/**
 * Needs at least one endpoint, since the first becomes the selected one; the case without
 * addresses therefore empties the list afterwards.
 */
const target = (id: string, coreId: string, ...endpoints: object[]) => ({
  id,
  name: id,
  coreId,
  endpoints,
  selectedEndpointId: (endpoints[0] as { id: string }).id,
});

test("one Core that was stored twice is one target with all its addresses", () => {
  const list = readStoredTargets({
    currentId: "b",
    targets: [target("a", "studio", endpoint("1")), target("b", "studio", endpoint("2"), endpoint("1"))],
  });
  // Target b was preferred and had address 2 selected, so both choices move to a. Address 1 is not
  // added again, because its baseUrl is already there.
  expect(list.targets).toMatchObject([{ id: "a", selectedEndpointId: "2", endpoints: [{ id: "1" }, { id: "2" }] }]);
  expect(list.preferredId).toBe("a");
});

test("a target of old with one address on itself is read", () => {
  const old = { id: "a", name: "a", coreId: "studio", baseUrl: "https://a.example", encryptedToken: "t" };
  // Without selectedEndpointId the target's own id is taken, which the address made from it bears
  // too.
  expect(readStoredTargets({ targets: [old] })).toMatchObject({
    preferredId: "local",
    targets: [{ selectedEndpointId: "a", endpoints: [{ id: "a", label: "默认地址", baseUrl: "https://a.example" }] }],
  });
});

// Differing pins are refused at two places: within one target while it is read, and between two
// when they are merged.
test.each([
  [[], "远程内核配置格式错误"],
  [{}, "远程内核配置缺少设备列表"],
  [{ targets: [target("local", "studio", endpoint("1"))] }, "远程内核配置包含无效设备"],
  [{ targets: [target("a", "", endpoint("1"))] }, "已保存的远程内核缺少身份"],
  [{ targets: [{ ...target("a", "studio", endpoint("1")), endpoints: [] }] }, "远程内核配置包含无效地址"],
  [{ targets: [target("a", "studio", endpoint("1", { identityPin: "x" }))] }, "Core 配对身份指纹无效"],
  [
    { targets: [target("a", "s", endpoint("1", { identityPin: pin("A") }), endpoint("2", { identityPin: pin("E") }))] },
    "同一 Core 包含不一致的配对身份",
  ],
  [
    {
      targets: [
        target("a", "s", endpoint("1", { identityPin: pin("A") })),
        target("b", "s", endpoint("2", { identityPin: pin("E") })),
      ],
    },
    "Core 配对身份与已有目标不一致",
  ],
  [{ preferredId: "gone", targets: [] }, "远程内核配置缺少上次选择的内核"],
])("%j is refused: %s", (stored, refusal) => {
  expect(() => readStoredTargets(stored)).toThrow(refusal);
});
