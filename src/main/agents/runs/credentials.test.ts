import { KeychainWaiting } from "@riziro/storage/secrets";
import { expect, test } from "vitest";
import { resolveChannelRunCredentials } from "./credentials";
import type { RunChannel, RunChannels } from "./ports";

test("nobody is told to enter a key again that only waits for the keychain", async () => {
  const keyOf = (): string => {
    throw new KeychainWaiting();
  };
  const channels = { keyOf, routeOf: () => undefined };
  const resolving = resolveChannelRunCredentials(channels as unknown as RunChannels, {} as RunChannel, "pi");
  await expect(resolving).rejects.toMatchObject({ typed: { message: expect.stringContaining("解锁"), actions: [] } });
});
