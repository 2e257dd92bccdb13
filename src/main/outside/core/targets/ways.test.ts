import { expect, test } from "vitest";
import type { KnownCores } from "./known-cores";
import type { StoredEndpoint, StoredTarget } from "./stored-targets";
import { openFirstWay } from "./ways";

test("a Core whose address has changed is asked where it says that it is now", async () => {
  const identityPin = `sha256/${"A".repeat(43)}=`;
  // Without a pin on the selected address, discover would not be called.
  const endpoint: StoredEndpoint = {
    id: "old",
    label: "局域网",
    baseUrl: "https://10.0.0.3:1",
    encryptedToken: "",
    identityPin,
  };
  const target: StoredTarget = {
    id: "t",
    name: "工作室",
    coreId: "studio",
    selectedEndpointId: "old",
    endpoints: [endpoint],
  };
  const known = { leads: () => true, wayThrough: ({ baseUrl }: StoredEndpoint) => ({ baseUrl }) };
  const asked: string[] = [];
  const found = await openFirstWay(
    target,
    // The Core writes its addresses with a slash at their end.
    { known: known as unknown as KnownCores, discover: async () => ["https://10.0.0.3:1/", "https://10.0.0.4:1/"] },
    async ({ baseUrl }) => {
      asked.push(baseUrl);
      if (baseUrl !== "https://10.0.0.4:1") throw new Error("nobody is there");
    },
  );
  // The old address is asked once, though it is also advertised: without its slash it equals the
  // stored one and is skipped.
  expect(asked).toEqual(["https://10.0.0.3:1", "https://10.0.0.4:1"]);
  expect(found).toMatchObject({ baseUrl: "https://10.0.0.4:1", identityPin });
});
