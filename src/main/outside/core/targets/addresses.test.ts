import { mkdirSync, mkdtempSync, renameSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import type { HttpClient, HttpRequest } from "@riziro/desktop/network";
import { CORE_PROTOCOL_VERSION } from "@riziro/shared/core";
import { expect, test, vi } from "vitest";
import { createAddresses } from "./addresses";
import { createForwards } from "./forwards";
import { createKnownCores } from "./known-cores";

const pinOf = (letter: string) => `sha256/${letter.repeat(43)}=`;
const identity = { protocolVersion: CORE_PROTOCOL_VERSION, version: "1.0.0", coreId: "studio", capabilities: [] };

/** What answers at each address, by the key that it shows. */
function start(keys: Readonly<Record<string, string>>) {
  const { secureStorage } = createMemoryDesktop();
  const asked: string[] = [];
  const http = (pin?: string) =>
    ({
      async send({ url }: HttpRequest) {
        const { origin } = new URL(url);
        asked.push(origin);
        const key = keys[origin];
        if (!key || (pin && pin !== key)) throw new Error("nobody with that key is there");
        return { status: 200, readText: async () => ({ text: JSON.stringify(identity), isComplete: true }) };
      },
    }) as unknown as HttpClient;
  const path = join(mkdtempSync(join(tmpdir(), "riziro-targets-")), "targets.json");
  const forwards = createForwards();
  const known = createKnownCores({ path, secureStorage, http }, forwards);
  return { path, asked, forwards, known, addresses: createAddresses({ known, http, secureStorage }) };
}

test.each([
  ["shows the same key", "https://studio", pinOf("A"), false, 0, true],
  ["shows another key", "https://studio", pinOf("B"), false, 0, false],
  ["cannot show its key, and the person knows it", "http://127.0.0.1:4040", "", true, 1, true],
  ["cannot show its key, and the person does not know", "http://127.0.0.1:4040", "", false, 1, false],
])("a Core that was added by its address and %s", async (_, baseUrl, key, isSame, questions, isTaken) => {
  const { addresses } = start({ [baseUrl]: key || "none" });
  await addresses.add({ name: "工作室", baseUrl, token: "t" });
  const ask = vi.fn(async () => isSame);
  const checked = addresses.checkInvited("studio", pinOf("A"), ask);
  if (isTaken) await checked;
  else await expect(checked).rejects.toThrow("请先移除旧连接");
  expect(ask.mock.calls).toEqual(Array(questions).fill(["工作室"]));
});

test("the key of a Core is shown to a port of this machine only while that leads there", async () => {
  const baseUrl = "http://127.0.0.1:5050";
  const { addresses, asked, forwards, known } = start({ [baseUrl]: "none" });
  const stop = vi.fn(async () => {});
  const add = () => addresses.add({ name: "构建机", label: "ssh:env", environmentId: "env", baseUrl, token: "t" });
  const { id, endpoints } = await forwards.replace("env", { baseUrl, stop }, add);
  await addresses.testEndpoint(id, endpoints[0]!.id);
  expect(asked).toHaveLength(2);

  await forwards.endAll();
  expect(stop).toHaveBeenCalledOnce();
  const rename = (label: string) => addresses.save(id, { endpointId: endpoints[0]!.id, label, baseUrl });
  await expect(rename("通道")).rejects.toThrow("重新打开");
  known.changeTarget(id, ({ endpoints }) => void (endpoints[0]!.label = "通道"));
  await expect(addresses.testEndpoint(id, endpoints[0]!.id)).rejects.toThrow("重新打开");
  expect(() => known.wayThrough(known.find(id).endpoints[0]!)).toThrow("重新打开");
  expect(asked).toHaveLength(2);
});

test("Cores that cannot be read for a moment are not replaced by the next one that is added", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { path, addresses, known } = start({ "https://studio": pinOf("A") });
  const add = () => addresses.add({ name: "工作室", baseUrl: "https://studio", token: "t" });
  mkdirSync(path);
  expect(known.list()).toEqual([]);
  await expect(add()).rejects.toThrow();

  const elsewhere = start({ "https://attic": pinOf("B") });
  await elsewhere.addresses.add({ name: "阁楼", baseUrl: "https://attic", token: "t" });
  renameSync(path, `${path}.away`);
  renameSync(elsewhere.path, path);
  expect(known.list()).toMatchObject([{ name: "阁楼" }]);
  await add().catch(() => {});
  expect(known.list()[0]).toMatchObject({ name: "阁楼" });
});
